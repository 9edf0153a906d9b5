import { expect, test } from 'vitest';
import { faultsOfHardWeek } from './hard-week.ts';

test.each([1, 2, 3])(
  'accounts and items outlive a week in which the line drops fifty times (%i)',
  async (seed) => expect(await faultsOfHardWeek(seed)).toEqual([]),
  600_000,
);
