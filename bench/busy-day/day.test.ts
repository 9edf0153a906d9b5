/*
 * Lives through one seeded hour with four accounts and a single kill, and expects no faults but
 * enough sent and repeated changes to matter.
 */
import { expect, test } from 'vitest';
import { liveThroughDay } from './day.ts';

test('an hour of busy traders asks no venue too often and sends nothing twice unproven', {
  timeout: 60_000,
}, async () => {
  const { faults, sent, resent } = await liveThroughDay({
    hours: 1,
    accounts: 4,
    unitsEach: 2,
    kills: 1,
    seed: 1,
  });
  expect(faults).toEqual([]);
  // Otherwise the hour would have proven nothing.
  expect(sent).toBeGreaterThan(20);
  expect(resent).toBeGreaterThan(2);
});
