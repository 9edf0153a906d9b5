import { type ChildProcess, spawn } from 'node:child_process';
import { mkdtempSync, rmSync, writeSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { Worker } from 'node:worker_threads';
import { RecordConnection } from '#engine/db/connection.ts';
import { TradingDatabase } from '#engine/db/database.ts';
import { openRecordToRead } from '#engine/db/schema/install.ts';
import { RandomWork } from './random-work.ts';
import { faultsOf } from './record-faults.ts';

// Kills a program in the middle of writing to a trading record, again and again, and looks each
// time whether anything was lost, torn or invented. Arguments: how many kills, and the seed.

const STDOUT = 1;

/** The program that is killed. It tells the number of each piece of work once it is committed. */
function workUntilKilled(path: string, seed: number): void {
  const database = new TradingDatabase(path);
  database.leaveLogToOthers();
  new Worker(fileURLToPath(import.meta.url), { argv: ['empty', path] });
  const work = new RandomWork(database, randomFrom(seed));
  for (let serial = lastSerial(database) + 1; ; serial += 1) {
    work.step();
    database.addEvent('anna', 'soak-step', { serial }, database.now());
    writeSync(STDOUT, `${serial}\n`);
  }
}

/** As the desk's threads do it, but so often that many a kill meets it. */
function emptyLogs(path: string): void {
  const now = () => new Date().toISOString();
  const record = new RecordConnection(openRecordToRead(path), now);
  setInterval(() => record.emptyLog(), 5);
}

function lastSerial(database: TradingDatabase): number {
  return database.raw
    .prepare(
      `SELECT COALESCE(MAX(json_extract(payload_json, '$.serial')), 0) FROM event
       WHERE kind = 'soak-step'`,
    )
    .pluck()
    .get() as number;
}

async function crash(path: string, seed: number, random: () => number): Promise<number> {
  const program = fileURLToPath(import.meta.url);
  const child = spawn(process.execPath, [program, 'work', path, String(seed)], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  let told = '';
  child.stdout.on('data', (data) => {
    told += data;
  });
  // Now and then the kill comes while the record is still being opened.
  const began = new Promise((resolve) => child.stdout.once('data', resolve));
  if (random() < 0.9) await Promise.race([began, exitOf(child)]);
  await Promise.race([pause(random() * 300), exitOf(child)]);
  if (child.exitCode !== null)
    throw new Error('The work failed by itself; its error stands above.');
  child.kill('SIGKILL');
  await exitOf(child);
  return Number(told.trimEnd().split('\n').at(-1));
}

function exitOf(child: ChildProcess): Promise<void> {
  return new Promise((resolve) => {
    if (child.exitCode !== null || child.signalCode !== null) resolve();
    else child.once('close', () => resolve());
  });
}

/** The same numbers for the same seed. */
function randomFrom(seed: number): () => number {
  let state = seed;
  return () => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
}

async function soak(kills: number, seed: number): Promise<void> {
  const folder = mkdtempSync(join(tmpdir(), 'kestrova-soak-'));
  const path = join(folder, 'trading.sqlite');
  const random = randomFrom(seed);
  const faults: string[] = [];
  let committed = 0;
  for (let kill = 1; kill <= kills && faults.length === 0; kill += 1) {
    committed = Math.max(committed, await crash(path, seed + kill, random));
    const database = new TradingDatabase(path);
    faults.push(...faultsOf(database));
    const kept = lastSerial(database);
    if (kept < committed) faults.push(`of ${committed} committed pieces of work, ${kept} are left`);
    database.close();
    if (faults.length > 0) console.error(`After kill ${kill} with seed ${seed}:`, faults);
  }
  if (faults.length > 0) {
    console.error(`The record is kept in ${path}.`);
    process.exit(1);
  }
  rmSync(folder, { recursive: true });
  console.log(`${kills} kills during ${committed} pieces of work: nothing lost, nothing torn.`);
}

const [first = '200', second = String(Date.now() % 1_000_000), third = '0'] = process.argv.slice(2);
if (first === 'work') workUntilKilled(second, Number(third));
else if (first === 'empty') emptyLogs(second);
else await soak(Number(first), Number(second));
