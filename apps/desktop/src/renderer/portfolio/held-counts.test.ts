import { expect, test } from 'vitest';
import { holdings } from '../testing/fixtures.ts';
import { heldCounts } from './held-counts.ts';

test('a listed item is held once, in the inventory', () => {
  const { counts } = holdings('north', {
    counts: { itemsMain: 3, commodityMain: 5, itemsCrated: 2, itemsListed: 1 },
  });
  expect(heldCounts(counts)).toEqual({ main: 8, crated: 2, listed: 1, total: 10 });
});
