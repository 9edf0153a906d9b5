import { closeSync, fsyncSync, openSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { open, rename, rm, writeFile } from 'node:fs/promises';
import { setTimeout as sleep } from 'node:timers/promises';

interface WholeFileOptions {
  /** Added to the file's name to form the sibling that is written first and then moved over it. */
  suffix: string;
  /** The file holds something private: nobody but its owner may read it. */
  ownerOnly?: boolean;
}

const OWNER_ONLY = 0o600;
const SHARED = 0o666;

// On Windows a virus scanner holds a new file for a moment, and nobody may move or remove it meanwhile.
const HELD_CODES = ['EPERM', 'EACCES', 'EBUSY', 'ENOTEMPTY'];
const HELD_WAITS_MS = [10, 30, 100, 300, 600];

const REMOVED_WHOLE = { recursive: true, force: true };

export function isHeld(error: unknown): boolean {
  return HELD_CODES.includes((error as NodeJS.ErrnoException).code ?? '');
}

function patientlySync(change: () => void): void {
  for (const waitMs of HELD_WAITS_MS) {
    try {
      change();
      return;
    } catch (error) {
      if (!isHeld(error)) throw error;
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, waitMs);
    }
  }
  change();
}

async function patiently(change: () => Promise<void>): Promise<void> {
  for (const waitMs of HELD_WAITS_MS) {
    try {
      return await change();
    } catch (error) {
      if (!isHeld(error)) throw error;
      await sleep(waitMs);
    }
  }
  await change();
}

/** Renames a file or a folder, also one that is held for a moment. */
export const move = (from: string, to: string) => patiently(() => rename(from, to));
export const moveSync = (from: string, to: string) => patientlySync(() => renameSync(from, to));

/** Removes a file, or a folder with all in it, if it is there. */
export const remove = (path: string) => patiently(() => rm(path, REMOVED_WHOLE));
export const removeSync = (path: string) => patientlySync(() => rmSync(path, REMOVED_WHOLE));

/**
 * Replaces a file whole. Whoever reads it, and whenever the power fails, finds the old text or the
 * new one: the new text reaches the disk in a sibling before that sibling takes the file's name.
 */
export function replaceFileSync(
  file: string,
  content: string | Uint8Array,
  { suffix, ownerOnly }: WholeFileOptions,
): void {
  const temporary = file + suffix;
  // A sibling left by a crash may have been readable to others, and writing to it would keep that.
  removeSync(temporary);
  try {
    const handle = openSync(temporary, 'wx', ownerOnly ? OWNER_ONLY : SHARED);
    try {
      writeFileSync(handle, content);
      fsyncSync(handle);
    } finally {
      closeSync(handle);
    }
    moveSync(temporary, file);
  } catch (error) {
    removeSync(temporary);
    throw error;
  }
}

/** `replaceFileSync` for callers that must not hold up the event loop. */
export async function replaceFile(
  file: string,
  content: string | Uint8Array | Iterable<string>,
  { suffix, ownerOnly }: WholeFileOptions,
): Promise<void> {
  const temporary = file + suffix;
  await remove(temporary);
  try {
    const handle = await open(temporary, 'wx', ownerOnly ? OWNER_ONLY : SHARED);
    try {
      await writeFile(handle, content);
      await handle.sync();
    } finally {
      await handle.close();
    }
    await move(temporary, file);
  } catch (error) {
    await remove(temporary);
    throw error;
  }
}

/** The suffix of a file that only one writer of this process writes at a time. */
export function processSuffix(): string {
  return `.${process.pid}.tmp`;
}

let lastStamp = 0;

/** A suffix of its own for every write, for files that several writers may replace at once. */
export function uniqueSuffix(now = Date.now()): string {
  lastStamp = Math.max(now, lastStamp + 1);
  return `.${process.pid}.${lastStamp}.tmp`;
}

/** A time as a file's name may hold it on every system. */
export function fileStamp(now: Date): string {
  return now.toISOString().replace(/[:.]/g, '-');
}

/** Moves a document that cannot be read out of the way, so that nothing overwrites it. */
export function moveAside(file: string, now: Date): string {
  const aside = `${file}.corrupt-${fileStamp(now)}`;
  moveSync(file, aside);
  return aside;
}
