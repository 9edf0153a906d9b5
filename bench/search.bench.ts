import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { SEEN_AFTER_MS } from '#renderer/kit/meant-presses.ts';
import { openSection } from '#renderer/testing/open-section.ts';
import { signIn } from '#sandbox/desk/sign-in.ts';
import type { Page as RowsPage } from '#shared/answers/page.ts';
import { print } from './figures.ts';
import { openWalks, putLargeRecord, withDesk } from './large-desk.ts';

// How long a trader waits from Enter on a suggestion until the new list stands on the screen: through
// window, shell and engine, and back. Once with three accounts that hold 3,000 items, and once with
// ten that hold 200,000: at rest, and with accounts changed or walked just before each search.

const MEDIAN_LIMIT_MS = 100;
const WORST_LIMIT_MS = 200;
/**
 * Every kind of chip that narrows the items. Each is asked once in each view, so that no answer is
 * remembered from the one before.
 */
const SEARCHES = [
  ...['ak-47', 'awp', 'desert eagle', 'm4a1-s', 'glock', 'case', 'asiimov'],
  ...['covert', 'classified', 'milspec', 'st', 'normal', 'chroma collection'],
  ...['fn', 'ft', 'bs', 'f < 0.1', 'f > 0.9', '0.2-0.3', 'nf < 0.01', '#661', 'stickered'],
  ...['inv', 'storage', 'listed', 'tradable', 'locked'],
];

/** Notes in the page how long each Enter takes until the list that it asked for is painted. */
async function watchLists(page: Page): Promise<void> {
  await page.evaluate(() => {
    const waits: number[] = [];
    Object.assign(window, { waits });
    window.addEventListener(
      'keydown',
      ({ key, timeStamp }) => {
        const list = document.querySelector('.list');
        if (key !== 'Enter' || !list) return;
        let asked = false;
        const observer = new MutationObserver(() => {
          const busy = list.getAttribute('aria-busy') === 'true';
          asked ||= busy;
          if (busy || !asked) return;
          observer.disconnect();
          // A message that is sent within a frame arrives once that frame is painted.
          const { port1, port2 } = new MessageChannel();
          port1.onmessage = () => waits.push(performance.now() - timeStamp);
          requestAnimationFrame(() => port2.postMessage(null));
        });
        observer.observe(list, { attributeFilter: ['aria-busy'] });
      },
      true,
    );
  });
}

/** Waits until the list that was just asked for is read, and its pictures have had their time. */
async function listStands(page: Page): Promise<void> {
  await pause(100);
  await page.waitForSelector('.list:not([aria-busy=true])');
  await pause(500);
}

/** Types, takes the first suggestion, and answers how long its list took. */
async function waitFor(page: Page, text: string, meanwhile: () => void): Promise<number> {
  await page.focus('[aria-label="Filter inventory"]');
  await page.keyboard.type(text);
  await page.waitForSelector('[role=option]');
  await pause(300);
  meanwhile();
  await page.keyboard.press('Enter');
  const wait = await page.waitForFunction(() => Reflect.get(window, 'waits').pop(), {
    polling: 20,
  });
  // A text may have become several chips. A press on what has only just come does nothing, and the next
  // search would be one among these.
  await pause(SEEN_AFTER_MS);
  await page.locator('::-p-text(Reset filters)').click();
  await listStands(page);
  return wait.jsonValue();
}

/** `ownNames` are an account and a storage unit to search for; `meanwhile` comes before each Enter. */
async function printWaits(
  page: Page,
  ownNames: readonly string[],
  meanwhile = () => {},
): Promise<void> {
  await openSection(page, 'Inventory');
  await page.waitForSelector('.list');
  await watchLists(page);
  for (const view of ['Grouped', 'Tiles']) {
    await page.locator(`::-p-text(${view})`).click();
    await page.waitForSelector(view === 'Tiles' ? '.tile' : '.group-row');
    await listStands(page);
    const waits: [string, number][] = [];
    for (const text of [...SEARCHES, ...ownNames])
      waits.push([text, await waitFor(page, text, meanwhile)]);
    waits.sort(([, one], [, other]) => one - other);
    const [, median = Number.NaN] = waits[waits.length >> 1] ?? [];
    const [, slow = Number.NaN] = waits[(waits.length * 3) >> 2] ?? [];
    const [text, worst = Number.NaN] = waits.at(-1) ?? [];
    print(
      `  ${view.padEnd(8)} ${median.toFixed(0)} ms; one in four over ${slow.toFixed(0)} ms; at worst ${worst.toFixed(0)} ms ("${text}")`,
      median >= MEDIAN_LIMIT_MS && `take less than ${MEDIAN_LIMIT_MS} ms at the median`,
      worst >= WORST_LIMIT_MS && `take less than ${WORST_LIMIT_MS} ms at worst`,
    );
  }
}

/** Waits until the desk has looked into every storage unit of the sandbox's traders. */
async function holdingsRead(page: Page): Promise<void> {
  await page.waitForFunction(
    async () => {
      const command = { type: 'inventory.page', accountIds: ['cora', 'finn', 'quinn'] };
      const answer = await window.trading?.invoke?.(command);
      return (answer as RowsPage<unknown>).total?.rows >= 3000;
    },
    { polling: 250 },
  );
}

console.log('3,000 items');
await withDesk('sandbox-desk', async ({ page }) => {
  await signIn(page, 'cora', 'K3STR');
  await signIn(page, 'finn');
  await signIn(page, 'quinn');
  await holdingsRead(page);
  await page.reload();
  await printWaits(page, ['finn', 'Trade-ups']);
});

console.log('200,000 items');
await withDesk(
  'quiet-desk',
  async ({ page }, folder) => {
    const walks = openWalks(folder);
    walks.walkAll();
    for (const [state, meanwhile] of [
      ['at rest', () => {}],
      ['one account changed before each search', () => walks.change('trader3')],
      ['every account walked before each search', () => walks.walkAll()],
    ] as const) {
      console.log(` ${state}`);
      await page.reload();
      await printWaits(page, ['trader3', 'Shelf 12'], meanwhile);
    }
    walks.close();
  },
  putLargeRecord,
);
