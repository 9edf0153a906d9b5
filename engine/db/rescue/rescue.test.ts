/*
 * Builds a small record in a temporary folder, spoils chosen pages of its file or part of its log,
 * has it rescued, and compares what comes back with what was there. The shared `record` is the
 * connection in use: spoiling closes it, and `rescue` puts a new one to the rescued file in its
 * place. Whatever a test wants to know of the undamaged record, such as contents or page numbers,
 * it must therefore ask before it spoils anything.
 */
import {
  closeSync,
  mkdtempSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
  writeSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { RecordConnection } from '../connection.ts';
import { openRecord } from '../schema/install.ts';
import { noon, putAccount, putItem, putObservation, putRow, rowsOf } from '../testing.ts';
import { putAction, putChain, sendAction } from '../work/testing.ts';
import { isLogBroken } from './log.ts';
import { rescueRecord, takeSaved } from './rescue.ts';

/**
 * Has to be the page size of the file that `openRecord` makes, since the helpers below work out
 * byte positions from it.
 */
const PAGE = 4096;
const now = () => noon;

let folder: string;
let path: string;
let record: RecordConnection;

// 400 items fill several leaf pages, so that a test can spoil one of them and still find rows on
// the others.
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'kestrova-rescue-'));
  path = join(folder, 'trading.sqlite');
  record = new RecordConnection(openRecord(path, now), now);
  record.raw.pragma('synchronous = OFF');
  putAccount(record, 'anna');
  putAccount(record, 'ben');
  record.transaction(() => {
    const seen = putObservation(record, 'anna', 'gc-inventory');
    for (let item = 0; item < 400; item += 1) {
      putItem(record, 'anna', `item-${item}`, { last_seen_obs: seen, first_seen_obs: seen });
    }
    // Longer than a page, so that SQLite spreads it over several.
    const payload_json = JSON.stringify({ text: 'ü'.repeat(9000) });
    // Each ü takes two bytes in UTF-8, so the text alone is 18,000 bytes against a page of 4096.
    // Reading it back means following the chain of overflow pages and joining the parts before
    // they are decoded.
    putRow(record, 'event', { id: 'e', account_id: 'ben', kind: 'long', payload_json, at: noon });
    putRow(record, 'event', {
      id: 'f',
      account_id: 'ben',
      kind: 'short',
      payload_json: '{}',
      at: noon,
    });
  });
});

afterEach(() => {
  record.close();
  rmSync(folder, { recursive: true });
});

type Contents = Record<string, unknown[]>;

/**
 * The rowid is compared too, so a rescue that numbers rows anew would show. The tables of SQLite's
 * own statistics are left out, as they hold nothing that was recorded.
 */
function contents(): Contents {
  const tables = rowsOf<{ name: string }>(
    record,
    "SELECT name FROM sqlite_schema WHERE type = 'table' AND name NOT GLOB 'sqlite_stat*'",
  );
  const rows = ({ name }: { name: string }) => rowsOf(record, `SELECT rowid, * FROM ${name}`);
  return Object.fromEntries(tables.map((table) => [table.name, rows(table)]));
}

const rootOf = (name: string) =>
  record.raw
    .prepare('SELECT rootpage FROM sqlite_schema WHERE name = ?')
    .pluck()
    .get(name) as number;

/** The pages that hold the rows of a table, or the entries of an index. */
const leavesOf = (name: string) =>
  record.raw
    .prepare("SELECT pageno FROM dbstat WHERE name = ? AND pagetype = 'leaf' ORDER BY pageno")
    .pluck()
    .all(name) as number[];

/** As a killed desk leaves it, with a log. `change` may spoil that. */
function kill(change: (log: Buffer) => void = () => {}): void {
  // Read before the close, because SQLite copies the log into the file and deletes it when the
  // last connection closes. Writing the bytes back afterwards gives the state of a process that
  // never got to close.
  const log = readFileSync(`${path}-wal`);
  record.close();
  change(log);
  writeFileSync(`${path}-wal`, log);
}

/**
 * Closing comes first. Otherwise the log could still hold good copies of the pages, or the close
 * could write them over the spoilt bytes.
 */
function spoil(...pages: number[]): void {
  record.close();
  spoilFile(...pages);
}

/**
 * Pages count from 1, so page 3 starts at byte 8192. The mode `r+` overwrites in place and keeps
 * the rest of the file, and 0xa5 is no page type that SQLite knows.
 */
function spoilFile(...pages: number[]): void {
  const file = openSync(path, 'r+');
  for (const page of pages) writeSync(file, Buffer.alloc(PAGE, 0xa5), 0, PAGE, (page - 1) * PAGE);
  closeSync(file);
}

/**
 * Checks indexes and foreign keys after a rescue, so that a test which looks only at a few rows
 * still fails on a file that is inconsistent elsewhere.
 */
function rescue() {
  const found = rescueRecord(path, now);
  record = new RecordConnection(openRecord(path, now), now);
  expect(record.raw.pragma('integrity_check', { simple: true })).toBe('ok');
  expect(record.raw.pragma('foreign_key_check')).toEqual([]);
  return found;
}

// The pages are given as functions because `record` exists only once `beforeEach` has run, which
// is after this table is built.
test.each<[string, () => number[]]>([
  ['an index', () => [rootOf('item_group'), ...leavesOf('item_asset')]],
  ['the first page, which tells what lies where', () => [1]],
  ['the page that leads to all items', () => [rootOf('item')]],
  ['the list of tables', () => leavesOf('sqlite_schema')],
])('a record with %s spoilt keeps every row', (_part, pages) => {
  const before = contents();
  spoil(...pages());
  rescue();
  expect(contents()).toEqual(before);
  expect(readdirSync(folder)).toContain('trading.sqlite.damaged-2026-03-02T12-00-00-000Z');
});

test('of a spoilt table all other rows are saved, and what named the lost ones stands', () => {
  const before = contents();
  const reads = leavesOf('observation');
  spoil(leavesOf('item')[1] ?? 0, ...reads);
  // Neither table is one that tells of work under way, so nothing is stopped.
  expect(rescue()).toMatchObject({ tables: ['observation', 'item'], stopped: [] });
  const left = contents();
  const lost = (before.item?.length ?? 0) - (left.item?.length ?? 0);
  expect(lost).toBeGreaterThan(0);
  expect(lost).toBeLessThan(40);
  expect(left.event).toEqual(before.event);
  // A later read never gets the number of one that is lost.
  const next = putObservation(record, 'anna', 'gc-inventory');
  expect(next).toBeGreaterThan(before.observation?.length ?? 0);
});

test('an account whose row is lost is known by its name', () => {
  // Items and events name these accounts. `settleLosses` adds the accounts again before it drops
  // dangling rows, or those rows would lose their account or go with it.
  spoil(...leavesOf('account'));
  rescue();
  expect(rowsOf(record, 'SELECT id, account_name FROM account ORDER BY id')).toEqual([
    { id: 'anna', account_name: 'anna' },
    { id: 'ben', account_name: 'ben' },
  ]);
});

test('where work is lost, nothing is sent again, and what was sent is followed', () => {
  const [sent] = putChain(record, 'sent', 'item-1', ['LIST']);
  sendAction(record, putAction(record, sent, 'CREATE_SELL_LISTING'));
  putChain(record, 'next', 'item-2', ['LIST']);
  spoil(...leavesOf('attempt'));
  // Only the step of `next` counts as unsent. The action of `sent` is already out, so its step
  // stays QUEUED to be followed, though both commands are stopped.
  expect(rescue().stopped).toEqual([{ kind: 'TEST', count: 1 }]);
  const statesOf = (table: string) => rowsOf(record, `SELECT state FROM ${table} ORDER BY rowid`);
  expect(statesOf('command')).toEqual([{ state: 'STOPPED' }, { state: 'STOPPED' }]);
  expect(statesOf('action')).toEqual([{ state: 'AWAITING_OBSERVATION' }]);
  expect(statesOf('work_step')).toEqual([{ state: 'QUEUED' }, { state: 'STOPPED' }]);
  expect(rowsOf(record, 'SELECT action_id FROM attempt')).toHaveLength(1);
});

test('a row that another took the place of counts as lost, as the disk wrote a page to two places', () => {
  // Enough attempts to fill at least two leaf pages, which the copy below needs.
  for (let item = 0; item < 100; item += 1) {
    const [hop] = putChain(record, `sent ${item}`, `item-${item}`, ['LIST']);
    sendAction(record, putAction(record, hop, 'CREATE_SELL_LISTING'));
  }
  putChain(record, 'next', 'item-100', ['LIST']);
  const [one = 0, other = 0] = leavesOf('attempt');
  record.close();
  const file = readFileSync(path);
  // Puts the page `one` over the page `other`. Both still read as sound pages, but the rows of
  // `other` are gone and those of `one` come twice, so no spoilt page gives the loss away.
  file.copy(file, (other - 1) * PAGE, (one - 1) * PAGE, one * PAGE);
  writeFileSync(path, file);
  expect(rescue().tables).toEqual(['attempt']);
  expect(rowsOf(record, "SELECT state FROM command WHERE id = 'next'")).toEqual([
    { state: 'STOPPED' },
  ]);
});

test('nothing is held for work of which no row is left', () => {
  const [sent] = putChain(record, 'sent', 'item-1', ['LIST']);
  const { id: action_id } = sendAction(record, putAction(record, sent, 'CREATE_SELL_LISTING'));
  record.raw.exec(`
    UPDATE item SET reserved_command = 'sent' WHERE local_id = 'item-1';
    INSERT INTO reservation VALUES ('anna', 'MAIN_SLOT', '${action_id}', 1, 'ACTIVE');
  `);
  // Shows that there is an order to let go of, without which the empty result after the rescue
  // would prove nothing.
  expect(rowsOf(record, 'SELECT state FROM venue_order')).toEqual([{ state: 'SUBMITTED' }]);
  spoil(...leavesOf('work_step'));
  rescue();
  // The order goes only when it names no action, and the reservation is released only when its
  // action is gone. Both depend on dangling rows being dropped before the holds are cleared.
  expect(rowsOf(record, 'SELECT 1 FROM venue_order')).toEqual([]);
  expect(rowsOf(record, 'SELECT 1 FROM item WHERE reserved_command IS NOT NULL')).toEqual([]);
  expect(rowsOf(record, 'SELECT state FROM reservation')).toEqual([{ state: 'RELEASED' }]);
});

test('what was written last, and is still in the log, is saved too', () => {
  record.raw.pragma('wal_autocheckpoint = 0');
  putItem(record, 'ben', 'late');
  const before = contents();
  const page = rootOf('item_group');
  kill();
  // Spoilt only after `kill`, whose close would otherwise copy logged pages over the spoilt bytes.
  spoilFile(page);
  rescue();
  expect(contents()).toEqual(before);
});

test('a log with a spoilt part gives all else, and what it may have told of is not sent again', () => {
  record.raw.pragma('wal_autocheckpoint = 0');
  putChain(record, 'first', 'item-1', ['LIST']);
  // These writes come after the chain, so that whole transactions follow the spoilt middle of the
  // log. Without a later commit, the log would read as merely cut off, and not as broken.
  for (let item = 0; item < 9; item += 1) putItem(record, 'ben', `late-${item}`);
  const log = `${path}-wal`;
  expect(isLogBroken(log)).toBe(false);
  // A frame takes 24 + 4096 = 4120 bytes, so 4096 zeros touch one or two frames. Later ones can be
  // checked again, as each goes on from the sums stored in the frame before it.
  kill((bytes) => bytes.fill(0, bytes.length / 2, bytes.length / 2 + PAGE));
  expect(isLogBroken(log)).toBe(true);
  expect(rescue()).toMatchObject({ stopped: [{ kind: 'TEST', count: 1 }] });
  expect(rowsOf(record, "SELECT 1 FROM item WHERE local_id = 'late-8'")).toHaveLength(1);
});

test('a change of files that was cut off is finished at the next start', () => {
  record.close();
  // The state between two renames: the damaged file has left its place, the rescued one still
  // waits under `.saved`, and the log beside them belongs to the damaged file.
  renameSync(path, `${path}.saved`);
  writeFileSync(`${path}-wal`, 'of the damaged file');
  takeSaved(path, noon);
  record = new RecordConnection(openRecord(path, now), now);
  expect(rowsOf(record, 'SELECT id FROM account')).toHaveLength(2);
});

test('a file in which nothing can be read stays where it is, and the reason says what helps', () => {
  record.close();
  writeFileSync(path, Buffer.alloc(40 * PAGE, 0xa5));
  expect(() => rescueRecord(path, now)).toThrow(/^Nothing in it can be read any more\. Close/);
  // The whole listing is compared, so a half-made `.saved` file or a renamed damaged one would
  // fail here.
  expect(readdirSync(folder)).toEqual(['trading.sqlite']);
});
