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
  const state = { of: accountId, mark: markOf(record, accountId) };
  return kept(record, state, question, derive, asOf);
}

/** What answers were made from, and a mark that changes with it. */
interface State {
  of: string;
  mark: string;
}

interface Answer {
  state: State;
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

  /** Puts the answer last. What its state has left behind goes, and the first ones of too many. */
  keep(question: string, answer: Answer): void {
    const { of, mark } = answer.state;
    for (const [other, { state }] of this.byQuestion) {
      if (other === question || (state.of === of && state.mark !== mark)) this.drop(other);
    }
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

/** What `derive` made of that state. */
export function kept<Value>(
  record: RecordConnection,
  state: State,
  question: string,
  derive: () => Value,
  asOf?: string,
): Value {
  const answers = answersByRecord.get(record) ?? new Answers();
  answersByRecord.set(record, answers);
  const name = `${state.of}|${question}`;
  const known = answers.find(name);
  if (known?.state.mark === state.mark && (asOf === undefined || asOf === known.asOf)) {
    answers.keep(name, known);
    return known.value as Value;
  }
  const value = derive();
  answers.keep(name, { state, asOf, value, rows: Array.isArray(value) ? value.length : 1 });
  giveWay();
  return value;
}
