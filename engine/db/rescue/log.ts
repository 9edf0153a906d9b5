import { existsSync, readFileSync } from 'node:fs';

const HEADER = 32;
const FRAME_HEADER = 24;
const MAGIC = 0x377f0682;

/** The pages that SQLite's write-ahead log holds of whole transactions, by their number. */
export function pagesOfLog(path: string): Map<number, Buffer> {
  const pages = new Map<number, Buffer>();
  if (!existsSync(path)) return pages;
  const log = readFileSync(path);
  if (log.length < HEADER || (log.readUInt32BE(0) & ~1) !== MAGIC) return pages;
  const inThisOrder = log.readUInt32BE(0) === MAGIC ? 'readUInt32LE' : 'readUInt32BE';
  const pageSize = log.readUInt32BE(8);
  const salts = log.subarray(16, 24);

  let [one, two] = [0, 0];
  const sum = (start: number, end: number) => {
    for (let at = start; at < end; at += 8) {
      one = (one + log[inThisOrder](at) + two) >>> 0;
      two = (two + log[inThisOrder](at + 4) + one) >>> 0;
    }
  };
  const isSound = (at: number) => log.readUInt32BE(at) === one && log.readUInt32BE(at + 4) === two;
  sum(0, 24);
  if (!isSound(24)) return pages;

  let unfinished = new Map<number, Buffer>();
  const length = FRAME_HEADER + pageSize;
  for (let frame = HEADER; frame + length <= log.length; frame += length) {
    // Frames of an older round follow the newest.
    if (!log.subarray(frame + 8, frame + 16).equals(salts)) break;
    const content = frame + FRAME_HEADER;
    sum(frame, frame + 8);
    sum(content, content + pageSize);
    if (!isSound(frame + 16)) break;
    unfinished.set(log.readUInt32BE(frame), log.subarray(content, content + pageSize));
    const isLastOfTransaction = log.readUInt32BE(frame + 4) !== 0;
    if (!isLastOfTransaction) continue;
    for (const [number, page] of unfinished) pages.set(number, page);
    unfinished = new Map();
  }
  return pages;
}
