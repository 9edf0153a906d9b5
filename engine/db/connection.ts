import type { Database, Statement } from 'better-sqlite3';
import { isDamagedDatabase, isUnwritable } from '#shared/errors.ts';
import { type Sql, sql } from './sql.ts';

const STATEMENT_CACHE_LIMIT = 2000;

/** 64 MB. */
const MOST_PAGES_IN_LOG = 16_384;
const MOST_ROUNDS = 5;

interface Checkpoint {
  log: number;
  checkpointed: number;
}

const REWRITE = sql`UPDATE schema_migration SET applied_at = applied_at`;

class TransactionTakenBack extends Error {
  /** The commonest of the errors after which SQLite does this. */
  readonly code = 'SQLITE_FULL';

  constructor() {
    super('The record has taken this transaction back, so it cannot go on.');
  }
}

/**
 * One open connection to the trading record, with the clock that dates its rows.
 * Every query of the record is a function that takes this as its first parameter.
 */
export class RecordConnection {
  readonly raw: Database;
  readonly now: () => string;
  /** Told when a write failed only because the disk is full, or another program is at the file. */
  onUnwritable = () => {};
  /** Told when a part of the record was found to be damaged. */
  onDamaged = () => {};
  private readonly statements = new Map<string, Statement>();
  private schemaVersion: Statement | undefined;
  private schemaSeen = -1;
  /** What others had written when the log was last copied whole. */
  private copiedVersion = -1;
  private writing = false;

  constructor(raw: Database, now: () => string) {
    this.raw = raw;
    this.now = now;
  }

  /** The prepared statement for exactly this text, prepared once for as long as the schema stands. */
  statement<Parameters extends unknown[], Row = unknown>(text: Sql): Statement<Parameters, Row> {
    this.refuseAfterRollback();
    this.schemaVersion ??= this.raw.prepare('PRAGMA schema_version').pluck();
    const schema = this.schemaVersion.get() as number;
    if (schema !== this.schemaSeen) {
      this.statements.clear();
      this.schemaSeen = schema;
    }
    let statement = this.statements.get(text);
    if (statement === undefined) {
      if (this.statements.size >= STATEMENT_CACHE_LIMIT) this.statements.clear();
      statement = this.raw.prepare(text);
      this.watch(statement);
      this.statements.set(text, statement);
    }
    return statement as Statement<Parameters, Row>;
  }

  /** A write may stand alone, outside of any transaction. */
  private watch(statement: Statement): void {
    for (const way of ['run', 'get', 'all'] as const) {
      const execute = statement[way] as (...params: unknown[]) => never;
      statement[way] = (...params: unknown[]) => {
        try {
          return execute.apply(statement, params);
        } catch (error) {
          if (isDamagedDatabase(error)) this.onDamaged();
          if (!statement.readonly && isUnwritable(error)) this.onUnwritable();
          throw error;
        }
      };
    }
  }

  /**
   * Runs `work` in one write transaction; inside an open one it simply takes part in that. What
   * must be whole ends here: `work` may not wait for anything.
   */
  transaction<Result>(work: () => Result): Result {
    this.refuseAfterRollback();
    if (this.raw.inTransaction) return work();
    try {
      this.raw.exec('BEGIN IMMEDIATE');
      this.writing = true;
      // Rows may name rows that the same transaction writes later. SQLite takes this over as it compiles
      // it. Run as well, it has every statement of the connection compiled anew at its next use.
      this.raw.prepare('PRAGMA defer_foreign_keys = ON');
      const result = work();
      if (result instanceof Promise) throw new Error('A transaction of the record cannot wait.');
      this.refuseAfterRollback();
      this.raw.exec('COMMIT');
      return result;
    } catch (error) {
      if (this.raw.inTransaction) this.raw.exec('ROLLBACK');
      if (isUnwritable(error)) this.onUnwritable();
      throw error;
    } finally {
      this.writing = false;
    }
  }

  /** Takes back what `work` wrote before it threw, also where the open transaction goes on. */
  asOne<Result>(work: () => Result): Result {
    return this.transaction(() => {
      this.raw.exec('SAVEPOINT as_one');
      try {
        return work();
      } catch (error) {
        if (this.raw.inTransaction) this.raw.exec('ROLLBACK TO as_one');
        throw error;
      } finally {
        if (this.raw.inTransaction) this.raw.exec('RELEASE as_one');
      }
    });
  }

  /**
   * Lets `work`, which only reads, see one state of the record. A read of many statements takes half
   * as long this way, since each statement alone would ask for the file anew.
   */
  reading<Result>(work: () => Result): Result {
    if (this.raw.inTransaction) return work();
    this.raw.exec('BEGIN');
    try {
      return work();
    } finally {
      if (this.raw.inTransaction) this.raw.exec('COMMIT');
    }
  }

  /**
   * After some errors, a full disk among them, SQLite takes the whole transaction back by itself.
   * Whoever caught such an error and went on would write half of what belongs together.
   */
  private refuseAfterRollback(): void {
    if (this.writing && !this.raw.inTransaction) {
      throw new TransactionTakenBack();
    }
  }

  /** A write that waits for another program has the whole engine wait. */
  setPatience(ms: number): void {
    this.raw.pragma(`busy_timeout = ${ms}`);
  }

  /**
   * Leaves it to others to copy what was written out of the log, which takes longer than most writes.
   * Should they fail to for long, a write here does it after all, so that the log stays bounded.
   */
  leaveLogToOthers(): void {
    this.raw.pragma(`wal_autocheckpoint = ${MOST_PAGES_IN_LOG}`);
  }

  /** Copies out of the log what no open read needs there, while others write on. */
  emptyLog(): void {
    const version = this.raw.pragma('data_version', { simple: true }) as number;
    if (version === this.copiedVersion) return;
    // Only where nothing came meanwhile does the next write begin the log anew.
    for (let copied = -1, round = 0; round < MOST_ROUNDS; round += 1) {
      const [{ log, checkpointed }] = this.raw.pragma('wal_checkpoint(PASSIVE)') as [Checkpoint];
      if (checkpointed === copied) {
        if (log === checkpointed) this.copiedVersion = version;
        return;
      }
      copied = checkpointed;
    }
  }

  /** Fails unless something can be written now. */
  requireWritable(): void {
    this.transaction(() => this.statement(REWRITE).run());
  }

  close(): void {
    this.statements.clear();
    this.schemaVersion = undefined;
    this.raw.close();
  }
}
