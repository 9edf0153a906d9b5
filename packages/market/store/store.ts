import Sqlite, { type Database } from 'better-sqlite3';
import type { CurveVenue } from '#shared/answers/market-data.ts';
import { isDamagedDatabase, isUnwritable } from '#shared/errors.ts';
import { fileStamp, moveAside, moveSync } from '#shared/files.ts';
import type { Log } from '../log.ts';
import {
  bookDaily,
  bookPace,
  bookTimes,
  markAbsent,
  markUnknown,
  nameStatuses,
  newestBooks,
  putBook,
  putBookPace,
} from './books.ts';
import {
  curveTimes,
  fairCurves,
  latestFx,
  putCurve,
  putFx,
  putHistory,
  storedCurves,
  storedHistory,
  touchCurve,
} from './documents.ts';
import { priceRows, priceSnapshotMeta, putPriceSnapshot, touchPriceSnapshot } from './prices.ts';
import { MarketSchemaNewerError, prepareSchema } from './schema.ts';
import {
  forgetValuations,
  lastValuationDay,
  putValuationSnapshot,
  valuationSnapshots,
} from './valuations.ts';
import { type Change, WriteThread } from './write-thread.ts';

/** Opens another store in the place of one whose file was found to be spoilt. */
type Renew = (damage: unknown) => MarketStore;

/** What was last read of the market. */
export class MarketStore {
  #database: Database;
  readonly #renew: Renew | undefined;
  #writer: string | undefined;
  #thread: WriteThread | undefined;

  private constructor(database: Database, renew?: Renew) {
    this.#database = database;
    this.#renew = renew;
  }

  static open(path: string, renew?: Renew): MarketStore {
    const database = new Sqlite(path);
    try {
      prepareSchema(database);
    } catch (error) {
      database.close();
      throw error;
    }
    return new MarketStore(database, renew);
  }

  static memory(): MarketStore {
    return MarketStore.open(':memory:');
  }

  /** None when the prices are kept in memory. */
  get file(): string | null {
    return this.#database.memory ? null : this.#database.name;
  }

  /** Has this program make the changes of `write` from now on, in a thread of its own. */
  writeBeside(program: string | undefined): void {
    this.#writer = program;
  }

  close(): void {
    // No thread is to open the file again for a write that comes too late.
    this.#writer = undefined;
    this.#thread?.close();
    this.#database.close();
  }

  /**
   * Changes the store without holding the desk, which SQLite would have wait for the disk now and then.
   * Ends once every reader finds the change.
   */
  async write<Name extends Change>(
    write: Name,
    ...given: Parameters<MarketStore[Name]>
  ): Promise<void> {
    const { file } = this;
    const writeHere = () => {
      Reflect.apply(this[write], this, given);
    };
    if (!this.#writer || !file) return writeHere();
    if (!this.#thread?.isAlive) this.#thread = new WriteThread(this.#writer, file);
    try {
      await this.#thread.write({ write, given });
    } catch (error) {
      if (isUnwritable(error) && !isDamagedDatabase(error)) throw error;
      // The thread has ended, or has found the file spoilt, which makes way for another here.
      writeHere();
    }
  }

  readonly putBook = this.#query(putBook);
  readonly books = this.#query(newestBooks);
  readonly book = (name: string) => this.books([name]).get(name) ?? null;
  readonly observedAt = this.#query(bookTimes);
  readonly bookDaily = this.#query(bookDaily);
  readonly putBookPace = this.#query(putBookPace);
  readonly bookPace = this.#query(bookPace);
  readonly markAbsent = this.#query(markAbsent);
  readonly markUnknown = this.#query(markUnknown);
  readonly statuses = this.#query(nameStatuses);
  readonly status = (name: string) => this.statuses([name]).get(name) ?? null;

  readonly putHistory = this.#query(putHistory);
  readonly history = this.#query(storedHistory);
  readonly putCurve = this.#query(putCurve);
  readonly touchCurve = this.#query(touchCurve);
  readonly curves = this.#query(storedCurves);
  readonly curve = (venue: CurveVenue, name: string) =>
    this.curves(venue, [name]).get(name) ?? null;
  readonly fairCurves = this.#query(fairCurves);
  readonly curveTimes = this.#query(curveTimes);
  readonly putFx = this.#query(putFx);
  readonly latestFx = this.#query(latestFx);

  readonly putPriceSnapshot = this.#query(putPriceSnapshot);
  readonly touchPriceSnapshot = this.#query(touchPriceSnapshot);
  readonly priceSnapshot = this.#query(priceSnapshotMeta);
  readonly prices = this.#query(priceRows);

  readonly putValuationSnapshot = this.#query(putValuationSnapshot);
  readonly valuationSnapshots = this.#query(valuationSnapshots);
  readonly forgetValuations = this.#query(forgetValuations);
  readonly lastValuationDay = this.#query(lastValuationDay);

  /** Has a new file take the place of a spoilt one. False when there is no other to be had. */
  beginAnew(damage: unknown): boolean {
    if (!this.#renew) return false;
    this.#thread?.close();
    this.#thread = undefined;
    this.#database.close();
    this.#database = this.#renew(damage).#database;
    return true;
  }

  #query<Given extends unknown[], Result>(query: (database: Database, ...given: Given) => Result) {
    return (...given: Given) => {
      try {
        return query(this.#database, ...given);
      } catch (error) {
        // A spoilt page shows only once it is read, and would then fail the valuations of every run.
        if (!isDamagedDatabase(error) || !this.beginAnew(error)) throw error;
        return query(this.#database, ...given);
      }
    };
  }
}

/**
 * Prices can be read again, so a file that cannot be used never keeps the desk from opening. A spoilt
 * one makes way for a new one, or no day's value would ever be kept again. `damage` is what a read of
 * one that did open has found.
 */
export function openStore(path: string, now: Date, log: Log, damage?: unknown): MarketStore {
  let failure = 'market.sqlite could not be opened';
  try {
    try {
      if (damage) throw damage;
      return MarketStore.open(path, (found) => openStore(path, new Date(), log, found));
    } catch (error) {
      const isNewer = error instanceof MarketSchemaNewerError;
      if (!isNewer && !isDamagedDatabase(error)) throw error;
      failure = 'market.sqlite could not be moved aside';
      if (isNewer) {
        const aside = `${path}.newer-${fileStamp(now)}`;
        moveSync(path, aside);
        log(
          `market.sqlite was written by a newer build (schema ${error.found}); moved to ${aside} and a fresh cache opened`,
        );
      } else {
        const aside = moveAside(path, now);
        log(`market.sqlite was not readable; moved to ${aside} and a fresh cache opened`);
      }
      return MarketStore.open(path);
    }
  } catch (error) {
    log(`${failure}; prices are kept in memory for this run`, error);
    return MarketStore.memory();
  }
}
