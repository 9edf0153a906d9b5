/*
 * Appends events to an account's log and reads them back in order of time. Both ways of adding go
 * through write, which also touches the account's event revision; addEventOnce first looks for an
 * equal payload.
 */
import { randomUUID } from 'node:crypto';
import type { RecordConnection } from '../connection.ts';
import { sql } from '../sql.ts';
import { touch } from './revisions.ts';

interface EventRow {
  id: string;
  kind: string;
  payload_json: string;
  at: string;
}

const INSERT_EVENT = sql`
  INSERT INTO event (id, account_id, kind, payload_json, at) VALUES (?, ?, ?, ?, ?)
`;

function write(
  record: RecordConnection,
  accountId: string,
  kind: string,
  payload: string,
  at: string,
): void {
  // Event and revision are stored together, so neither is kept without the other.
  record.transaction(() => {
    record.statement(INSERT_EVENT).run(randomUUID(), accountId, kind, payload, at);
    touch(record, accountId, 'event');
  });
}

export function addEvent(
  record: RecordConnection,
  accountId: string,
  kind: string,
  payload: object,
  at: string,
): void {
  write(record, accountId, kind, JSON.stringify(payload), at);
}

const SAME_EVENT = sql`
  SELECT 1 FROM event INDEXED BY event_kind
  WHERE account_id = ? AND kind = ? AND payload_json = ? LIMIT 1
`;

/**
 * Writes a fact that is worth saying only once. The text of the payload is what tells one fact
 * from another, so give the same fields in the same order.
 */
export function addEventOnce(
  record: RecordConnection,
  accountId: string,
  kind: string,
  payload: object,
  at: string,
): void {
  const text = JSON.stringify(payload);
  // The instant is not compared: the same fact at a later time is still a repeat, and the first
  // one stands.
  if (record.statement(SAME_EVENT).get(accountId, kind, text) !== undefined) return;
  write(record, accountId, kind, text, at);
}

/**
 * Events of the same instant are ordered by their random id, which is arbitrary but stable.
 */
const EVENTS = sql`
  SELECT id, kind, payload_json, at FROM event WHERE account_id = ? ORDER BY at, id
`;

export function events(record: RecordConnection, accountId: string): EventRow[] {
  return record.statement<[string], EventRow>(EVENTS).all(accountId);
}
