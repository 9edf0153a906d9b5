import type { RecordConnection } from '#engine/db/connection.ts';
import { storedConfirmation } from '#engine/db/orders/price-changes.ts';
import { type Authority, openStepStatesSql } from '#engine/db/schema/alphabets.ts';
import { sql } from '#engine/db/sql.ts';
import { latestAttempt } from '#engine/db/work/attempts.ts';
import { openSteps, type StepRow } from '#engine/db/work/steps.ts';
import type { ConfirmationTarget } from '#shared/venues/confirmations.ts';
import { requestedConfirmation } from './waits.ts';

/** One hop that cannot go on before somebody confirms it. */
export interface OwedConfirmation {
  stepId: string;
  commandId: string;
  accountId: string;
  localId: string | null;
  kind: ConfirmationTarget['kind'];
  targetId: string;
  /** The CSFloat sale that an offer delivers. */
  tradeId: string | null;
  authority: Authority;
  /** For a price change only. */
  confirmBy: 'phone' | 'email' | null;
}

/** What a CONFIRM hop and its action are about. */
export interface ConfirmParams {
  target: ConfirmationTarget;
  /** The hop that is owed the confirmation, and its command. */
  stepId: string;
  commandId: string;
  tradeId: string | null;
}

/** All that waits for a confirmation and never had a CONFIRM hop. */
export function owed(record: RecordConnection, accountId: string, now: string): OwedConfirmation[] {
  return [
    ...owedHops(record, accountId),
    ...owedPriceChanges(record, accountId, now),
    ...owedBuyOrders(record, accountId),
  ].filter((waiting) => !opened(record, accountId, waiting));
}

const OF_HOP = sql`
  hop.id AS stepId, hop.command_id AS commandId, hop.account_id AS accountId,
  hop.local_id AS localId, command.authority
`;
const FROM_HOPS = sql`
  FROM work_step AS hop INDEXED BY work_step_account_state
  JOIN command ON command.id = hop.command_id
`;
const IS_OPEN = sql`hop.account_id = @accountId AND hop.state IN ${openStepStatesSql}`;
const OLDEST_FIRST = sql`ORDER BY hop.created_at, hop.rowid`;

const WAITING_LISTINGS = sql`
  SELECT ${OF_HOP}, 'SELL_LISTING' AS kind, listing.venue_order_id AS targetId, NULL AS tradeId,
    NULL AS confirmBy
  ${FROM_HOPS}
  CROSS JOIN venue_order AS listing INDEXED BY order_attempt
    ON listing.account_id = hop.account_id AND listing.action_id = hop.action_id
  WHERE ${IS_OPEN} AND hop.kind = 'LIST' AND listing.venue = 'steam' AND listing.side = 'SELL'
    AND listing.state = 'PENDING_EXTERNAL' AND listing.gone_obs IS NULL
    AND listing.venue_order_id IS NOT NULL
  ${OLDEST_FIRST}
`;

const WAITING_OFFERS = sql`
  SELECT ${OF_HOP}, 'TRADE_OFFER' AS kind, hop.offer_id AS targetId,
    IIF(hop.kind = 'CSFLOAT_SEND', hop.target_id, NULL) AS tradeId, NULL AS confirmBy
  ${FROM_HOPS}
  CROSS JOIN trade_offer AS offer
    ON offer.account_id = hop.account_id AND offer.offer_id = hop.offer_id
  WHERE ${IS_OPEN} AND hop.kind IN ('SEND', 'CSFLOAT_SEND') AND offer.direction = 'SENT'
    AND offer.status = 'PENDING_CONFIRMATION'
  ${OLDEST_FIRST}
`;

function owedHops(record: RecordConnection, accountId: string): OwedConfirmation[] {
  return [WAITING_LISTINGS, WAITING_OFFERS].flatMap((query) =>
    record.statement<[object], OwedConfirmation>(query).all({ accountId }),
  );
}

/** What its action's stored answer adds is still missing. */
type OwedByAction = Omit<OwedConfirmation, 'confirmBy'> & { actionId: string };

const WAITING_PRICE_CHANGES = sql`
  SELECT ${OF_HOP}, 'LISTING_PRICE_CHANGE' AS kind, hop.target_id AS targetId, NULL AS tradeId,
    action.id AS actionId
  ${FROM_HOPS}
  CROSS JOIN action ON action.id = hop.action_id
  WHERE ${IS_OPEN} AND hop.kind = 'EDIT_PRICE' AND hop.target_id IS NOT NULL
    AND action.state = 'AWAITING_OBSERVATION' AND action.resolution = 'AWAITING_CONFIRMATION'
    AND command.state <> 'STOPPED' AND (hop.deadline_at IS NULL OR hop.deadline_at > @now)
  ${OLDEST_FIRST}
`;

function owedPriceChanges(
  record: RecordConnection,
  accountId: string,
  now: string,
): OwedConfirmation[] {
  return record
    .statement<[object], OwedByAction>(WAITING_PRICE_CHANGES)
    .all({ accountId, now })
    .map(({ actionId, ...waiting }) => {
      const response = latestAttempt(record, actionId)?.response_ref ?? null;
      return { ...waiting, confirmBy: storedConfirmation(response) ?? 'phone' };
    });
}

const WAITING_BUY_ORDERS = sql`
  SELECT ${OF_HOP}, 'BUY_ORDER' AS kind, NULL AS tradeId, action.id AS actionId
  ${FROM_HOPS}
  CROSS JOIN action ON action.id = hop.action_id
  WHERE ${IS_OPEN} AND hop.kind = 'BUY_ORDER_CREATE'
    AND action.state = 'READY' AND action.resolution = 'AWAITING_CONFIRMATION'
  ${OLDEST_FIRST}
`;

function owedBuyOrders(record: RecordConnection, accountId: string): OwedConfirmation[] {
  return record
    .statement<[object], Omit<OwedByAction, 'targetId'>>(WAITING_BUY_ORDERS)
    .all({ accountId })
    .flatMap(({ actionId, ...waiting }) => {
      const targetId = requestedConfirmation(record, actionId);
      return targetId === null ? [] : [{ ...waiting, targetId, confirmBy: null }];
    });
}

export function openConfirmHops(record: RecordConnection, accountId: string): StepRow[] {
  return openSteps(record, accountId, ['CONFIRM']);
}

const CONFIRM_HOPS = sql`
  SELECT * FROM work_step INDEXED BY work_step_target
  WHERE account_id = ? AND kind = 'CONFIRM' AND target_id = ?
`;

const FOR_TARGET = sql`
  ${CONFIRM_HOPS} AND json_extract(params_json, '$.target.kind') IS NOT 'LISTING_PRICE_CHANGE'
  ORDER BY created_at, id LIMIT 1
`;

function forTarget(record: RecordConnection, accountId: string, targetId: string) {
  return record.statement<[string, string], StepRow>(FOR_TARGET).get(accountId, targetId);
}

const FOR_PRICE_CHANGE = sql`${CONFIRM_HOPS} AND json_extract(params_json, '$.stepId') = ? LIMIT 1`;

function forPriceChange(
  record: RecordConnection,
  accountId: string,
  listingId: string,
  stepId: string,
) {
  return record
    .statement<[string, string, string], StepRow>(FOR_PRICE_CHANGE)
    .get(accountId, listingId, stepId);
}

/** A target gets one CONFIRM hop in its life, whatever became of it; each price change its own. */
function opened(
  record: RecordConnection,
  accountId: string,
  { kind, targetId, stepId }: OwedConfirmation,
): boolean {
  const hop =
    kind === 'LISTING_PRICE_CHANGE'
      ? forPriceChange(record, accountId, targetId, stepId)
      : forTarget(record, accountId, targetId);
  return hop !== undefined;
}
