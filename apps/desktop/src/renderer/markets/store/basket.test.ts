/*
 * Checks how typed text becomes a quantity, and when a basket of two units may be bought, by
 * changing one condition at a time.
 */
import { expect, test } from 'vitest';
import type { NamedStoreSheet } from '#shared/answers/store.ts';
import { basketOf, quantityOf } from './basket.ts';

test.each([
  ['250', 100],
  ['2.7', 2],
  ['', 0],
  ['-3', 0],
  ['two', 0],
])('"%s" typed is a quantity of %i', (typed, quantity) => {
  expect(quantityOf(typed)).toBe(quantity);
});

/**
 * With two units at the sale price the total is 2 × 200 = 400, so 400 available is just enough and
 * 399 is not; at 249 each the first case would fail.
 */
const entries = [{ entryKey: 'key', priceCents: 249, salePriceCents: 200 }];
const sheet = { parseState: 'PARSED', observationComplete: true, entries } as NamedStoreSheet;

test.each<[string, Partial<NamedStoreSheet>, number | null, boolean]>([
  ['all that is available', {}, 400, true],
  ['a cent more', {}, 399, false],
  ['an amount that nobody can compare', {}, null, true],
  ['a sheet whose read did not finish', { observationComplete: false }, 400, false],
  ['a sheet that could not be parsed', { parseState: 'UNPARSEABLE' }, 400, false],
  ['what the sheet no longer has', { entries: [] }, 400, false],
])('two on sale, for %s', (_case, change, availableCents, canBuy) => {
  const basket = basketOf({ ...sheet, ...change }, new Map([['key', 2]]), availableCents);
  expect(basket.canBuy).toBe(canBuy);
});
