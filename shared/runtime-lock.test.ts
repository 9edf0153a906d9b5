import { type ChildProcess, spawn } from 'node:child_process';
import { existsSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { ENGINE_PROCESS_TITLE } from './engine-process.ts';
import {
  acquireRuntimeLock,
  awaitRuntimeLockRelease,
  reapStaleRuntimeLock,
  releaseRuntimeLock,
} from './runtime-lock.ts';

let folder: string;
let lock: string;
const processes: ChildProcess[] = [];

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'kestrova-lock-'));
  lock = join(folder, 'trading.sqlite.runtime.lock');
});

afterEach(() => {
  for (const running of processes.splice(0)) running.kill('SIGKILL');
  rmSync(folder, { recursive: true });
});

/** A running process that says it is ready once it bears its title. */
async function processCalled(title: string): Promise<number> {
  const script = `process.title = ${JSON.stringify(title)}; console.log(1); setInterval(() => {}, 1e6)`;
  const running = spawn(process.execPath, ['-e', script], { stdio: ['ignore', 'pipe', 'ignore'] });
  processes.push(running);
  await new Promise((resolve) => running.stdout?.once('data', resolve));
  return running.pid as number;
}

test('a lock names its owner, keeps others out and goes with its owner', () => {
  const handle = acquireRuntimeLock(lock);
  expect(readFileSync(lock, 'utf8')).toBe(String(process.pid));
  if (process.platform !== 'win32') expect(statSync(lock).mode & 0o777).toBe(0o600);
  expect(() => acquireRuntimeLock(lock)).toThrow(`Another Engine Runtime owns ${lock}`);
  reapStaleRuntimeLock(lock);
  expect(existsSync(lock)).toBe(true);
  releaseRuntimeLock(handle, lock);
  expect(existsSync(lock)).toBe(false);
});

test('the lock of a running engine is left alone', async () => {
  const owner = await processCalled(ENGINE_PROCESS_TITLE);
  writeFileSync(lock, String(owner));
  expect(() => acquireRuntimeLock(lock)).toThrow(`Another Engine Runtime owns ${lock}`);
  reapStaleRuntimeLock(lock);
  expect(readFileSync(lock, 'utf8')).toBe(String(owner));
});

const staleOwners: [string, () => string | Promise<number>][] = [
  ['a process that is gone', () => '4194304999'],
  ['no process at all', () => 'engine'],
  ['this process, which holds no lock here', () => String(process.pid)],
];
if (process.platform === 'linux') {
  staleOwners.push(['another program, after a power cut', () => processCalled('text editor')]);
}

test.each(staleOwners)('a lock that names %s is replaced', async (_name, owner) => {
  writeFileSync(lock, String(await owner()));
  releaseRuntimeLock(acquireRuntimeLock(lock), lock);
  writeFileSync(lock, String(await owner()));
  await awaitRuntimeLockRelease(lock);
  expect(existsSync(lock)).toBe(false);
});

test('a lock that another engine has taken over survives the release of the old one', async () => {
  const handle = acquireRuntimeLock(lock);
  writeFileSync(lock, '77');
  releaseRuntimeLock(handle, lock);
  expect(readFileSync(lock, 'utf8')).toBe('77');
});
