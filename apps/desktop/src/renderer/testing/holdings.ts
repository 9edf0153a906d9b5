import type { StorageUnitRow } from '#shared/answers/inventory.ts';
import type { InventoryFilter } from '#shared/commands/types.ts';
import type { GroupRow } from '../inventory/group-order.ts';
import type { HoldingRow } from '../inventory/holding.ts';
import { holding } from '../inventory/testing.ts';
import type { StandInAnswers } from './stand-in.ts';

const DEFAULT_PAGE = 100;

const KINDS = [
  ['AK-47 | Redline', 282, 'Classified', '#d32ce6'],
  ['AWP | Asiimov', 279, 'Covert', '#eb4b4b'],
  ['M4A1-S | Hyper Beast', 430, 'Covert', '#eb4b4b'],
  ['Desert Eagle | Printstream', 962, 'Covert', '#eb4b4b'],
  ['Glock-18 | Water Elemental', 353, 'Classified', '#d32ce6'],
  ['USP-S | Cortex', 705, 'Classified', '#d32ce6'],
  ['P250 | Sand Dune', 99, 'Consumer Grade', '#b0c3d9'],
] as const;

/** Holdings spread over accounts, kinds and storage units. */
export function manyHoldings(count: number, accounts = ['north_desk', 'pier_nine']): HoldingRow[] {
  return Array.from({ length: count }, (_, index) => {
    const [name, paintIndex, rarity, colour] = KINDS[index % KINDS.length] ?? KINDS[0];
    const stored = index % 5 === 0;
    return holding({
      accountId: accounts[index % accounts.length] ?? 'north_desk',
      rowKey: `row-${index}`,
      localId: `item-${index}`,
      assetId: String(38_000_000_000 + index),
      location: stored ? 'CASKET' : 'MAIN',
      casketId: stored ? 'unit-1' : null,
      paintIndex,
      paintWear: ((index * 37) % 1000) / 1000,
      paintSeed: (index * 17) % 1001,
      steamListed: index % 11 === 1 ? 1 : 0,
      matchKey: `7:${paintIndex}:4:0`,
      name,
      marketHashName: `${name} (Field-Tested)`,
      rarity: { id: rarity, name: rarity, colour },
      collection: { id: 'phoenix', name: 'The Phoenix Collection' },
    });
  });
}

/** What an engine with these holdings answers; of a filter it knows what it needs no catalogue for. */
export function engineHolding(
  rows: readonly HoldingRow[],
  units: readonly StorageUnitRow[] = [],
): StandInAnswers {
  const matching = (accountIds: readonly string[], filter: InventoryFilter = {}) =>
    rows.filter(
      (row) =>
        accountIds.includes(row.accountId) &&
        (filter.matchKeys?.includes(row.matchKey) ?? true) &&
        (filter.location ?? row.location) === row.location &&
        (filter.casketId ?? row.casketId) === row.casketId &&
        (row.paintWear ?? 0) >= (filter.minWear ?? 0) &&
        (row.paintWear ?? 0) <= (filter.maxWear ?? 1),
    );
  return {
    'catalogue.status': () => ({
      revision: 'one',
      fetchedAt: null,
      entries: 1,
      misses: 0,
      stale: false,
      categories: [],
      rarities: [],
      collections: [],
    }),
    'catalogue.suggest': () => ({ items: [], collections: [], keywords: [] }),
    'inventory.page': ({ accountIds, filter, pageSize = DEFAULT_PAGE, cursor }) =>
      pageOf(matching(accountIds, filter), pageSize, cursor),
    'inventory.groups': ({ accountIds, filter, pageSize = DEFAULT_PAGE, cursor }) =>
      pageOf(groupsOf(matching(accountIds, filter)), pageSize, cursor),
    'inventory.detail': ({ id }) => ({ local_id: id }),
    'storage.page': ({ accountIds }) =>
      pageOf(
        units.filter((unit) => accountIds.includes(unit.accountId)),
        DEFAULT_PAGE,
      ),
  };
}

export function pageOf<Row>(rows: readonly Row[], size: number, cursor = '0') {
  const from = Number(cursor);
  const next = from + size;
  const hasNext = next < rows.length;
  return {
    kind: 'page' as const,
    requestId: 'request',
    revision: 'revision',
    rows: rows.slice(from, next),
    nextCursor: hasNext ? String(next) : null,
    hasNext,
    total: { handles: rows.length, quantity: rows.length, groups: 0, rows: rows.length },
  };
}

export function groupsOf(rows: readonly HoldingRow[]): GroupRow[] {
  const groups = new Map<string, HoldingRow[]>();
  for (const row of rows) {
    const key = `${row.accountId} ${row.matchKey}`;
    groups.set(key, [...(groups.get(key) ?? []), row]);
  }
  return [...groups.values()].map((members) => {
    const count = (of: (row: HoldingRow) => boolean) => members.filter(of).length;
    const wears = members.map(({ paintWear }) => paintWear ?? 0);
    return {
      ...(members[0] ?? holding()),
      quantity: members.length,
      handles: members.length,
      main: count(({ location }) => location === 'MAIN'),
      storage: count(({ location }) => location === 'CASKET'),
      listed: count(({ steamListed }) => steamListed === 1),
      minWear: Math.min(...wears),
      maxWear: Math.max(...wears),
      anyMarketable: 1 as const,
    };
  });
}
