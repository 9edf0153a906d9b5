import type { RecordConnection } from '#engine/db/connection.ts';
import { latestObservation } from '#engine/db/reads/observations.ts';
import { sql } from '#engine/db/sql.ts';

// Summing an account's units takes longer than all else a page needs, and they change seldom. So
// the sums of each account are kept until its units, its orders or Steam's word on its assets move.

const REMEMBERED = 256;

const MARKS = sql`
  SELECT GROUP_CONCAT(surface || revision) FROM surface_state
  WHERE account_id = ? AND surface IN ('item', 'venue_order')
`;

function markOf(record: RecordConnection, accountId: string): string {
  const marks = record.statement<[string], string | null>(MARKS).pluck().get(accountId);
  const evidence = latestObservation(record, accountId, 'steam-trade-inventory');
  return `${marks}|${evidence?.id}|${evidence?.complete}`;
}

interface Answer {
  mark: string;
  value: unknown;
}

const answersByRecord = new WeakMap<RecordConnection, Map<string, Answer>>();

/**
 * What `derive` makes of the account's units, derived again only after they moved or when `anew` asks
 * for it. The question has to name everything else that the answer depends on.
 */
export function remembered<Value>(
  record: RecordConnection,
  accountId: string,
  question: string,
  derive: () => Value,
  anew = false,
): Value {
  let answers = answersByRecord.get(record);
  if (answers === undefined) {
    answers = new Map();
    answersByRecord.set(record, answers);
  }
  const key = `${accountId}|${question}`;
  const mark = markOf(record, accountId);
  const known = answers.get(key);
  const value = !anew && known?.mark === mark ? (known.value as Value) : derive();
  answers.delete(key);
  answers.set(key, { mark, value });
  const oldest = answers.keys().next().value;
  if (answers.size > REMEMBERED && oldest !== undefined) answers.delete(oldest);
  return value;
}
