import type { RecordConnection } from '#engine/db/connection.ts';
import { sql } from '#engine/db/sql.ts';

// Summing an account's units takes longer than all else a page needs, and they change seldom. So
// the sums of each account are kept until its units, its orders or Steam's word on its assets move.

const MARKS = sql`
  SELECT GROUP_CONCAT(surface || revision) FROM surface_state
  WHERE account_id = ? AND surface IN ('item', 'venue_order')
`;

/** Another one once the account's units, its orders or Steam's word on its assets have moved. */
export function markOf(record: RecordConnection, accountId: string): string {
  return record.statement<[string], string | null>(MARKS).pluck().get(accountId) ?? '';
}

interface Answer {
  accountId: string;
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

  /** The answer for that state of its account, which then is the last to go. */
  find(question: string, mark: string): Answer | undefined {
    const answer = this.byQuestion.get(question);
    if (answer?.mark !== mark) return undefined;
    this.byQuestion.delete(question);
    this.byQuestion.set(question, answer);
    return answer;
  }

  /** Puts the answer last. What its account has left behind goes, and the first ones of too many. */
  keep(question: string, answer: Answer): void {
    for (const [other, { accountId, mark }] of this.byQuestion) {
      const hasPassed = accountId === answer.accountId && mark !== answer.mark;
      if (other === question || hasPassed) this.drop(other);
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

function answersOf(record: RecordConnection): Answers {
  const answers = answersByRecord.get(record) ?? new Answers();
  answersByRecord.set(record, answers);
  return answers;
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
  const answers = answersOf(record);
  const name = `${accountId}|${question}`;
  const mark = markOf(record, accountId);
  const known = answers.find(name, mark);
  if (known && (asOf === undefined || asOf === known.asOf)) return known.value as Value;
  const value = derive();
  const rows = Array.isArray(value) ? value.length : 1;
  answers.keep(name, { accountId, mark, asOf, value, rows });
  return value;
}
