import type { RecordConnection } from '#engine/db/connection.ts';
import { type OfferStatus, openStepStatesSql } from '#engine/db/schema/alphabets.ts';
import { placeholders, sql } from '#engine/db/sql.ts';
import { openOfferStatuses } from './offers.ts';

interface CommittedAsset {
  asset_id: string;
  /** The Steam offer, or "command:" and the transfer that is being sent. */
  offer_id: string;
  status: string;
}

const PROMISED_BY_TRANSFERS = sql`
  SELECT json_extract(member.input_json, '$.assetId') AS asset_id,
    'command:' || hop.command_id AS offer_id, hop.state AS status
  FROM work_step AS hop INDEXED BY work_step_account_state
  JOIN command_member AS member
    ON member.command_id = hop.command_id AND member.account_id = hop.account_id
  WHERE hop.account_id = ? AND hop.state IN ${openStepStatesSql} AND hop.kind = 'SEND'
    AND json_extract(member.input_json, '$.assetId') IS NOT NULL
`;

/**
 * The assets that offers in one of these states, or transfers under way, may still carry off.
 * An asset can be among them more than once.
 */
export function committedTradeAssets(
  record: RecordConnection,
  accountId: string,
  statuses: readonly OfferStatus[],
): CommittedAsset[] {
  if (statuses.length === 0) return [];
  const promisedByOffers = sql`
    SELECT line.asset_id, offer.offer_id, offer.status
    FROM trade_offer AS offer
    JOIN trade_line AS line
      ON line.account_id = offer.account_id AND line.offer_id = offer.offer_id
    WHERE offer.account_id = ? AND offer.status IN (${placeholders(statuses.length)})
      AND line.side = 'GIVE'
      AND NOT EXISTS (
        SELECT 1 FROM work_step AS hop
        WHERE hop.account_id = offer.account_id AND hop.offer_id = offer.offer_id
          AND hop.kind = 'SEND' AND hop.state = 'DONE'
      )
      AND NOT EXISTS (
        SELECT 1 FROM executed_trade AS trade
        WHERE trade.account_id = offer.account_id AND trade.trade_id = offer.trade_id
          AND trade.status IN ('COMPLETE', 'REVERSED', 'ROLLED_BACK', 'FAILED')
      )
  `;
  return [
    ...record.statement<string[], CommittedAsset>(promisedByOffers).all(accountId, ...statuses),
    ...record.statement<[string], CommittedAsset>(PROMISED_BY_TRANSFERS).all(accountId),
  ];
}

const SEND_TAKEN = sql`
  SELECT 1 FROM work_step AS hop INDEXED BY work_step_account_state
  JOIN attempt ON attempt.action_id = hop.action_id
  WHERE hop.account_id = ? AND hop.state IN ${openStepStatesSql} AND hop.kind = 'SEND'
    AND attempt.outcome = 'SUBMITTED'
`;

/** Whether Steam must have an offer of the account: it showed an open one, or said it took one. */
export function expectsOffers(record: RecordConnection, accountId: string): boolean {
  const committed = committedTradeAssets(record, accountId, openOfferStatuses);
  return (
    committed.some(({ offer_id }) => !offer_id.startsWith('command:')) ||
    record.statement(SEND_TAKEN).get(accountId) !== undefined
  );
}
