import type { RecordConnection } from '#engine/db/connection.ts';
import type { StorageUnitRow } from '#engine/db/holdings/storage-units.ts';
import { unendedSql, type VenueOrderRow } from '#engine/db/orders/orders.ts';
import { latestObservation } from '#engine/db/reads/observations.ts';
import { sql } from '#engine/db/sql.ts';
import { actions } from '#engine/db/work/actions.ts';
import { actionParams } from '#engine/db/work/goals.ts';
import type { EngineAnswers } from '#shared/answers/table.ts';
import type { GoalConflict, PlannedAction } from '#shared/answers/work.ts';

const STORAGE_UNITS = sql`SELECT * FROM storage_unit WHERE account_id = ? ORDER BY casket_id`;

export function storageUnits(record: RecordConnection, accountId: string): StorageUnitRow[] {
  return record.statement<[string], StorageUnitRow>(STORAGE_UNITS).all(accountId);
}

const ORDERS = sql`SELECT * FROM venue_order WHERE account_id = ? ORDER BY opened_at, order_id`;

export function venueOrders(record: RecordConnection, accountId: string): VenueOrderRow[] {
  return record.statement<[string], VenueOrderRow>(ORDERS).all(accountId);
}

/** What the desk would send for the account now, the oldest wish first. */
export function dryRunPlan(record: RecordConnection, accountId: string): PlannedAction[] {
  return actions(record, accountId, 'READY').map((action) => ({
    actionId: action.id,
    kind: action.kind,
    targetId: action.target_id,
    desiredVersion: action.desired_version,
    resourceKey: action.resource_key,
    params: actionParams(record, action),
  }));
}

const CONFLICTS = sql`
  SELECT id, target_id AS targetId, suspended_reason AS reason, blocked_until AS blockedUntil,
    suspended_at AS suspendedAt
  FROM desired_state
  WHERE account_id = ? AND superseded_by IS NULL AND suspended_reason IS NOT NULL
  ORDER BY suspended_at, id
`;

export function goalConflicts(record: RecordConnection, accountId: string): GoalConflict[] {
  return record
    .statement<[string], Omit<GoalConflict, 'resolutions'>>(CONFLICTS)
    .all(accountId)
    .map((conflict) => ({ ...conflict, resolutions: ['resume', 'adopt'] }));
}

const LISTINGS = sql`
  SELECT listing.venue_order_id AS listing_id, listing.order_id, listing.local_id,
    listing.asset_id, listing.hash_name, listing.price_cents AS price_receive_cents,
    told.buyer_price_cents AS buyer_price_cents, listing.currency,
    IIF(listing.gone_obs IS NULL, told.raw_bucket, 'ABSENT') AS status, listing.state,
    listing.transactable_after AS hold_until,
    listing.gone_obs IS NULL AND told.raw_bucket IS 'PENDING_CONFIRMATION'
      AS awaiting_confirmation,
    listing.first_seen_obs, listing.last_seen_obs, listing.gone_obs
  FROM venue_order AS listing
  JOIN steam_order AS told
    ON told.account_id = listing.account_id AND told.order_id = listing.order_id
  WHERE listing.account_id = ? AND listing.venue = 'steam' AND listing.side = 'SELL'
    AND listing.venue_order_id IS NOT NULL
  ORDER BY listing.venue_order_id
`;

const BUY_ORDERS = sql`
  SELECT venue_order_id AS buy_order_id, order_id, hash_name, price_cents, quantity,
    quantity - filled AS quantity_remaining, filled AS purchased,
    ${unendedSql(sql`venue_order`)} AS active, state, first_seen_obs, last_seen_obs, gone_obs
  FROM venue_order
  WHERE account_id = ? AND venue = 'steam' AND side = 'BUY' AND venue_order_id IS NOT NULL
  ORDER BY venue_order_id
`;

const WALLET = sql`
  SELECT observed_at, balance_cents, delayed_balance_cents, currency, market_minimum_cents
  FROM wallet_snapshot WHERE account_id = ? ORDER BY id DESC LIMIT 1
`;

/** All that the record holds of an account on the Steam market, ended or not, column by column. */
export function marketView(
  record: RecordConnection,
  accountId: string,
): EngineAnswers['market.read'] {
  return {
    listings: record.statement<[string], object>(LISTINGS).all(accountId),
    buyOrders: record.statement<[string], object>(BUY_ORDERS).all(accountId),
    wallet: record.statement<[string], object>(WALLET).get(accountId) ?? null,
    latestObservation: latestObservation(record, accountId, 'steam-market'),
  };
}
