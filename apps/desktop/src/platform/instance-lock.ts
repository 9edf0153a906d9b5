import { type FSWatcher, watch } from 'node:fs';
import { utimes } from 'node:fs/promises';
import { join } from 'node:path';
import { lockFile } from '#shared/file-lock.ts';

/** Held by the one desk that runs on a user-data folder. */
export interface InstanceLock {
  release(): void;
}

/**
 * Takes the folder for this desk. When another desk has it, that one is told of this launch and
 * none is answered.
 */
export async function takeInstanceLock(
  userData: string,
  onSecondLaunch: () => void,
): Promise<InstanceLock | undefined> {
  const file = join(userData, 'open-desk.sqlite');
  const lock = lockFile(file);
  if (lock === undefined) {
    await utimes(file, new Date(), new Date());
    return undefined;
  }
  const watcher = watchOver(file, onSecondLaunch);
  return {
    release() {
      watcher?.close();
      lock.close();
    },
  };
}

/** Some systems allow few watches, and an editor may have them all. The desk can do without. */
function watchOver(file: string, onChange: () => void): FSWatcher | undefined {
  try {
    return watch(file, onChange).on('error', () => {});
  } catch {
    return undefined;
  }
}
