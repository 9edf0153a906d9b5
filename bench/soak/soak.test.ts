/*
 * Runs whole soaks and asserts on the reports they return. The first plays all areas after six
 * weeks of trading by hand; the second plays Steam listings twice from one seed, with only the
 * language changed.
 */
import { expect, test } from 'vitest';
import { AREAS, type AreaName } from './areas.ts';
import { soak } from './soak.ts';

test('hours of trading with faults and kills leave the record equal to the venues', async () => {
  const areas = Object.keys(AREAS) as AreaName[];
  const plan = { areas, accounts: 3, moves: 200, hours: 4, kills: 8, pastWeeks: 6, seed: 1 };
  const { faults, actions } = await soak(plan);
  expect(faults).toEqual([]);
  // Otherwise the hours would have proven nothing.
  const done = Object.entries(actions).filter(([end]) => end.endsWith(' DONE'));
  expect(done.reduce((sum, [, count]) => sum + count, 0)).toBeGreaterThan(40);
});

test('listings end the same whatever language Steam speaks to the traders', async () => {
  const areas: AreaName[] = ['steamListings'];
  const plan = { areas, accounts: 3, moves: 120, hours: 3, kills: 2, seed: 3 };
  const english = await soak(plan);
  const others = await soak({ ...plan, languages: ['russian', 'schinese', 'turkish'] });
  // Compares the whole report, counts and hours to rest included, which the shared seed makes
  // possible.
  expect(others).toEqual(english);
  expect(others.faults).toEqual([]);
});
