import { type FSWatcher, watch } from 'node:fs';
import { utimes } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { type FileLock, lockFile } from '#shared/file-lock.ts';

/** Held by the one desk that runs on a user-data folder. */
export interface InstanceLock {
  release(): void;
}

/** A desk whose window has just closed keeps the folder until its browser has ended. */
const CLOSES_WITHIN_MS = 4000;
const LOOKS_EVERY_MS = 100;

/**
 * Takes the folder for this desk. When another desk has it, and keeps it, that one is told of this
 * launch and none is answered.
 */
export async function takeInstanceLock(
  userData: string,
  onSecondLaunch: () => void,
): Promise<InstanceLock | undefined> {
  const file = join(userData, 'open-desk.sqlite');
  const lock = lockFile(file) ?? (await callForward(file));
  if (lock === undefined) return undefined;
  const watcher = watchOver(file, onSecondLaunch);
  return {
    release() {
      watcher?.close();
      lock.close();
    },
  };
}

/** Tells the desk that has the folder. One that is closing shows no window, and soon lets go. */
async function callForward(file: string): Promise<FileLock | undefined> {
  await utimes(file, new Date(), new Date());
  let lock: FileLock | undefined;
  for (let waitedMs = 0; !lock && waitedMs < CLOSES_WITHIN_MS; waitedMs += LOOKS_EVERY_MS) {
    await sleep(LOOKS_EVERY_MS);
    lock = lockFile(file);
  }
  return lock;
}

/** Some systems allow few watches, and an editor may have them all. The desk can do without. */
function watchOver(file: string, onChange: () => void): FSWatcher | undefined {
  try {
    return watch(file, onChange).on('error', () => {});
  } catch {
    return undefined;
  }
}
