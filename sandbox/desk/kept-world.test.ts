/*
 * Checks how a sandbox world survives between two runs of the desk: one of the current edition is
 * taken up whole, and any other is dropped together with the trading record beside it. The last
 * test changes a world through its game and reads the file back while the process is still
 * running.
 */
import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { ManualClock } from '#engine/kernel/testing/clock.ts';
import { steamAccount } from '../steam/accounts.ts';
import { steamItem } from '../steam/items.ts';
import { newWorldState } from '../world.ts';
import { keepWorld, takeUpWorld } from './kept-world.ts';

const today = newWorldState([]);

function newFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'kestrova-kept-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  return folder;
}

test.each([
  ['of today goes on', JSON.stringify(today), today],
  ['of an earlier edition begins anew', JSON.stringify({ ...today, edition: 1 }), undefined],
  ['that cannot be read begins anew', '{"accounts": [', undefined],
])('a world %s, and so does its record', (_whose, kept, takenUp) => {
  const folder = newFolder();
  const told = vi.spyOn(console, 'error').mockImplementation(() => {});
  onTestFinished(() => told.mockRestore());
  const [file, record] = [join(folder, 'sandbox-world.json'), join(folder, 'trading.sqlite')];
  writeFileSync(file, kept);
  writeFileSync(record, '');
  // `takenUp` also settles the rest: where it is undefined, the record must be gone and one error
  // told.
  expect(takeUpWorld(file)).toEqual(takenUp);
  expect(existsSync(record)).toBe(takenUp !== undefined);
  expect(told).toHaveBeenCalledTimes(takenUp ? 0 : 1);
});

test('what the game has done outlives a desk that is killed before it hears of it', async () => {
  const file = join(newFolder(), 'sandbox-world.json');
  const clock = new ManualClock();
  const item = steamItem('1', 7);
  const world = keepWorld(file, clock, () =>
    newWorldState([steamAccount('anna', 1, { items: [item] })]),
  );
  world.steam.behaviour.arrange('store-item', 'late');
  // Nobody waits for the answer, just as a killed desk would not.
  void world.steam.behaviour.perform('store-item', () => {
    item.casketId = '2';
  });
  // The process does not exit here, so the file read next can only have been written by an
  // `onChange`, not by the save at exit.
  await clock.forward(1000);
  expect(takeUpWorld(file)?.accounts[0]?.items).toMatchObject([{ casketId: '2' }]);
});
