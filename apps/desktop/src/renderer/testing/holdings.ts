import type { StorageUnitRow } from '#shared/answers/inventory.ts';
import type { InventoryFilter } from '#shared/commands/types.ts';
import { compareNames } from '#shared/items/names.ts';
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

/** A storage unit, and the item that it is itself. */
export function storageUnit(accountId: string, label: string, used = 240) {
  const localId = `${accountId} unit`;
  const unit: StorageUnitRow = {
    accountId,
    casketId: 'unit-1',
    localId,
    label,
    reportedCount: used,
    knownQuantity: used,
    complete: true,
  };
  const item = holding({
    accountId,
    rowKey: localId,
    localId,
    defIndex: 1201,
    matchKey: '1201::4:',
    name: 'Storage Unit',
    marketHashName: 'Storage Unit',
    category: 'Tool',
    rarity: { id: 'common', name: 'Base Grade', colour: '#b0c3d9' },
    paintIndex: null,
    paintWear: null,
    paintSeed: null,
  });
  return { unit, item };
}

/** What an engine with these holdings answers; of a filter it knows what it needs no catalogue for. */
export function engineHolding(
  rows: readonly HoldingRow[],
  units: readonly StorageUnitRow[] = [],
): StandInAnswers {
  let named = units;
  const matching = (accountIds: readonly string[], filter: InventoryFilter = {}) =>
    rows.filter(
      (row) =>
        accountIds.includes(row.accountId) &&
        (filter.matchKeys?.includes(row.matchKey) ?? true) &&
        (filter.location ?? row.location) === row.location &&
        (filter.casketId ?? row.casketId) === row.casketId &&
        (row.paintWear ?? 0) >= (filter.minWear ?? 0) &&
        (row.paintWear ?? 0) <= (filter.maxWear ?? 1) &&
        (filter.chips ?? []).every(({ text }) => row.name.includes(text)),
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
    'catalogue.suggest': ({ text }) => ({
      items: KINDS.filter(([name]) => name.toLowerCase().includes(text.toLowerCase())).map(
        ([name]) => ({ name, category: 'Rifle', image: null, keys: 1 }),
      ),
      collections: [],
      keywords: [],
    }),
    'inventory.page': ({
      accountIds,
      filter,
      sort,
      direction,
      pageSize = DEFAULT_PAGE,
      cursor,
    }) => {
      const found = matching(accountIds, filter);
      const sign = direction === 'desc' ? -1 : 1;
      if (sort === 'float') {
        found.sort((one, other) => sign * ((one.paintWear ?? 2) - (other.paintWear ?? 2)));
      }
      return pageOf(found, pageSize, cursor);
    },
    'inventory.groups': ({ accountIds, filter, pageSize = DEFAULT_PAGE, cursor }) => {
      const groups = groupsOf(matching(accountIds, filter)).sort(
        (one, other) =>
          compareNames(one.name, other.name) || compareNames(one.accountId, other.accountId),
      );
      return pageOf(groups, pageSize, cursor);
    },
    'inventory.detail': ({ accountId, id }) => ({
      local_id: id,
      account_id: accountId,
      def_index: 7,
      paint_index: null,
      paint_wear: null,
      paint_seed: null,
      quality: 4,
      location: 'MAIN',
      casket_id: null,
      tradable_after: null,
      trade_protected_until: null,
    }),
    'selection.matching': ({ accountIds, filter }) => {
      const { length } = matching(accountIds, filter);
      const counts = { handles: length, quantity: length };
      return { token: 'token', revision: 1, state: 'COMPLETE', counts };
    },
    'storage.page': ({ accountIds }) =>
      pageOf(
        named.filter((unit) => accountIds.includes(unit.accountId)),
        DEFAULT_PAGE,
      ),
    'storage.rename': ({ accountId, name: label }) => {
      named = named.map((unit) => (unit.accountId === accountId ? { ...unit, label } : unit));
      return { actionId: 'rename', outcome: 'SUBMITTED', state: 'DONE', label };
    },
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
