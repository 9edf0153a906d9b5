import { type FSWatcher, watch } from 'node:fs';
import { truncate, utimes } from 'node:fs/promises';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { isDamagedDatabase } from '#shared/errors.ts';

/** Held by the one desk that runs on a user-data folder. */
export interface InstanceLock {
  release(): void;
}

/**
 * Takes the folder for this desk. When another desk has it, that one is told of this launch and
 * none is answered. The lock is SQLite's own lock on an empty file: the operating system lets go of
 * it however the process ends, so there is no stale one to judge.
 */
export async function takeInstanceLock(
  userData: string,
  onSecondLaunch: () => void,
): Promise<InstanceLock | undefined> {
  const file = join(userData, 'open-desk.sqlite');
  const database = new Database(file, { timeout: 0 });
  try {
    database.exec('BEGIN EXCLUSIVE');
  } catch (error) {
    database.close();
    // The file holds nothing but the lock, so whatever else is in it can go.
    if (isDamagedDatabase(error)) {
      await truncate(file);
      return takeInstanceLock(userData, onSecondLaunch);
    }
    if ((error as { code?: string }).code !== 'SQLITE_BUSY') throw error;
    await utimes(file, new Date(), new Date());
    return undefined;
  }
  const watcher = watchOver(file, onSecondLaunch);
  return {
    release() {
      watcher?.close();
      database.close();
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
