/*
 * Each round opens two fresh SQLite files. In the first, the same units are stored twice through
 * `replaceUnits`, timed apart; the rows this leaves in `item` and `item_accessory` are then read
 * back and inserted into the second file as the bare measure. The medians over the rounds are
 * printed at the end, each divided by the bare one.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { addAccount } from '#engine/db/accounts.ts';
import { RecordConnection } from '#engine/db/connection.ts';
import { replaceUnits } from '#engine/db/holdings/units.ts';
import { insertObservation } from '#engine/db/reads/observations.ts';
import { openRecord } from '#engine/db/schema/install.ts';
import type { GcItem } from '#shared/venues/gc-items.ts';
import { print } from './figures.ts';

// How long the record takes to store one read of 10,000 units, beside the barest program that
// writes the same rows: prepared inserts in one transaction, with nothing looked up or derived.

const UNITS = 10_000;
/**
 * An odd count, so that the median is one measured time: index 5 >> 1 = 2 of the sorted five.
 */
const ROUNDS = 5;
const MOST_TIMES_BARE = 3;

const folder = mkdtempSync(join(tmpdir(), 'kestrova-bench-'));
const now = () => '2026-03-02T12:00:00.000Z';
/**
 * Numbers the database files, so that no two records in the folder share one.
 */
let files = 0;

function newRecord(): RecordConnection {
  files += 1;
  const record = new RecordConnection(openRecord(join(folder, `${files}.sqlite`), now), now);
  addAccount(record, 'anna', '1', 'anna', now());
  return record;
}

function read(record: RecordConnection): number {
  return insertObservation(record, {
    accountId: 'anna',
    surface: 'gc-inventory',
    startedAt: now(),
    finishedAt: now(),
    complete: true,
  });
}

/** Two skins in three units, every other one with stickers; the rest are cases. */
const units: GcItem[] = Array.from({ length: UNITS }, (_, index) =>
  index % 3 === 2
    ? { id: String(40_000_000_000 + index), defIndex: 4000 + (index % 50), quality: 4 }
    : {
        id: String(40_000_000_000 + index),
        defIndex: 1 + (index % 60),
        quality: 4,
        paintIndex: index % 900,
        paintWear: Math.fround(((index * 7919) % 10_007) / 10_007),
        paintSeed: index % 1000,
        attributes: [
          { defIndex: 6, value: index % 900 },
          { defIndex: 7, value: index % 1000 },
          { defIndex: 8, value: 0.25 },
          ...(index % 3 === 0
            ? [113, 117, 121].flatMap((slot) => [
                { defIndex: slot, value: 1000 + (index % 500) },
                { defIndex: slot + 1, value: 0.1 },
              ])
            : []),
        ],
      },
);

/**
 * The work must be synchronous: a promise would not be awaited, and its time would be missed.
 */
function seconds(work: () => void): number {
  const start = performance.now();
  work();
  return (performance.now() - start) / 1000;
}

const median = (times: number[]) => times.sort((a, b) => a - b)[times.length >> 1] ?? 0;

const first: number[] = [];
const again: number[] = [];
const bare: number[] = [];
for (let round = 0; round < ROUNDS; round += 1) {
  const record = newRecord();
  // `read(record)` runs inside the walk, so storing the observation is timed too, and the second
  // walk brings the same units under a new one.
  const walk = () => replaceUnits(record, 'anna', 'MAIN', null, units, read(record), true);
  first.push(seconds(walk));
  again.push(seconds(walk));

  // Whole rows in column order, as the inserts below name no columns. Reading them is not timed.
  const tables = ['item', 'item_accessory'].map((table) => ({
    table,
    rows: record.raw.prepare(`SELECT * FROM ${table} ORDER BY rowid`).raw().all() as unknown[][],
  }));
  const plain = newRecord();
  // Two reads, as the two walks made in the first record, so that both hold equally many
  // observations before the rows are copied.
  read(plain);
  read(plain);
  bare.push(
    seconds(() => {
      plain.raw.exec('BEGIN IMMEDIATE');
      for (const { table, rows } of tables) {
        // One mark for each column, counted on the first row; three columns give `?, ?, ?`. A
        // table without rows would give no marks, and the statement would not parse.
        const marks = (rows[0] ?? []).map(() => '?').join(', ');
        const insert = plain.raw.prepare(`INSERT INTO ${table} VALUES (${marks})`);
        for (const row of rows) insert.run(...row);
      }
      plain.raw.exec('COMMIT');
    }),
  );
  record.close();
  plain.close();
}
rmSync(folder, { recursive: true });

const bareTime = median(bare);

/**
 * With 0.05 s against a bare 0.02 s it prints 200,000 units/s and 2.50 times; exactly 3 times is
 * still within the limit.
 */
function line(name: string, time: number): void {
  const rate = Math.round(UNITS / time).toLocaleString('en');
  const times = time / bareTime;
  print(
    `${name.padEnd(38)} ${rate} units/s, ${times.toFixed(2)} times the bare inserts`,
    times > MOST_TIMES_BARE && `take at most ${MOST_TIMES_BARE} times as long`,
  );
}

line('bare prepared inserts', bareTime);
line('a first read of 10,000 units', median(first));
line('a second read of the same units', median(again));
