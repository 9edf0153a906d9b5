import { execFileSync } from 'node:child_process';
import { closeSync, existsSync, openSync, readFileSync, rmSync, writeSync } from 'node:fs';
import { basename, resolve } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { ENGINE_PROCESS_TITLE } from './engine-process.ts';
import { processExists } from './processes.ts';

/** The locks this process holds: the file's full path, and the handle it was made with. */
const held = new Map<string, number>();

const RELEASE_ROUNDS = 30;
const RELEASE_ROUND_MS = 100;

export function runtimeLockPath(recordPath: string): string {
  return `${recordPath}.runtime.lock`;
}

/** Makes this process the only one that opens the record, or fails when another one has it open. */
export function acquireRuntimeLock(path: string): number {
  let handle: number;
  try {
    handle = openSync(path, 'wx', 0o600);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
    if (isLive(path)) throw new Error(`Another Engine Runtime owns ${path}`);
    rmSync(path, { force: true });
    handle = openSync(path, 'wx', 0o600);
  }
  writeSync(handle, String(process.pid));
  held.set(resolve(path), handle);
  return handle;
}

/** Gives the lock back. A file that meanwhile belongs to another process stays. */
export function releaseRuntimeLock(handle: number, path: string): void {
  if (held.get(resolve(path)) === handle) held.delete(resolve(path));
  try {
    closeSync(handle);
    if (ownerOf(path) === process.pid) rmSync(path);
  } catch {
    // A lock that cannot be deleted names a process that is about to end, so it is stale anyway.
  }
}

/** Deletes a lock whose engine is gone. */
export function reapStaleRuntimeLock(path: string): void {
  try {
    if (existsSync(path) && !isLive(path)) rmSync(path, { force: true });
  } catch {
    // The next engine tries again, and says what is wrong when it cannot either.
  }
}

/** Waits until an engine that was told to stop has let go of the record, three seconds at most. */
export async function awaitRuntimeLockRelease(path: string): Promise<void> {
  for (let round = 0; round < RELEASE_ROUNDS; round += 1) {
    reapStaleRuntimeLock(path);
    if (!existsSync(path)) return;
    await sleep(RELEASE_ROUND_MS);
  }
}

function isLive(path: string): boolean {
  const owner = ownerOf(path);
  if (owner === undefined) return false;
  if (owner === process.pid) return held.has(resolve(path));
  return processExists(owner) && mayBeEngine(owner);
}

function ownerOf(path: string): number | undefined {
  try {
    const text = readFileSync(path, 'utf8').trim();
    return /^[1-9]\d*$/.test(text) ? Number(text) : undefined;
  } catch {
    return undefined;
  }
}

/**
 * After a power cut the lock's number may belong to any program. Only one that is plainly something
 * else than an engine frees the lock: two engines on one record could spend the same money twice.
 */
function mayBeEngine(pid: number): boolean {
  try {
    if (process.platform === 'linux') {
      // An engine takes its title before it takes the lock.
      return readFileSync(`/proc/${pid}/cmdline`, 'utf8').startsWith(ENGINE_PROCESS_TITLE);
    }
    // Elsewhere the title may not show, but the program that runs it does.
    const program = programOf(pid);
    return [ENGINE_PROCESS_TITLE, basename(process.execPath)].some((ours) =>
      program.includes(ours),
    );
  } catch {
    return true;
  }
}

function programOf(pid: number): string {
  const [command, args] =
    process.platform === 'win32'
      ? ['tasklist', ['/FI', `PID eq ${pid}`, '/FO', 'CSV', '/NH']]
      : ['ps', ['-o', 'comm=', '-p', String(pid)]];
  return execFileSync(command, args, { encoding: 'utf8', windowsHide: true, timeout: 5000 });
}
