import { expect, test } from 'vitest';
import { type GroupRow, groupName, inGroupOrder } from './group-order.ts';
import type { GroupSort, Order } from './sorts.ts';
import { holding } from './testing.ts';

const group = (name: string, changes: Partial<GroupRow> = {}): GroupRow => ({
  ...holding({ name, matchKey: name }),
  handles: 1,
  main: 1,
  storage: 0,
  listed: 0,
  minWear: null,
  maxWear: null,
  anyMarketable: 1,
  ...changes,
});

test.each([
  [
    'one wear',
    group('AK-47 | Redline (Field-Tested)', { minWear: 0.2, maxWear: 0.3 }),
    /Tested\)$/,
  ],
  [
    'several',
    group('★ Karambit | Doppler (Factory New) — Ruby', { minWear: 0.01, maxWear: 0.1 }),
    /Doppler — Ruby$/,
  ],
  ['a unit', group('Storage Unit', { defIndex: 1201 }), /^Storage Unit$/],
  ['units', group('Storage Unit', { defIndex: 1201, quantity: 2 }), /^Storage Units$/],
])('a group of %s is named after what its copies share', (_what, row, name) => {
  expect(groupName(row)).toMatch(name);
});

test.each<[Order<GroupSort>, string]>([
  [{ sort: 'name', direction: 'asc' }, 'Case 9 anna, Case 9 ben, Case 10 anna'],
  [{ sort: 'name', direction: 'desc' }, 'Case 10 anna, Case 9 anna, Case 9 ben'],
  [{ sort: 'count', direction: 'desc' }, 'Case 9 ben, Case 9 anna, Case 10 anna'],
])('groups stand in the order %j', (order, expected) => {
  const groups = [
    group('Case 10'),
    group('Case 9', { accountId: 'ben', quantity: 5 }),
    group('Case 9'),
  ];
  const names = inGroupOrder(groups, order).map(({ name, accountId }) => `${name} ${accountId}`);
  expect(names.join(', ')).toBe(expected);
});
