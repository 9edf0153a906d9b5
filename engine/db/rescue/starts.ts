import { closeSync, existsSync, openSync, readFileSync, writeFileSync } from 'node:fs';
import SqliteDatabase, { type Database } from 'better-sqlite3';
import { moveSync } from '#shared/files.ts';
import type { RecordConnection } from '../connection.ts';
import { readAt, readLog, VERSION_AT } from './log.ts';
import { type Stopped, stopOpenWork } from './open-work.ts';

// The record counts its starts, its ends and the hours between, and a small file beside it does too. Whoever
// puts an older copy in the record's place, a person or a program that syncs files, leaves one that has
// counted fewer.

const PUT_BACK = 'The record is an earlier copy, and this was asked for before';

const besideOf = (path: string) => `${path}.starts`;

export function startsBeside(path: string): number {
  try {
    return Number.parseInt(readFileSync(besideOf(path), 'utf8'), 10) || 0;
  } catch {
    return 0;
  }
}

const startsIn = (raw: Database) => raw.pragma('user_version', { simple: true }) as number;

/** How far a damaged record has counted. One that can't tell is taken for the latest. */
export function startsInDamaged(path: string): number {
  try {
    const raw = new SqliteDatabase(path, { readonly: true });
    try {
      return startsIn(raw);
    } finally {
      raw.close();
    }
  } catch {
    return startsBeside(path);
  }
}

function withFile<Result>(path: string, read: (file: number) => Result): Result {
  const file = openSync(path, 'r');
  try {
    return read(file);
  } finally {
    closeSync(file);
  }
}

/**
 * After a crash the record's log stays behind, and SQLite would mix it into an older copy that was put in
 * the record's place. Such a log is kept under another name.
 */
export function setAsideLogOfNewer(path: string): void {
  const log = `${path}-wal`;
  if (!existsSync(path) || !existsSync(log)) return;
  const header = withFile(path, (file) => readAt(file, 0, 100));
  if (!header.toString('latin1').startsWith('SQLite format 3')) return;
  // A log goes on where its file ends, so what the file has yet to count stands there one by one.
  const next = header.readUInt32BE(VERSION_AT) + 1;
  if (next >= startsBeside(path)) return;
  const { places, isBroken, firstVersion = Number.POSITIVE_INFINITY } = withFile(log, readLog);
  if (places.size > 0 && !isBroken && firstVersion > next) moveSync(log, `${path}.newer-log`);
}

/**
 * Counts a start. In a record that is an earlier copy, what waited to be sent is stopped: much of it was
 * done, changed or taken back since. Answers what that was, and nothing for a record that is no copy.
 */
export function countStart(record: RecordConnection): readonly Stopped[] | undefined {
  const path = record.raw.name;
  const [counted, beside] = [startsIn(record.raw), startsBeside(path)];
  const isPutBack = counted < beside;
  const starts = Math.max(counted, beside) + 1;
  try {
    const stopped = record.transaction(() => {
      record.raw.pragma(`user_version = ${starts}`);
      return isPutBack ? stopOpenWork(record, PUT_BACK) : undefined;
    });
    if (isPutBack) emptyLog(record.raw);
    noteBeside(record.raw);
    return stopped;
  } catch (error) {
    // A disk too full to count is no reason to stay shut.
    if (isPutBack) throw error;
    return undefined;
  }
}

/** After a crash, the log must not seem that of a newer record: it tells a count far ahead of the file's. */
function emptyLog(raw: Database): void {
  try {
    raw.pragma('wal_checkpoint(TRUNCATE)');
  } catch {
    // On a full disk. The work is stopped by now, and its trader has to hear of it.
  }
}

/** Counts on, so that a copy which was made since the start can be told from the record. */
export function countOn({ raw }: RecordConnection): void {
  try {
    // What an open transaction writes may still be taken back.
    if (raw.inTransaction) return;
    raw.pragma(`user_version = ${startsIn(raw) + 1}`);
    noteBeside(raw);
  } catch {
    // The next hour or start counts.
  }
}

/** Notes what the record holds by now: any more than that would make it seem a copy. */
function noteBeside(raw: Database): void {
  const starts = startsIn(raw);
  try {
    writeFileSync(besideOf(raw.name), String(starts));
  } catch {
    // The next count notes it.
  }
}
