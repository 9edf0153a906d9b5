import { expect, test } from 'vitest';
import { courseOfFreeItems } from './free-items.ts';

test.each([2, 3])(
  'what the trader has taken back at the venues is free within an hour (%i)',
  async (seed) => {
    expect(await courseOfFreeItems(seed)).toEqual([]);
  },
);
