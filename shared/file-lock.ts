import { truncateSync } from 'node:fs';
import Database from 'better-sqlite3';
import { isDamagedDatabase } from './errors.ts';

/** The connection that holds the lock; closing it lets go. */
export type FileLock = Database.Database;

/**
 * Locks an empty file for this process, or answers none while another has it. The lock is SQLite's
 * own: the operating system lets go of it however a process ends, so there is no stale one to judge.
 */
export function lockFile(file: string): FileLock | undefined {
  const database = new Database(file, { timeout: 0 });
  try {
    return database.exec('BEGIN EXCLUSIVE');
  } catch (error) {
    database.close();
    if ((error as { code?: string }).code === 'SQLITE_BUSY') return undefined;
    if (!isDamagedDatabase(error)) throw error;
    // The file holds nothing but the lock, so whatever else is in it can go.
    truncateSync(file);
    return lockFile(file);
  }
}
