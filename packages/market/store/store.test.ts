/*
 * Checks the rules by which the market store keeps books, statuses, prices, valuations and rates,
 * and how it copes with a file it cannot use. The first tests each start from an empty store in
 * memory. Those of the file go through `openAfter`, which prepares a file before `openStore` meets
 * it. A newer or spoilt file must end up renamed beside a fresh one, whether that shows at
 * opening, at a read or at a write.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import Sqlite from 'better-sqlite3';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { bookOf, priceRowOf, snapshotOf } from '../testing.ts';
import { MarketStore, openStore } from './store.ts';

const at = (time: string) => `2026-03-02T${time}:00.000Z`;

test('the newest book counts in whatever currency, and each day keeps its first', () => {
  const store = MarketStore.memory();
  const newest = bookOf(
    95,
    [
      [90, 2],
      [80, 1],
    ],
    3,
  );
  store.putBook('A', bookOf(100, [], 3), at('09:00'));
  store.putBook('A', newest, at('11:00'));
  // Stored last but observed between the other two, so it may displace neither the newest book of
  // 11:00 nor the day's first of 09:00. Its currency is 1 where theirs is 3.
  store.putBook('A', bookOf(110), at('10:00'));
  expect(store.book('A')).toEqual({ ...newest, name: 'A', observedAt: at('11:00') });
  expect([...store.observedAt(['A', 'B'])]).toEqual([['A', at('11:00')]]);
  expect(store.bookDaily('A', 3)).toMatchObject([{ day: '2026-03-02', lowestAskCents: 100 }]);
});

test('reads without a book are counted until one brings a book', () => {
  const store = MarketStore.memory();
  store.markUnknown('A', at('09:00'), 'HTTP 500', at('10:00'));
  store.markAbsent('A', at('10:00'), at('12:00'));
  // Both kinds of failed read count towards the same attempts, 1 + 1 = 2, while the later one's
  // kind and time stand and the earlier 'HTTP 500' is cleared.
  expect(store.status('A')).toMatchObject({
    kind: 'absent',
    attempts: 2,
    notBefore: at('12:00'),
    detail: null,
  });
  store.putBook('A', bookOf(5), at('11:00'));
  expect(store.status('A')).toMatchObject({ kind: 'ok', attempts: 0, notBefore: null });
});

test('a snapshot replaces the last one whole, or not at all', () => {
  const store = MarketStore.memory();
  const [a, b] = [priceRowOf('A', 12, [[10, 2]]), { ...priceRowOf('B', null), absent: true }];
  store.putPriceSnapshot(snapshotOf([a]), at('12:00'), '"1"');
  // The doubled name makes the write fail. That A can still be read shows that the old rows are
  // not lost when the new ones cannot be stored.
  expect(() => store.putPriceSnapshot(snapshotOf([b, b]), at('13:00'), '"2"')).toThrow();
  expect([...store.prices('steam', ['A', 'B']).values()]).toEqual([a]);
  store.putPriceSnapshot(snapshotOf([b]), at('14:00'), '"3"');
  expect([...store.prices('steam', ['A', 'B']).values()]).toEqual([b]);
  expect(store.priceSnapshot('steam')).toMatchObject({
    count: 1,
    etag: '"3"',
    fetchedAt: at('14:00'),
  });
});

test("a day's subtotals are replaced together, unless more prices were lacking", () => {
  const store = MarketStore.memory();
  const put = (namesUnread: number, currency: string, cents: number) => {
    const figure = { accountId: 'ada', day: '2026-03-02', basis: 'mid', fxAsOf: null } as const;
    store.putValuationSnapshot(
      // Medals, which have no price at all, are earned with time.
      { ...figure, namesPriced: cents, namesUnpriced: cents, unitsUnpriced: 0, namesUnread },
      cents > 0 ? [{ currency, cents }] : [],
    );
    return store.valuationSnapshots(['ada', 'bo']).map((row) => `${row.cents} ${row.currency}`);
  };
  expect(put(1, 'EUR', 900)).toEqual(['900 EUR']);
  // One name unread is on record and 1 < 2, so this figure is dropped. The next has 1 again, and 1
  // < 1 is false, so it replaces the day and the euro row goes with it.
  expect(put(2, 'USD', 950)).toEqual(['900 EUR']);
  expect(put(1, 'USD', 1000)).toEqual(['1000 USD']);
  expect([store.lastValuationDay(['ada']), store.lastValuationDay(['bo'])]).toEqual([
    '2026-03-02',
    null,
  ]);
  // Half of the items, and then all, have moved to another account, where they count too.
  expect(put(0, 'USD', 500)).toEqual(['500 USD']);
  // No subtotals are handed over here, yet the day's old rows are still deleted.
  expect(put(0, 'USD', 0)).toEqual([]);
});

test('rates that are dated ahead of the day on which they came hide no others', () => {
  const store = MarketStore.memory();
  const put = (asOf: string, fetchedAt: string) => {
    store.putFx({ base: 'USD', asOf, stale: false, rates: { USD: 1 } }, fetchedAt);
    return store.latestFx()?.asOf;
  };
  // Alone in the store, even rates dated a year ahead are given out; they give way to the next
  // ones, dated on the day they came.
  expect(put('2027-03-02', at('12:00'))).toBe('2027-03-02');
  expect(put('2026-03-02', at('13:00'))).toBe('2026-03-02');
  // Where the maker's day has begun already.
  expect(put('2026-03-03', at('23:00'))).toBe('2026-03-03');
});

describe('the file', () => {
  // The fixed noon makes the names of files moved aside at opening predictable. Damage found later
  // is stamped with the real time, so those tests look only for 'corrupt'.
  function openAfter(prepare: (file: string) => void) {
    const folder = mkdtempSync(join(tmpdir(), 'kestrova-market-'));
    const file = join(folder, 'market.sqlite');
    prepare(file);
    const log = vi.fn();
    const store = openStore(file, new Date(at('12:00')), log);
    onTestFinished(() => {
      store.close();
      rmSync(folder, { recursive: true });
    });
    return { store, log, folder, file };
  }
  // The tables stay those of the current schema and only the number changes: 2 is current, so 1
  // passes for older and 3 for newer.
  const ofVersion = (version: number) => (file: string) => {
    const store = MarketStore.open(file);
    store.putBook('A', bookOf(5), at('09:00'));
    store.close();
    new Sqlite(file).exec(`UPDATE schema_version SET version = ${version}`).close();
  };

  test('of an older build is taken over', () => {
    const { store, log, file } = openAfter(ofVersion(1));
    expect(store.book('A')).not.toBeNull();
    const raw = new Sqlite(file);
    expect(raw.prepare('SELECT version FROM schema_version').pluck().all()).toEqual([2]);
    raw.close();
    expect(log).not.toHaveBeenCalled();
  });

  test('of a newer build is moved aside', () => {
    const { store, log, folder } = openAfter(ofVersion(3));
    expect(store.book('A')).toBeNull();
    expect(readdirSync(folder)).toContain('market.sqlite.newer-2026-03-02T12-00-00-000Z');
    expect(log).toHaveBeenCalledWith(expect.stringContaining('a newer build (schema 3); moved to'));
  });

  test('that is no database is moved aside too, and the next run finds what this one kept', () => {
    const { store, folder, file } = openAfter((file) =>
      writeFileSync(file, 'no database, but long enough to be read'),
    );
    store.putBook('A', bookOf(5), at('09:00'));
    // A second connection to the same path finds A only if the book went to the fresh file and not
    // just to memory.
    const next = MarketStore.open(file);
    expect(next.book('A')).not.toBeNull();
    next.close();
    expect(readdirSync(folder)).toContain('market.sqlite.corrupt-2026-03-02T12-00-00-000Z');
  });

  test('with a spoilt page is moved aside once that is read', () => {
    const { store, log, folder } = openAfter((file) => {
      const whole = MarketStore.open(file);
      for (let name = 0; name < 500; name += 1) whole.putBook(`${name}`, bookOf(5), at('09:00'));
      whole.close();
      // Behind the first pages, which hold the tables' names.
      writeFileSync(file, readFileSync(file).fill(7, 100_000));
    });
    expect(log).not.toHaveBeenCalled();
    // This read meets the spoilt pages; the store then swaps in an empty file and repeats the
    // query there, hence null and no error.
    expect(store.book('499')).toBeNull();
    store.putBook('A', bookOf(5), at('09:00'));
    expect(store.book('A')).not.toBeNull();
    expect(log).toHaveBeenCalledWith(expect.stringContaining('was not readable; moved to'));
    expect(readdirSync(folder).some((name) => name.includes('corrupt'))).toBe(true);
  });

  test('with a spoilt index is moved aside at the first write that needs it', () => {
    const { store, folder } = openAfter((file) => {
      MarketStore.open(file).close();
      const raw = new Sqlite(file).unsafeMode();
      const index = `FROM sqlite_schema WHERE name = 'book_observed'`;
      const [entry] = raw.prepare(`SELECT * ${index}`).raw().all() as unknown[][];
      // The index's schema entry is taken out and later put back, so that the row stored in
      // between is missing from the index. Each connection is closed first, since the next one
      // reads the schema afresh.
      raw.pragma('writable_schema = 1');
      raw.exec(`DELETE ${index}`);
      raw.close();
      // A book that the index does not know of.
      const unindexed = new Sqlite(file).unsafeMode();
      unindexed
        .prepare(`INSERT INTO book VALUES ('A', 1, ?, NULL, NULL, NULL, 0, 0, '[]', '[]')`)
        .run(at('08:00'));
      unindexed.pragma('writable_schema = 1');
      unindexed.prepare('INSERT INTO sqlite_schema VALUES (?, ?, ?, ?, ?)').run(entry);
      unindexed.close();
    });
    store.putBook('A', bookOf(5), at('09:00'));
    // 09:00 and not 08:00, because the failed put was repeated on the fresh file.
    expect(store.book('A')?.observedAt).toBe(at('09:00'));
    expect(readdirSync(folder).some((name) => name.includes('corrupt'))).toBe(true);
  });

  test('that cannot be opened leaves the prices in memory', () => {
    // A folder in the file's place is a failure to open and no damage, so nothing is moved aside.
    const { store, log } = openAfter((file) => mkdirSync(file));
    store.putBook('A', bookOf(5), at('09:00'));
    expect(store.book('A')).not.toBeNull();
    expect(log.mock.calls[0]?.[0]).toBe(
      'market.sqlite could not be opened; prices are kept in memory for this run',
    );
  });
});
