import { expect, test } from 'vitest';
import { AREAS, type AreaName } from './areas.ts';
import { soak } from './soak.ts';

test('hours of trading with faults and kills leave the record equal to the venues', {
  timeout: 240_000,
}, async () => {
  const areas = Object.keys(AREAS) as AreaName[];
  const plan = { areas, accounts: 3, moves: 200, hours: 4, kills: 8, seed: 1 };
  const { faults, actions } = await soak(plan);
  expect(faults).toEqual([]);
  // Otherwise the hours would have proven nothing.
  const done = Object.entries(actions).filter(([end]) => end.endsWith(' DONE'));
  expect(done.reduce((sum, [, count]) => sum + count, 0)).toBeGreaterThan(40);
});
