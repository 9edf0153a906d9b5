import { closeSync, existsSync, fsyncSync, openSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { fileStamp, moveSync, removeSync } from '#shared/files.ts';
import { RecordConnection } from '../connection.ts';
import { makingRoom } from '../schema/backups.ts';
import { openRecord } from '../schema/install.ts';
import { copyReadable } from './copy.ts';
import { settleLosses } from './losses.ts';

const PARTS = ['', '-wal', '-shm', '-journal'];
const savedOf = (path: string) => `${path}.saved`;

export interface Rescue {
  /** The name of the damaged file, which stays beside the record. */
  keptAs: string;
  /** The tables that rows are missing from. */
  tables: readonly string[];
  /** How many commands were stopped, as they may have lost what tells of them. */
  stopped: number;
}

/** Puts what can be read of a damaged record in its place, and keeps the damaged file beside it. */
export function rescueRecord(path: string, now: () => string): Rescue {
  const copy = `${savedOf(path)}.partial`;
  const removeCopy = () => {
    for (const part of PARTS) removeSync(copy + part);
  };
  try {
    const losses = makingRoom(join(dirname(path), 'backups'), () => {
      removeCopy();
      return copyReadable(path, copy);
    });
    const record = new RecordConnection(openRecord(copy, now), now);
    const stopped = losses.tables.size > 0 ? settleLosses(record, losses) : 0;
    record.close();
    const file = openSync(copy, 'r+');
    fsyncSync(file);
    closeSync(file);
    moveSync(copy, savedOf(path));
    return { keptAs: takeSaved(path, now()), tables: [...losses.tables], stopped };
  } finally {
    removeCopy();
  }
}

/**
 * Gives a whole copy the record's name. A start that was cut off in between is finished by the next,
 * or a log of the damaged file would be taken for one of the copy. Answers the damaged file's name.
 */
export function takeSaved(path: string, now: string): string {
  const aside = `${path}.damaged-${fileStamp(new Date(now))}`;
  if (existsSync(savedOf(path))) {
    for (const part of PARTS) if (existsSync(path + part)) moveSync(path + part, aside + part);
    moveSync(savedOf(path), path);
  }
  return basename(aside);
}
