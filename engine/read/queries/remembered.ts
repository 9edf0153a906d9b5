import type { RecordConnection } from '#engine/db/connection.ts';
import { latestObservation } from '#engine/db/reads/observations.ts';
import { sql } from '#engine/db/sql.ts';
import { giveWay } from '../turns.ts';

// Summing an account's units takes longer than all else a page needs, and they change seldom. So
// the sums of each account are kept until its units, its orders or Steam's word on its assets move.

const MARKS = sql`
  SELECT GROUP_CONCAT(surface || revision) FROM surface_state
  WHERE account_id = ? AND surface IN ('item', 'venue_order')
`;

function markOf(record: RecordConnection, accountId: string): string {
  const marks = record.statement<[string], string | null>(MARKS).pluck().get(accountId);
  const evidence = latestObservation(record, accountId, 'steam-trade-inventory');
  return `${marks}|${evidence?.id}|${evidence?.complete}`;
}

/**
 * What `derive` makes of the account's units, derived again only after they moved. The question has
 * to name everything else that the answer depends on. An answer that time alone changes is taken as
 * of `asOf`, or without it as of whenever it was derived: pages behind the first go on with that.
 */
export function remembered<Value>(
  record: RecordConnection,
  accountId: string,
  question: string,
  derive: () => Value,
  asOf?: string,
): Value {
  return kept(record, `${accountId}|${question}`, markOf(record, accountId), derive, asOf);
}

interface Answer {
  mark: string;
  asOf: string | undefined;
  value: unknown;
  rows: number;
}

const MOST_ANSWERS = 500;
const MOST_ROWS = 100_000;

class Answers {
  private readonly byQuestion = new Map<string, Answer>();
  private rows = 0;

  find(question: string): Answer | undefined {
    return this.byQuestion.get(question);
  }

  /** Puts the answer last, and lets go of the first ones while there are too many. */
  keep(question: string, answer: Answer): void {
    this.drop(question);
    this.byQuestion.set(question, answer);
    this.rows += answer.rows;
    for (const oldest of this.byQuestion.keys()) {
      const fits = this.byQuestion.size <= MOST_ANSWERS && this.rows <= MOST_ROWS;
      if (fits || oldest === question) return;
      this.drop(oldest);
    }
  }

  private drop(question: string): void {
    this.rows -= this.byQuestion.get(question)?.rows ?? 0;
    this.byQuestion.delete(question);
  }
}

const answersByRecord = new WeakMap<RecordConnection, Answers>();

/** What `derive` made while the mark was the same. */
export function kept<Value>(
  record: RecordConnection,
  question: string,
  mark: string,
  derive: () => Value,
  asOf?: string,
): Value {
  const answers = answersByRecord.get(record) ?? new Answers();
  answersByRecord.set(record, answers);
  const known = answers.find(question);
  if (known?.mark === mark && (asOf === undefined || asOf === known.asOf)) {
    answers.keep(question, known);
    return known.value as Value;
  }
  const value = derive();
  answers.keep(question, { mark, asOf, value, rows: Array.isArray(value) ? value.length : 1 });
  giveWay();
  return value;
}
