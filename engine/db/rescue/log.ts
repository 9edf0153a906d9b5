import { closeSync, existsSync, fstatSync, openSync, readSync } from 'node:fs';

const HEADER = 32;
const FRAME_HEADER = 24;
const MAGIC = 0x377f0682;
/** Where the first page of a file keeps its `user_version`. */
export const VERSION_AT = 60;

/** What the disk does not give back reads as zeros, which are no page of anything. */
export function readAt(file: number, position: number, length: number): Buffer {
  const bytes = Buffer.alloc(length);
  try {
    readSync(file, bytes, 0, length, position);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EIO') throw error;
  }
  return bytes;
}

interface Log {
  /** Where the newest form of a page lies in the log, by the page's number. */
  places: ReadonlyMap<number, number>;
  /** Whether whole transactions follow a spoilt part. SQLite leaves them out without a word. */
  isBroken: boolean;
  /** The file's `user_version` where the log first tells it. */
  firstVersion: number | undefined;
}

/** Whether a record's write-ahead log has lost a part of what it held. */
export function isLogBroken(path: string): boolean {
  if (!existsSync(path)) return false;
  const file = openSync(path, 'r');
  try {
    return readLog(file).isBroken;
  } finally {
    closeSync(file);
  }
}

/** Finds the pages that SQLite's write-ahead log holds of whole transactions. */
export function readLog(file: number): Log {
  const places = new Map<number, number>();
  let isBroken = false;
  let firstVersion: number | undefined;
  const { size } = fstatSync(file);
  const header = readAt(file, 0, HEADER);
  const isHeaderSound =
    (header.readUInt32BE(0) & ~1) === MAGIC &&
    sumOf(header, Buffer.alloc(8), header.subarray(0, 24)).equals(header.subarray(24));
  // Without its header, the log is read as the desk's own computer writes it.
  const pageSize = isHeaderSound ? header.readUInt32BE(8) : 4096;
  const length = FRAME_HEADER + pageSize;
  // Frames of an older round may follow the newest, and have other salts.
  const salts = isHeaderSound ? header.subarray(16, 24) : readAt(file, HEADER + length + 8, 8);

  // Each frame goes on with the sums of the one before it, so that one after a spoilt one can be told.
  let before = header.subarray(24);
  let isWhole = isHeaderSound;
  let unfinished = new Map<number, number>();
  for (let at = HEADER; at + length <= size; at += length) {
    const frame = readAt(file, at, length);
    const sums = frame.subarray(16, FRAME_HEADER);
    const isSound =
      frame.subarray(8, 16).equals(salts) &&
      sumOf(header, before, frame.subarray(0, 8), frame.subarray(FRAME_HEADER)).equals(sums);
    before = sums;
    if (!isSound) {
      isWhole = false;
      continue;
    }
    const page = frame.readUInt32BE(0);
    if (page === 1) firstVersion ??= frame.readUInt32BE(FRAME_HEADER + VERSION_AT);
    unfinished.set(page, at + FRAME_HEADER);
    const isLastOfTransaction = frame.readUInt32BE(4) !== 0;
    if (!isLastOfTransaction) continue;
    if (!isWhole) isBroken = true;
    for (const [number, place] of unfinished) places.set(number, place);
    unfinished = new Map();
  }
  return { places, isBroken, firstVersion };
}

/** Goes on with the sums that SQLite keeps over a log. The header tells in which order it reads. */
function sumOf(header: Buffer, before: Buffer, ...parts: readonly Buffer[]): Buffer {
  const isBigEndian = header.readUInt32BE(0) === MAGIC + 1;
  const read = isBigEndian ? 'readUInt32BE' : 'readUInt32LE';
  let [one, two] = [before.readUInt32BE(0), before.readUInt32BE(4)];
  for (const part of parts) {
    for (let at = 0; at < part.length; at += 8) {
      one = (one + part[read](at) + two) >>> 0;
      two = (two + part[read](at + 4) + one) >>> 0;
    }
  }
  const sums = Buffer.alloc(8);
  sums.writeUInt32BE(one, 0);
  sums.writeUInt32BE(two, 4);
  return sums;
}
