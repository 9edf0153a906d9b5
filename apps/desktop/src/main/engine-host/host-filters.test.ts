import { expect, test } from 'vitest';
import type { AskEngine } from '#shared/answers/table.ts';
import type {
  CommandOf,
  InventoryFilter,
  ListingFilter,
  RuntimeCommand,
} from '#shared/commands/types.ts';
import { withinBounds } from './host-filters.ts';

type Copy = { matchKey: string; paintWear: number | null };
type Named = Pick<InventoryFilter, 'matchKeys' | 'wearBands'>;
type Search = CommandOf<'inventory.page' | 'listings.page'>;

/** A host that holds these copies and has them for sale, and gives two listings at a time. */
function hostOf(copies: readonly Copy[]): AskEngine {
  const floats = copies.map(({ paintWear }) => (paintWear === null ? [] : [paintWear]));
  return (async ({ type, cursor }: RuntimeCommand & { cursor?: string }) => {
    if (type !== 'listings.page') {
      const rows = copies.map(({ matchKey }, at) => ({ matchKey, floats: floats[at] }));
      return { kind: 'positions', rows };
    }
    const end = Number(cursor ?? 0) + 2;
    const nextCursor = end < copies.length ? `${end}` : null;
    return { kind: 'page', rows: copies.slice(end - 2, end), nextCursor };
  }) as AskEngine;
}

function found({ matchKeys, wearBands }: Named, copies: readonly Copy[]): Copy[] {
  return copies.filter(
    ({ matchKey, paintWear }) =>
      (matchKeys?.includes(matchKey) ?? true) &&
      (wearBands?.some(
        (band) =>
          paintWear !== null &&
          band.matchKeys.includes(matchKey) &&
          band.minWear <= paintWear &&
          paintWear <= band.maxWear,
      ) ??
        true),
  );
}

/** Of each skin another range, and some copies: below it, in it, on its edge and on both sides. */
const skins = Array.from({ length: 150 }, (_, at) => `skin ${at}`);
const wearBands = skins.map((key, at) => ({
  matchKeys: [key, `${key}, never held`],
  minWear: 0.2 + at / 1000,
  maxWear: 0.5 + at / 1000,
}));
const copiesOf = (floatsAt: (at: number) => number[]): Copy[] =>
  skins.flatMap((matchKey, at) => floatsAt(at).map((paintWear) => ({ matchKey, paintWear })));
const someCopies: Copy[] = [
  ...copiesOf(
    (at) => [[0.1], [0.4], [0.2 + at / 1000, 0.45], [0.1, 0.9], [0.4, 0.9]][at % 5] ?? [],
  ),
  { matchKey: 'case', paintWear: null },
];

test.each<[string, Search['type'], Named, readonly Copy[]]>([
  ['a float in few of the ranges', 'inventory.page', { wearBands }, someCopies.slice(0, 40)],
  ['a float in many ranges', 'inventory.page', { wearBands }, someCopies],
  ['a float among the listings', 'listings.page', { wearBands }, someCopies],
  ['a float that nothing has', 'inventory.page', { wearBands }, copiesOf(() => [0.1])],
  [
    'most of the game',
    'inventory.page',
    { matchKeys: [...Array(20_001).keys()].map((at) => `skin ${at}`) },
    someCopies,
  ],
])(
  'a search for %s is told within bounds, and finds the same',
  async (_what, type, filter, copies) => {
    const search = { type, accountIds: ['finn'], filter } as Search;
    const told = (await withinBounds(search, hostOf(copies))).filter ?? {};
    expect(found(told, copies)).toEqual(found(filter, copies));
    // What comes in the same moment is not selected against the search either.
    const coming = copiesOf(() => [0.1, 0.2, 0.3, 0.4, 0.5, 0.6, 0.9]);
    expect(found(filter, coming)).toEqual(expect.arrayContaining(found(told, coming)));
    expect(told.wearBands?.length ?? 0).toBeLessThanOrEqual(64);
    expect(told.wearBands?.every(({ matchKeys }) => matchKeys.length > 0)).not.toBe(false);
    expect(told.matchKeys?.length ?? 0).toBeLessThanOrEqual(20_000);
  },
);

test('a summary counts the listings of every venue, whichever is asked for', async () => {
  const ask = ((command: Search) =>
    hostOf('venue' in (command.filter ?? {}) ? [] : someCopies)(command)) as AskEngine;
  const filter: ListingFilter = { venue: 'STEAM', wearBands };
  const told = await withinBounds({ type: 'listings.summary', accountIds: ['finn'], filter }, ask);
  expect(told.filter?.venue).toBe('STEAM');
  expect(found(told.filter ?? {}, someCopies)).toEqual(found(filter, someCopies));
});

test('a search that cannot be told within bounds says what helps', async () => {
  const search = { type: 'inventory.page', accountIds: ['finn'], filter: { wearBands } } as Search;
  const copies = copiesOf((at) => [0.2 + at / 1000, 0.5 + at / 1000]);
  await expect(withinBounds(search, hostOf(copies))).rejects.toThrow('Narrow it with a name');
});
