import type { RecordConnection } from '#engine/db/connection.ts';
import { later } from '#engine/db/instants.ts';
import { openStepStatesSql } from '#engine/db/schema/alphabets.ts';
import { sql } from '#engine/db/sql.ts';
import { holdingOfferSql, OFFER_LASTS_MS } from './offers.ts';

const HOLDING_OFFER = sql`
  SELECT 1 FROM trade_offer AS offer WHERE offer.account_id = @accountId AND ${holdingOfferSql}
  LIMIT 1
`;

const SEND_TAKEN = sql`
  SELECT 1 FROM work_step AS hop INDEXED BY work_step_account_state
  JOIN attempt ON attempt.action_id = hop.action_id
  WHERE hop.account_id = ? AND hop.state IN ${openStepStatesSql} AND hop.kind = 'SEND'
    AND attempt.outcome = 'SUBMITTED' AND attempt.started_at > ?
`;

/** Whether Steam must have an offer of the account: it showed an open one, or said it took one. */
export function expectsOffers(record: RecordConnection, accountId: string): boolean {
  const now = record.now();
  return (
    record.statement<[object]>(HOLDING_OFFER).get({ accountId, now }) !== undefined ||
    record.statement(SEND_TAKEN).get(accountId, later(now, -OFFER_LASTS_MS)) !== undefined
  );
}
