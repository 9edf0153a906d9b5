/*
 * Runs the bulk storing and listing at a small size with a fixed seed, once undisturbed and timed,
 * once with the engine killed fifteen times, expecting no faults.
 */
import { expect, test } from 'vitest';
import { bulkRun } from './bulk-run.ts';

test('many items are stored and listed nearly as fast as the venues allow', async () => {
  const { faults, seconds, leastSeconds } = await bulkRun({ items: 240, kills: 0, seed: 1 });
  expect(faults).toEqual([]);
  expect(seconds / leastSeconds).toBeLessThan(1.2);
});

test('however often the engine dies, each ends in its place and is listed once', async () => {
  const { faults, kills } = await bulkRun({ items: 90, kills: 15, seed: 1 });
  expect([faults, kills]).toEqual([[], 15]);
});
