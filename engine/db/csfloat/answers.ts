import type { RecordConnection } from '#engine/db/connection.ts';
import { sql } from '#engine/db/sql.ts';

// CSFloat answers a price change with the listing as it then stands. That answer is kept as an
// observation of its own, told from a read by having walked no page.
const IS_ANSWER = sql`surface = 'csfloat-listing' AND complete = 1 AND pages_walked = 0`;

export function isAnswerObservation(read: {
  surface: string;
  complete: 0 | 1;
  pages_walked: number;
}): boolean {
  return read.surface === 'csfloat-listing' && read.complete === 1 && read.pages_walked === 0;
}

/** How long before an answer a read may have begun and still show the listing as it was before. */
export const csfloatAnswerGuardMs = 900_000;

const LAST_ANSWER = sql`
  SELECT answer.id AS observation_id, answer.finished_at AS returned_at
  FROM work_step AS hop INDEXED BY work_step_target
  JOIN observation AS answer ON answer.id = hop.observation_id
  WHERE hop.account_id = ? AND hop.kind = 'CSFLOAT_REPRICE' AND hop.target_id = ?
    AND ${IS_ANSWER}
  ORDER BY answer.id DESC LIMIT 1
`;

interface Answer {
  observation_id: number;
  returned_at: string;
}

export function lastAnswer(
  record: RecordConnection,
  accountId: string,
  listingId: string,
): Answer | undefined {
  return record.statement<[string, string], Answer>(LAST_ANSWER).get(accountId, listingId);
}

const ANSWER_STANDING = sql`
  SELECT told.observation_id, o.price_cents, told.state_word AS state
  FROM venue_order AS o
  JOIN csfloat_order AS told ON told.account_id = o.account_id AND told.order_id = o.order_id
  JOIN observation ON observation.id = told.observation_id
  WHERE o.account_id = ? AND o.venue = 'csfloat' AND o.venue_order_id = ? AND ${IS_ANSWER}
`;

interface StandingAnswer {
  observation_id: number;
  price_cents: number;
  state: string;
}

/** What an answer stated of the listing, as long as no read has restated it. */
export function answerStanding(
  record: RecordConnection,
  accountId: string,
  listingId: string,
): StandingAnswer | undefined {
  return record
    .statement<[string, string], StandingAnswer>(ANSWER_STANDING)
    .get(accountId, listingId);
}

const REPRICED = sql`
  SELECT 1 FROM work_step AS hop INDEXED BY work_step_target
  JOIN attempt ON attempt.action_id = hop.action_id
  WHERE hop.account_id = ? AND hop.kind = 'CSFLOAT_REPRICE' AND hop.target_id = ?
    AND json_extract(hop.params_json, '$.priceCents') = ?
    AND attempt.outcome IS NOT 'DEFINITIVELY_REJECTED'
    AND json_extract(attempt.request_ref, '$.observationWatermark') >= ?
  LIMIT 1
`;

/** Whether we sent this price for the listing since that observation. */
export function repricedTo(
  record: RecordConnection,
  accountId: string,
  listingId: string,
  priceCents: number,
  sinceObservationId: number,
): boolean {
  return (
    record.statement(REPRICED).get(accountId, listingId, priceCents, sinceObservationId) !==
    undefined
  );
}
