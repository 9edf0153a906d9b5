import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { CatalogueEntry } from '#catalogue/entries.ts';
import { ItemCatalogue } from '#catalogue/item-catalogue.ts';
import { writeFirstCopy } from '#catalogue/maker/write.ts';
import { nameAccessory } from '#catalogue/naming/accessories.ts';
import { enrich } from '#catalogue/naming/rows.ts';
import { CatalogueSource } from '#catalogue/source.ts';
import { percentile, print } from './figures.ts';
import { collectGarbage, measure } from './measure.ts';

// What a trader waits for when names appear and while they type, over every item of the game,
// beside the barest program that does the same: one parse of the file, one plain map, one filter.

const PAGE = 250;
const LONGEST_TURN_MS = 25;

const userData = mkdtempSync(join(tmpdir(), 'kestrova-bench-'));
const folder = join(userData, 'catalogue');
await writeFirstCopy('packages/catalogue/maker/items/items.tsv', folder);

const noNetwork = () => Promise.reject(new Error('The bench reaches no network.'));
const newCatalogue = () =>
  new ItemCatalogue({
    userData,
    source: new CatalogueSource({ language: 'en', timeoutMs: 1, fetch: noNetwork }),
    fetchCsfloatSchema: noNetwork,
    firstCopy: '',
  });
const parse = (): { entries: Pick<CatalogueEntry, 'key' | 'marketHashNameBase'>[] } =>
  JSON.parse(readFileSync(join(folder, 'generation.json'), 'utf8'));

/** How long the work takes for each of the things it is done with. */
async function timesOf<T>(things: readonly T[], work: (thing: T) => unknown): Promise<number[]> {
  const times: number[] = [];
  for (const thing of things) {
    const start = performance.now();
    await work(thing);
    times.push(performance.now() - start);
  }
  return times;
}

/** Limits are those of the median and, where few may take longer, of the 99th percentile. */
function printTimes(what: string, limitsMs: number[], ours: number[], bare: number[]): void {
  const [median, last] = [percentile(ours, 0.5), percentile(ours, 0.99)];
  const [medianLimit = 0, lastLimit = Number.POSITIVE_INFINITY] = limitsMs;
  print(
    `${what.padEnd(38)} ${median.toFixed(2)} ms at the median, ${last.toFixed(2)} ms at the 99th percentile, ${(median / percentile(bare, 0.5)).toFixed(1)} times the barest`,
    median >= medianLimit && `take less than ${medianLimit} ms at the median`,
    last >= lastLimit && `take less than ${lastLimit} ms at the 99th percentile`,
  );
}

const rounds = Array.from({ length: 101 }, (_, round) => round);
printTimes(
  'opening the stored catalogue',
  [300],
  await timesOf(rounds.slice(0, 21), () => newCatalogue().open()),
  await timesOf(rounds.slice(0, 21), parse),
);

let items = newCatalogue();
const { medianMs, heldMs } = await measure(
  () => items.prepare(),
  async () => {
    items = newCatalogue();
    await items.open();
    // What the opening and the run before leave behind is cleared away before the desk gets to this.
    collectGarbage();
    await sleep(100);
  },
);
print(
  `making what searches look into         ${medianMs.toFixed(0)} ms at the median, shell held for at most ${heldMs.toFixed(1)} ms`,
  heldMs > LONGEST_TURN_MS && `hold the shell for at most ${LONGEST_TURN_MS} ms`,
);
const { entries } = parse();

const byKey = new Map(entries.map((entry) => [entry.key, entry]));
const stickers = entries.flatMap(({ key }) => /^1209::4:113=(\d+)$/.exec(key)?.[1] ?? []);
/** Every third item has four stickers on it. */
const pageOf = (round: number) =>
  Array.from({ length: PAGE }, (_, row) => ({
    row: {
      accountId: 'anna',
      rowKey: String(row),
      localId: String(row),
      unitKind: 'individual',
      location: 'MAIN',
      casketId: null,
      quantity: 1,
      defIndex: 7,
      quality: 4,
      paintIndex: 282,
      paintWear: row / PAGE,
      paintSeed: 661,
      tradableAfter: null,
      tradeProtectedUntil: null,
      matchKey: entries[(round * 7919 + row * 61) % entries.length]?.key ?? '',
      assetId: String(row),
      steamListed: 0,
      csfloatListed: 0,
      marketable: 1,
      cannotTrade: 0,
    },
    accessories: [0, 1, 2, 3].slice(row % 3 === 0 ? 0 : 4).map((slot) => ({
      kind: 'sticker-slot' as const,
      slot,
      kitId: Number(stickers[(round * 997 + row * 31 + slot) % stickers.length]),
      wear: null,
      pattern: null,
      highlight: null,
      wrappedKitId: null,
    })),
  }));
printTimes(
  `naming ${PAGE} items with stickers`,
  [5],
  await timesOf(rounds.map(pageOf), (page) =>
    page.map(({ row, accessories }) => [
      enrich(items, row),
      accessories.map((accessory) => nameAccessory(items.catalogue, accessory)),
    ]),
  ),
  await timesOf(rounds.map(pageOf), (page) =>
    page.map(({ row, accessories }) => [
      { name: byKey.get(row.matchKey)?.marketHashNameBase },
      accessories.map(({ kitId }) => byKey.get(`1209::4:113=${kitId}`)?.marketHashNameBase),
    ]),
  ),
);

// Each key that is pressed asks once.
const typed = ['ak-47 redline', 'sticker | crown', 'karambit doppler', 'deagle blaze', 'case'];
const texts = typed.flatMap((text) => [...text].map((_, end) => text.slice(0, end + 1)));
const queries = rounds.slice(0, 10).flatMap(() => texts);
const names = entries.map(({ marketHashNameBase }) => marketHashNameBase.toLowerCase());
const containing = await timesOf(queries, (text) =>
  names.filter((name) => name.includes(text)).slice(0, 8),
);
const suggestions = await timesOf(queries, (text) => items.search.suggest({ text }));
printTimes('a suggestion', [10, 25], suggestions, containing);

// Large traders hold a quarter of all kinds, which are counted anew each time they trade.
const kinds = entries.filter((_, row) => row % 4 === 0);
const asked = rounds.slice(0, 10).flatMap(() => {
  const held = new Map(kinds.map(({ key }) => [key, 2]));
  return texts.map((text) => ({ text, held }));
});
printTimes(
  `a suggestion ranked by ${kinds.length} held kinds`,
  [10, 25],
  await timesOf(asked, (query) => items.search.suggest(query)),
  containing,
);

rmSync(userData, { recursive: true });
