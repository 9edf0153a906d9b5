/*
 * Plays a reset that was cut off by writing the mark file by hand, then checks that it is told
 * once and that the mark is gone.
 */
import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { TradingDatabase } from '#engine/db/database.ts';
import { noon, putAccount, putObservation } from '#engine/db/testing.ts';
import { tellCutOffPurge } from './purge.ts';

test('a reset that was cut off is told once, and one that had done its work is not', () => {
  const folder = mkdtempSync(join(tmpdir(), 'kestrova-purge-'));
  const path = join(folder, 'trading.sqlite');
  const database = new TradingDatabase(path, () => noon);
  onTestFinished(() => {
    database.close();
    rmSync(folder, { recursive: true });
  });
  putAccount(database, 'anna', { account_name: 'Anna' });
  putAccount(database, 'ben');
  // Only anna still has this observation, which is taken as the sign that her data was not
  // deleted. For ben the mark is removed without a word.
  putObservation(database, 'anna', 'gc-inventory');

  const told: string[] = [];
  const tell = { opening: () => {}, news: (title: string) => void told.push(title) };
  for (const accountId of ['anna', 'ben']) {
    writeFileSync(`${path}.clearing`, accountId);
    tellCutOffPurge(database, tell);
    // The first call has removed the mark, so this one returns at once.
    tellCutOffPurge(database, tell);
  }
  expect(told).toEqual(['The data of Anna was not deleted']);
  expect(existsSync(`${path}.clearing`)).toBe(false);
});
