import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { ManualClock } from '#engine/kernel/testing/clock.ts';
import { steamAccount } from '../steam/accounts.ts';
import { newWorldState } from '../world.ts';
import { keepWorld } from './kept-world.ts';

const folder = mkdtempSync(join(tmpdir(), 'kestrova-kept-'));
const file = join(folder, 'sandbox-world.json');
const record = join(folder, 'trading.sqlite');
const worldOf = (name: string) => newWorldState([steamAccount(name, 1)]);

afterEach(() => rmSync(folder, { recursive: true, force: true }));

test.each([
  ['of today goes on', worldOf('anna'), 'anna', true],
  ['of an earlier edition begins anew', { ...worldOf('anna'), edition: 1 }, 'bert', false],
  ['from before there were editions begins anew', { accounts: [] }, 'bert', false],
])('a world %s, and so does its record', (_whose, kept, trader, keepsRecord) => {
  const told = vi.spyOn(console, 'error').mockImplementation(() => {});
  mkdirSync(folder, { recursive: true });
  writeFileSync(file, JSON.stringify(kept));
  writeFileSync(record, '');
  const { steam } = keepWorld(file, new ManualClock(), () => worldOf('bert'));
  expect([...steam.accounts.keys()]).toEqual([trader]);
  expect(existsSync(record)).toBe(keepsRecord);
  expect(told).toHaveBeenCalledTimes(keepsRecord ? 0 : 1);
  told.mockRestore();
});
