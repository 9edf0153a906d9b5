import { spawnSync } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { hasSignals, patiently } from '#shared/testing.ts';
import { takeInstanceLock } from './instance-lock.ts';

const system = vi.hoisted(() => ({ hasWatches: true }));
vi.mock('node:fs', async (load) => {
  const fs = await load<typeof import('node:fs')>();
  return {
    ...fs,
    watch(file: string, listener: () => void) {
      if (!system.hasWatches) throw new Error('EMFILE: too many open files');
      return fs.watch(file, listener);
    },
  };
});

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'kestrova-lock-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

test('a second launch is refused and heard by the first, until the first has gone', async () => {
  const heard = vi.fn();
  const first = await takeInstanceLock(folder, heard);
  expect(heard).not.toHaveBeenCalled();
  expect(await takeInstanceLock(folder, () => {})).toBeUndefined();
  await vi.waitFor(() => expect(heard).toHaveBeenCalled(), patiently);

  first?.release();
  const next = await takeInstanceLock(folder, () => {});
  expect(next).toBeDefined();
  next?.release();
});

test('a desk that is opened while the one before closes takes its place', async () => {
  const first = await takeInstanceLock(folder, () => first?.release());
  const next = await takeInstanceLock(folder, () => {});
  expect(next).toBeDefined();
  next?.release();
});

test('rubbish in the file of the lock keeps no desk shut, and lets no second one in', async () => {
  writeFileSync(join(folder, 'open-desk.sqlite'), 'rubbish '.repeat(500));
  const lock = await takeInstanceLock(folder, () => {});
  expect(lock).toBeDefined();
  expect(await takeInstanceLock(folder, () => {})).toBeUndefined();
  lock?.release();
});

test('a desk opens although the system has no watch left for it', async () => {
  system.hasWatches = false;
  const lock = await takeInstanceLock(folder, () => {});
  system.hasWatches = true;
  expect(await takeInstanceLock(folder, () => {})).toBeUndefined();
  lock?.release();
});

test('a desk that was killed leaves nothing behind that stops the next', async () => {
  const killed = spawnSync(
    process.execPath,
    [
      '-e',
      `const Database = require('better-sqlite3');
       new Database(process.argv[1]).exec('BEGIN EXCLUSIVE');
       process.kill(process.pid, 'SIGKILL');`,
      join(folder, 'open-desk.sqlite'),
    ],
    { cwd: import.meta.dirname },
  );
  if (hasSignals) expect(killed.signal).toBe('SIGKILL');
  const next = await takeInstanceLock(folder, () => {});
  expect(next).toBeDefined();
  next?.release();
});
