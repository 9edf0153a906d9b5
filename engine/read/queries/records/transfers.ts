/*
 * Lists transfers with a single state worked out from the send step, the RETRIEVE steps before it
 * and the trade offer. The SQL pieces nest, `RETRIEVES` in `STATE` and `STATE` in `TRANSFERS`, and
 * the inner ones rely on the aliases `send` and `offer` that the outermost joins define.
 * `pageTransfers` adds the account filter and leaves the paging to `keysetPage`.
 */
import type { RecordConnection } from '#engine/db/connection.ts';
import { finalStepStates, openStepStatesSql, sqlList } from '#engine/db/schema/alphabets.ts';
import { placeholders, sql } from '#engine/db/sql.ts';
import { endedOfferStateCodes } from '#engine/db/trades/offers.ts';
import type { Page, StalePage } from '#shared/answers/page.ts';
import type { TransferRow } from '#shared/answers/records.ts';
import type { PageRequest } from '../page.ts';
import { keysetPage } from '../paging.ts';
import { distinctScopeAccounts } from '../scope.ts';

/**
 * Ends in an open condition, so that `STATE` can add its own AND inside EXISTS. A step after the
 * send does not count.
 */
const RETRIEVES = sql`
  SELECT 1 FROM work_step AS retrieve
  WHERE retrieve.command_id = send.command_id AND retrieve.account_id = send.account_id
    AND retrieve.kind = 'RETRIEVE' AND retrieve.ordinal < send.ordinal
`;

/**
 * The first match wins, so the order carries meaning. A queued send with one failed and one open
 * RETRIEVE step is FAILED, and it is READY only when no earlier one is failed or open. Without a
 * recorded offer the status tests are null and fall through to the ELSE.
 */
const STATE = sql`
  CASE
    WHEN send.state = 'DONE' THEN 'DONE'
    WHEN send.state IN (${sqlList(finalStepStates)})
      AND offer.state_code IN (SELECT value FROM json_each(?)) THEN 'ENDED'
    WHEN send.state IN (${sqlList(finalStepStates)}) THEN 'FAILED'
    WHEN EXISTS (${RETRIEVES} AND retrieve.state = 'FAILED') THEN 'FAILED'
    WHEN EXISTS (${RETRIEVES} AND retrieve.state IN ${openStepStatesSql}) THEN 'RETRIEVING'
    WHEN send.state = 'QUEUED' THEN 'READY'
    WHEN offer.status = 'PENDING_CONFIRMATION' THEN 'NEEDS_CONFIRMATION'
    WHEN offer.status = 'ESCROW' THEN 'ESCROW'
    WHEN offer.status = 'ACCEPTED' THEN 'AWAITING_DELIVERY'
    WHEN offer.status = 'ACTIVE' THEN 'ACTIVE'
    ELSE 'AWAITING_OBSERVATION'
  END
`;

/**
 * The reason is that of the failed step with the lowest ordinal, or the send's own if there is
 * none or it is null. `IS` keeps `needsConfirmation` at 0 instead of null when the LEFT JOIN finds
 * no offer.
 */
const TRANSFERS = sql`
  SELECT send.account_id AS accountId, detail.destination_account_id AS destinationAccountId,
    send.command_id AS commandId, send.offer_id AS offerId, ${STATE} AS state,
    COALESCE((
      SELECT failed.reason FROM work_step AS failed
      WHERE failed.command_id = send.command_id AND failed.account_id = send.account_id
        AND failed.state = 'FAILED'
      ORDER BY failed.ordinal LIMIT 1
    ), send.reason) AS reason,
    command.created_at AS occurredAt,
    (
      SELECT COALESCE(SUM(member.quantity), 0) FROM command_member AS member
      WHERE member.command_id = send.command_id AND member.account_id = send.account_id
    ) AS quantity,
    send.state = 'AWAITING_OBSERVATION' AND offer.status IS 'PENDING_CONFIRMATION'
      AS needsConfirmation,
    send.state = 'DONE' AS complete
  FROM transfer_detail AS detail
  JOIN work_step AS send ON send.id = detail.step_id
  JOIN command ON command.id = send.command_id
  LEFT JOIN trade_offer AS offer
    ON offer.account_id = send.account_id AND offer.offer_id = send.offer_id
`;

/** Transfers between own accounts, one row for each account that gives. */
export function pageTransfers(
  record: RecordConnection,
  request: Pick<PageRequest, 'accountIds' | 'pageSize' | 'cursor'>,
): Page<TransferRow> | StalePage {
  const accounts = distinctScopeAccounts(record, request.accountIds);
  // The list stands twice in the filter, so the accounts are bound twice, after the JSON that
  // `STATE` reads first: for a and b the parameters are JSON, a, b, a, b.
  const inScope = placeholders(accounts.length);
  return keysetPage<TransferRow>(record, request, {
    domain: 'transfers',
    query: {
      sql: sql`
        ${TRANSFERS}
        WHERE detail.account_id IN (${inScope}) OR detail.destination_account_id IN (${inScope})
      `,
      params: [JSON.stringify(endedOfferStateCodes), ...accounts, ...accounts],
    },
    sortKeys: ['occurredAt', 'commandId', 'accountId'],
  });
}
