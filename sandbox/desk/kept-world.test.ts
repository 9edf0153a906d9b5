import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { newWorldState } from '../world.ts';
import { takeUpWorld } from './kept-world.ts';

const today = newWorldState([]);

test.each([
  ['of today goes on', JSON.stringify(today), today],
  ['of an earlier edition begins anew', JSON.stringify({ ...today, edition: 1 }), undefined],
  ['that cannot be read begins anew', '{"accounts": [', undefined],
])('a world %s, and so does its record', (_whose, kept, takenUp) => {
  const folder = mkdtempSync(join(tmpdir(), 'kestrova-kept-'));
  const told = vi.spyOn(console, 'error').mockImplementation(() => {});
  onTestFinished(() => {
    told.mockRestore();
    rmSync(folder, { recursive: true });
  });
  const [file, record] = [join(folder, 'sandbox-world.json'), join(folder, 'trading.sqlite')];
  writeFileSync(file, kept);
  writeFileSync(record, '');
  expect(takeUpWorld(file)).toEqual(takenUp);
  expect(existsSync(record)).toBe(takenUp !== undefined);
  expect(told).toHaveBeenCalledTimes(takenUp ? 0 : 1);
});
