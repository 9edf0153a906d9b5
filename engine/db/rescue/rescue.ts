import { closeSync, existsSync, fsyncSync, openSync, readdirSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { fileStamp, moveSync, removeSync } from '#shared/files.ts';
import { RecordConnection } from '../connection.ts';
import { makingRoom } from '../schema/backups.ts';
import { openRecord } from '../schema/install.ts';
import { copyReadable } from './copy.ts';
import { mayLackWork, settleLosses } from './losses.ts';
import type { Stopped } from './open-work.ts';
import { startsBeside, startsInDamaged } from './starts.ts';

const PARTS = ['', '-wal', '-shm', '-journal'];
const savedOf = (path: string) => `${path}.saved`;
const unfinishedOf = (path: string) => `${savedOf(path)}.partial`;
const asideOf = (path: string) => `${path}.damaged-`;

export interface Rescue {
  /** The name of the damaged file, which stays beside the record. */
  keptAs: string;
  /** The tables that rows are missing from. */
  tables: readonly string[];
  /** What was to be sent, and is not, as what tells of it may be lost. */
  stopped: readonly Stopped[];
}

/** Puts what can be read of a damaged record in its place, and keeps the damaged file beside it. */
export function rescueRecord(path: string, now: () => string): Rescue {
  const copy = unfinishedOf(path);
  // Each is as large as the record. With the one of today there are two.
  for (const older of damagedFiles(path).slice(0, -1)) removeWhole(older);
  try {
    const saved = makingRoom(join(dirname(path), 'backups'), () => {
      removeWhole(copy);
      return saveInto(copy, path, now);
    });
    moveSync(copy, savedOf(path));
    return { ...saved, keptAs: takeSaved(path, now()) ?? '' };
  } finally {
    removeWhole(copy);
  }
}

function saveInto(copy: string, path: string, now: () => string): Omit<Rescue, 'keptAs'> {
  const losses = copyReadable(path, copy);
  const record = new RecordConnection(openRecord(copy, now), now);
  try {
    const stopped = losses.tables.size > 0 ? settleLosses(record, losses) : [];
    // Where its work was stopped, it no longer matters whether it was an earlier copy.
    const starts = mayLackWork([...losses.tables]) ? startsBeside(path) : startsInDamaged(path);
    record.raw.pragma(`user_version = ${starts}`);
    // Closing does this too, but says nothing when the disk is too full for it.
    record.raw.pragma('wal_checkpoint(TRUNCATE)');
    return { tables: [...losses.tables], stopped };
  } finally {
    record.close();
    const file = openSync(copy, 'r+');
    fsyncSync(file);
    closeSync(file);
  }
}

/**
 * Gives a whole copy the record's name. A start that was cut off in between is finished by the next,
 * or a log of the damaged file would be taken for one of the copy. Answers the damaged file's name,
 * or nothing where there is no such copy.
 */
export function takeSaved(path: string, now: string): string | undefined {
  if (!existsSync(savedOf(path))) return undefined;
  const aside = asideOf(path) + fileStamp(new Date(now));
  for (const part of PARTS) if (existsSync(path + part)) moveSync(path + part, aside + part);
  moveSync(savedOf(path), path);
  return basename(aside);
}

/** Gives back the room that a rescue took up which was cut off. */
export function forgetUnfinished(path: string): void {
  removeWhole(unfinishedOf(path));
}

function removeWhole(file: string): void {
  for (const part of PARTS) removeSync(file + part);
}

/** The damaged files that earlier rescues have kept, oldest first. */
function damagedFiles(path: string): string[] {
  return readdirSync(dirname(path))
    .map((name) => join(dirname(path), name))
    .filter((file) => file.startsWith(asideOf(path)) && !/-(wal|shm|journal)$/.test(file))
    .sort();
}
