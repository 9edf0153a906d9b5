/*
 * Times the desk's reads of one large record and prints most of them next to a bare statement run
 * over the same data. It builds the record, opens the reads on it, and then goes through paged
 * lists, kinds, positions, storage units and filtered searches, one after another. The reads and
 * the touches that mark accounts as changed share that record, so what a figure means depends on
 * the step given to `measure` along with the read.
 */
import { touch } from '#engine/db/reads/revisions.ts';
import type { CommandOf, InventoryFilter } from '#shared/commands/types.ts';
import { KIND, POSITIONS, ROW, SUMS, UNITS } from './bare-units.ts';
import { buildLargeRecord } from './large-record.ts';
import { LATER_PAGES, measure, printBeside, printHeld, printLater } from './measure.ts';
import { openReads } from './reads.ts';

// How long a trader with ten accounts and 200,000 items waits for a list, beside the barest SQL that
// yields the same rows and totals. First pages are read after every account has changed, so that
// nothing is remembered from the run before.

const { record, accountIds, close } = buildLargeRecord();
const reads = openReads(record);

const kinds = reads.bare.prepare(`SELECT DISTINCT ${KIND} FROM item ORDER BY 1`).pluck().all();
/**
 * `reverse` turns the sorted array round in place, so from here on `kinds` is in descending order
 * too.
 */
const keyOrder = (kinds as string[]).reverse();
const someKinds = keyOrder.filter((_, index) => index % 5 === 0);
const stickers = Array.from({ length: 500 }, (_, index) => index * 7);

/** The first hundred rows in that order, and how many rows and units there are. */
function bare(
  order: string,
  where = '',
  lists: unknown[] = [],
  counts = 'COUNT(*)',
): () => unknown {
  // `where` is pasted in behind a condition, so it has to be empty or begin with AND.
  const held = `location <> 'MISSING' ${where}`;
  // The order's own text decides on the join: one that starts with "place" needs the position of
  // each kind in `keyOrder`. The left join keeps a kind that has no position, with NULL as its
  // place.
  const byKind = order.startsWith('place');
  const from = byKind ? `item LEFT JOIN places ON places.value = ${KIND}` : 'item';
  const first = reads.bare.prepare(`
    WITH places AS MATERIALIZED (SELECT value, key AS place FROM json_each(?))
    SELECT ${ROW} FROM item WHERE local_id IN (
      SELECT local_id FROM ${from} WHERE ${held} ORDER BY ${order} LIMIT 101
    )
  `);
  const totals = reads.bare.prepare(`SELECT ${counts}, SUM(${UNITS}) FROM item WHERE ${held}`);
  const places = JSON.stringify(byKind ? keyOrder : []);
  // Values are bound in the order of their question marks: the places come first in the statement,
  // then the lists of `where`. The places are bound even when the order has no use for them, as an
  // empty array.
  return () => [first.all(places, ...lists), totals.all(...lists)];
}

/** Units without a float come last, so the first page lies in each account's index over floats. */
function bareByFloat(): () => unknown {
  // The lowest 101 of all must be among the lowest 101 of each account, so ten accounts leave at
  // most 1,010 rows to sort. SQLite refuses the statement if it cannot use the named index.
  const lowest = accountIds.map(
    (accountId) => `SELECT * FROM (
      SELECT account_id, local_id, paint_wear FROM item INDEXED BY item_account_paint_wear
      WHERE account_id = '${accountId}' AND paint_wear IS NOT NULL AND location <> 'MISSING'
      ORDER BY paint_wear, local_id LIMIT 101
    )`,
  );
  const first = reads.bare.prepare(`
    SELECT ${ROW} FROM item WHERE local_id IN (
      SELECT local_id FROM (${lowest.join(' UNION ALL ')})
      ORDER BY paint_wear, account_id, local_id LIMIT 101
    )
  `);
  const totals = reads.bare.prepare(
    `SELECT COUNT(*), SUM(${UNITS}) FROM item WHERE location <> 'MISSING'`,
  );
  return () => [first.all(), totals.all()];
}

const everyAccountMoves = () => {
  for (const accountId of accountIds) touch(record, accountId, 'item');
};

const chips: InventoryFilter = {
  matchKeys: someKinds,
  wearBands: [{ matchKeys: someKinds, minWear: 0, maxWear: 0.07 }],
  applied: [{ kits: stickers.map((kitId) => ({ slot: 'sticker-slot', kitId })) }],
};
/**
 * Units without a float drop out here, since NULL <= 0.07 is not true. The two question marks take
 * the kinds and then the stickers, as `chipLists` has them.
 */
const chipsInSql = `AND ${KIND} IN (SELECT value FROM json_each(?)) AND paint_wear <= 0.07
  AND EXISTS (SELECT 1 FROM item_accessory AS a WHERE a.account_id = item.account_id
    AND a.local_id = item.local_id AND a.kit_id IN (SELECT value FROM json_each(?)))`;
const chipLists = [JSON.stringify(someKinds), JSON.stringify(stickers)];

const pages: [string, Omit<CommandOf<'inventory.page'>, 'type' | 'accountIds'>, () => unknown][] = [
  ['in plain order', {}, bare('account_id, local_id')],
  ['by name', { sort: 'keys', keyOrder }, bare('place, paint_wear, account_id, local_id')],
  [
    'by price',
    {
      sort: 'kinds',
      keyOrder: keyOrder.flatMap((key) => [3, 1, 0, 4, 2, ''].map((b) => `${key}@${b}`)),
    },
    bare('place, paint_wear, account_id, local_id'),
  ],
  ['by float', { sort: 'float' }, bareByFloat()],
  [
    'by first sight',
    { sort: 'seen' },
    bare('(SELECT finished_at FROM observation WHERE id = first_seen_obs), account_id, local_id'),
  ],
  [
    'of three chips, by name',
    { sort: 'keys', keyOrder, filter: chips },
    bare(
      'place, paint_wear, account_id, local_id',
      chipsInSql,
      chipLists,
      `COUNT(*), COUNT(DISTINCT ${KIND})`,
    ),
  ],
];
for (const [name, request, barest] of pages) {
  const read = (cursor: string | null) =>
    reads.page({ type: 'inventory.page', accountIds, ...request }, cursor);
  const first = await measure(() => read(null), everyAccountMoves);
  printBeside(await measure(barest, everyAccountMoves), `first page ${name}`, first);
  // `measure` keeps its cursors to itself, so the first page is read once more to get one. A list
  // that ends there has no later pages to time.
  let cursor = await read(null);
  if (cursor === null) continue;
  // The second page orders what the following ones are cut from.
  cursor = await read(cursor);
  // Each turn goes on from the cursor that the last one left. Nothing is touched in between, and a
  // null cursor would lead back to the first page.
  const turnPage = async () => {
    cursor = await read(cursor);
  };
  printLater('  a later page', await measure(turnPage, undefined, LATER_PAGES));
}

const groups = reads.bare.prepare(`
  SELECT ${KIND}, ${SUMS} FROM item WHERE location <> 'MISSING' GROUP BY account_id, ${KIND}
`);
const readGroups = () => reads.ask({ type: 'inventory.groups', accountIds });
const oneAccountMoves = () => touch(record, 'trader0', 'item');
const allKinds = await measure(() => groups.all(), everyAccountMoves);
printBeside(allKinds, 'kinds', await measure(readGroups, everyAccountMoves));
printBeside(allKinds, '  after one account changed', await measure(readGroups, oneAccountMoves));
printLater('  unchanged', await measure(readGroups));

const positions = reads.bare.prepare(POSITIONS);
/**
 * Asks for one account at a time, while the bare statement is run once. After a change to one
 * account it still asks for all of them.
 */
const readPositions = async () => {
  for (const accountId of accountIds) {
    await reads.ask({ type: 'inventory.positions', accountIds: [accountId] });
  }
};
const allPositions = await measure(() => positions.all(), everyAccountMoves);
printBeside(allPositions, 'positions', await measure(readPositions, everyAccountMoves));
printBeside(
  allPositions,
  '  after one account changed',
  await measure(readPositions, oneAccountMoves),
);

const storageUnits = reads.bare.prepare(`
  SELECT unit.*, (
    SELECT SUM(quantity) FROM item
    WHERE account_id = unit.account_id AND location = 'CASKET' AND casket_id = unit.casket_id
  ) FROM storage_unit AS unit
`);
printBeside(
  await measure(() => storageUnits.all(), everyAccountMoves),
  'storage units',
  await measure(
    () => reads.ask({ type: 'storage.page', accountIds, pageSize: 250 }),
    everyAccountMoves,
  ),
);

// A trader narrows a search with each letter, while the desk goes on walking.
let searches = 0;
/**
 * These are functions because each filter is made anew from `searches`, so that successive
 * searches differ. With `searches` at 7, "many kinds" takes the indexes 144 to 192 of the first
 * 200, which is 49 kinds.
 */
const narrowings: [string, () => InventoryFilter][] = [
  ['a float', () => ({ maxWear: 0.3 + searches / 1000 })],
  ['a place', () => ({ location: 'CASKET', minWear: searches / 1000 })],
  [
    'many kinds',
    () => ({ matchKeys: keyOrder.filter((_, index) => (index + searches) % 200 > 150) }),
  ],
  ['one kind', () => ({ matchKeys: keyOrder.slice(searches, searches + 1) })],
];
const lists = {
  groups: (filter: InventoryFilter) => reads.ask({ type: 'inventory.groups', accountIds, filter }),
  tiles: (filter: InventoryFilter) =>
    reads.ask({ type: 'inventory.page', accountIds, filter, sort: 'keys', keyOrder }),
};
for (const [list, read] of Object.entries(lists)) {
  for (const [name, filterOf] of narrowings) {
    // The count goes up before the filter is made, and runs on through all lists and narrowings
    // without a reset.
    const search = () => {
      searches += 1;
      return read(filterOf());
    };
    printHeld(`${list} by ${name}`, await measure(search, everyAccountMoves, 3));
  }
}

// The reads were opened on the record, so their end is awaited before the record is closed.
await reads.close();
close();
