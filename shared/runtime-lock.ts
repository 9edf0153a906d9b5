import { setTimeout as sleep } from 'node:timers/promises';
import { type FileLock, lockFile } from './file-lock.ts';

const RELEASE_ROUNDS = 30;
const RELEASE_ROUND_MS = 100;

export function runtimeLockPath(recordPath: string): string {
  return `${recordPath}.runtime.lock`;
}

/**
 * Makes this process the only one that opens the record. The engine of a desk that was closed or
 * killed a moment ago may still be putting it away; one that keeps it fails this.
 */
export async function acquireRuntimeLock(path: string): Promise<FileLock> {
  for (let round = 0; round < RELEASE_ROUNDS; round += 1) {
    const lock = lockFile(path);
    if (lock) return lock;
    await sleep(RELEASE_ROUND_MS);
  }
  throw new Error(`Another Engine Runtime owns ${path}`);
}

/** Waits until an engine that was told to stop has let go of the record, three seconds at most. */
export async function awaitRuntimeLockRelease(path: string): Promise<void> {
  const lock = await acquireRuntimeLock(path).catch(() => undefined);
  lock?.close();
}
