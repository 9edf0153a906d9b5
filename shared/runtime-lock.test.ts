import { spawnSync } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { acquireRuntimeLock, awaitRuntimeLockRelease } from './runtime-lock.ts';

let folder: string;
let lock: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'kestrova-lock-'));
  lock = join(folder, 'trading.sqlite.runtime.lock');
});

afterEach(() => rmSync(folder, { recursive: true }));

/** Runs a process that takes the lock as an engine does, and is killed with it. */
function killedEngine(): string {
  const script = `
    const Database = require('better-sqlite3');
    try {
      new Database(process.argv[1], { timeout: 0 }).exec('BEGIN EXCLUSIVE');
      console.log('locked');
    } catch (error) {
      console.log(error.code);
    }
    process.kill(process.pid, 'SIGKILL');`;
  const options = { cwd: import.meta.dirname, encoding: 'utf8' } as const;
  return spawnSync(process.execPath, ['-e', script, lock], options).stdout.trim();
}

test('a record has one engine, and the next one waits for its end', async () => {
  const held = await acquireRuntimeLock(lock);
  expect(killedEngine()).toBe('SQLITE_BUSY');
  const next = acquireRuntimeLock(lock);
  held.close();
  const taken = await next;
  await expect(acquireRuntimeLock(lock)).rejects.toThrow(`Another Engine Runtime owns ${lock}`);
  taken.close();
  await awaitRuntimeLockRelease(lock);
});

test.each([
  ['an engine that was killed', () => expect(killedEngine()).toBe('locked')],
  ['an older version, which wrote its number there', () => writeFileSync(lock, '4711')],
])('what %s left behind keeps no engine out', async (_who, leave) => {
  leave();
  (await acquireRuntimeLock(lock)).close();
});
