import { randomUUID } from 'node:crypto';
import { keepWayOfAnswer } from '#engine/db/confirmations/way.ts';
import type { RecordConnection } from '#engine/db/connection.ts';
import { later } from '#engine/db/instants.ts';
import { openOrder } from '#engine/db/orders/requests.ts';
import { sql } from '#engine/db/sql.ts';
import { isTimeYet } from '#shared/instants.ts';
import type { MutationAnswer } from '#shared/venues/mutation.ts';
import { type ActionRow, requireAction, setActionState } from './actions.ts';
import { currentDesired } from './goals.ts';

/** One send of an action to its venue. */
export interface AttemptRow {
  id: string;
  action_id: string;
  started_at: string;
  /** Null while the answer is outstanding, and for good when the engine stopped before it came. */
  finished_at: string | null;
  outcome: MutationAnswer['kind'] | null;
  request_ref: string | null;
  response_ref: string | null;
  /** Set where the venue said "not now": it did nothing, and takes the same again from then on. */
  retry_after: string | null;
  /** The venue's own words of refusal. */
  said: string | null;
  /** Why nothing can have come of it, in a sentence. */
  came_to_nothing: string | null;
}

/** What else an answer tells. */
interface ToldByAnswer {
  error?: string | null;
  retryAfter?: string | null;
  said?: string | null;
  cameToNothing?: string | null;
}

const BEGIN = sql`
  UPDATE action SET
    state = 'RUNNING', updated_at = ?, error = NULL, resolved_by_obs = NULL, resolution = NULL
  WHERE id = ? AND state = 'READY'
  RETURNING *
`;

// From the newest read backwards: an account that sends something was read a moment ago.
const LAST_OBSERVATION = sql`
  SELECT id FROM observation NOT INDEXED WHERE account_id = ? ORDER BY id DESC LIMIT 1
`;

const INSERT_ATTEMPT = sql`
  INSERT INTO attempt (id, action_id, started_at, request_ref) VALUES (?, ?, ?, ?)
`;

/** Opens an attempt, just before the request goes out. Answers its id. */
export function startAttempt(record: RecordConnection, actionId: string, now: string): string {
  const id = randomUUID();
  record.transaction(() => {
    const sent = record.statement<[string, string], ActionRow>(BEGIN).get(now, actionId);
    if (sent === undefined) throw new Error('Action is no longer READY');
    const observationWatermark =
      record.statement<[string], number>(LAST_OBSERVATION).pluck().get(sent.account_id) ?? 0;
    record
      .statement(INSERT_ATTEMPT)
      .run(id, actionId, now, JSON.stringify({ observationWatermark }));
    if (sent.kind === 'CREATE_SELL_LISTING') openOrder(record, sent, 'steam', now);
  });
  return id;
}

const FINISH_ATTEMPT = sql`
  UPDATE attempt SET
    finished_at = ?, outcome = ?, response_ref = ?, retry_after = ?, said = ?, came_to_nothing = ?
  WHERE id = ?
`;

/**
 * Records the venue's answer. Only a refusal ends the action: whatever else was said, a later
 * look at the venue must show what happened.
 */
export function finishAttempt(
  record: RecordConnection,
  actionId: string,
  attemptId: string,
  outcome: MutationAnswer['kind'],
  response: unknown,
  finishedAt: string,
  { error = null, retryAfter = null, said = null, cameToNothing = null }: ToldByAnswer = {},
): void {
  record.transaction(() => {
    const answered = requireAction(record, actionId);
    const answer = JSON.stringify(response ?? null);
    record
      .statement(FINISH_ATTEMPT)
      .run(finishedAt, outcome, answer, retryAfter, said, cameToNothing, attemptId);
    keepWayOfAnswer(record, answered.account_id, answer, finishedAt);
    // A walk may have shown the change before its answer came.
    if (answered.state === 'DONE' && answered.resolution === 'OBSERVED_APPLIED') return;
    const state = outcome === 'DEFINITIVELY_REJECTED' ? 'FAILED' : 'AWAITING_OBSERVATION';
    const reason = currentDesired(record, answered) ? error : 'superseded';
    setActionState(record, actionId, state, finishedAt, reason);
  });
}

const LATEST_ATTEMPT = sql`
  SELECT * FROM attempt WHERE action_id = ? ORDER BY rowid DESC LIMIT 1
`;

export function latestAttempt(record: RecordConnection, actionId: string): AttemptRow | undefined {
  return record.statement<[string], AttemptRow>(LATEST_ATTEMPT).get(actionId);
}

/** Until when the venue did not want to hear an action again, where it put off the last attempt. */
export function putOffUntil(record: RecordConnection, actionId: string): string | null {
  const attempt = latestAttempt(record, actionId);
  if (!attempt?.retry_after) return null;
  const { started_at: since, retry_after: until } = attempt;
  const now = record.now();
  // What is over stays in the past: whoever asked for the time before would take now for the future.
  const isOver = isTimeYet(since, Date.parse(until) - Date.parse(since), now);
  return isOver && until > now ? now : until;
}

const ATTEMPTS = sql`SELECT * FROM attempt WHERE action_id = ? ORDER BY rowid`;

export function attemptsOf(record: RecordConnection, actionId: string): AttemptRow[] {
  return record.statement<[string], AttemptRow>(ATTEMPTS).all(actionId);
}

const ATTEMPT_COUNTS = sql`
  SELECT COUNT(*) FILTER (WHERE retry_after IS NULL) AS spent,
    COUNT(*) FILTER (WHERE outcome = 'DEFINITIVELY_REJECTED') AS refused
  FROM attempt WHERE action_id = ?
`;

interface AttemptCounts {
  spent: number;
  refused: number;
}

function attemptCounts(record: RecordConnection, actionId: string): AttemptCounts {
  return record.statement<[string], AttemptCounts>(ATTEMPT_COUNTS).get(actionId) as AttemptCounts;
}

/** How often an action was sent and heard. A "not now" counts toward no limit. */
export function attemptCount(record: RecordConnection, actionId: string): number {
  return attemptCounts(record, actionId).spent;
}

export function definiteRefusals(record: RecordConnection, actionId: string): number {
  return attemptCounts(record, actionId).refused;
}

const NOT_NOW_IN_A_ROW = sql`
  SELECT COUNT(*) AS times, MIN(started_at) AS since FROM attempt
  WHERE action_id = @actionId AND retry_after IS NOT NULL AND rowid > (
    SELECT COALESCE(MAX(rowid), 0) FROM attempt
    WHERE action_id = @actionId AND retry_after IS NULL AND finished_at IS NOT NULL
  )
`;

const FIRST_PAUSE_MS = 10_000;
const LONGEST_PAUSE_MS = 15 * 60_000;
/** A venue that has said "not now" so often, and for so long, means "no". */
const NOT_NOW_BELIEVED_AFTER = 5;
const NOT_NOW_BELIEVED_MS = 90 * 60_000;

/**
 * When to ask again after a "not now" that names no time: after a longer pause each time. Null once
 * it has gone on for so long that the answer counts like any other.
 */
export function pauseAfterNotNow(
  record: RecordConnection,
  actionId: string,
  now: string,
): string | null {
  type Row = { times: number; since: string | null };
  const { times, since } = record
    .statement<[object], Row>(NOT_NOW_IN_A_ROW)
    .get({ actionId }) as Row;
  // Between two of them the desk may have been closed, or could not look what came of the first.
  const isSaidOften = since !== null && times >= NOT_NOW_BELIEVED_AFTER;
  if (isSaidOften && isTimeYet(since, NOT_NOW_BELIEVED_MS, now)) return null;
  return later(now, Math.min(FIRST_PAUSE_MS * 2 ** times, LONGEST_PAUSE_MS));
}
