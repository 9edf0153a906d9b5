import { liveSellSql } from '#engine/db/orders/orders.ts';
import type { Venue } from '#engine/db/schema/alphabets.ts';
import { itemIdentitySql } from '#engine/db/schema/text.ts';
import { placeholders, type Sql, sql } from '#engine/db/sql.ts';
import { CSFLOAT_CURRENCY } from '#shared/money/currencies.ts';
import type { Query } from '../paging.ts';
import { firstSeenAtSql, lastSeenSql } from '../seen.ts';

/** What both venues say of a listing. `listing` is its order, `told` what only its venue says. */
const SHARED = sql`
  listing.account_id AS accountId,
  listing.venue_order_id AS listingId,
  listing.hash_name AS hashName,
  listing.local_id AS localId,
  listing.asset_id AS assetId,
  ${firstSeenAtSql(sql`listing`)} AS firstSeenAt,
    ${lastSeenSql(sql`listing`)}
`;

const lastDone = (hopKind: Sql) => sql`(
  SELECT MAX(updated_at) FROM work_step INDEXED BY work_step_target
  WHERE account_id = listing.account_id AND kind = ${hopKind}
    AND target_id = listing.venue_order_id AND state = 'DONE'
)`;

// A price also changes by listing the item again.
const LISTED_AGAIN_AT = sql`(
  SELECT action.created_at
  FROM action JOIN work_step ON work_step.id = action.step_id
  JOIN command ON command.id = work_step.command_id
  WHERE action.id = listing.action_id AND command.kind = 'RELIST'
)`;

const STEAM_COLUMNS = sql`
  ${SHARED},
  'STEAM' AS venue,
  told.raw_bucket AS state,
  told.buyer_price_cents AS buyerPriceCents,
  listing.price_cents AS receiveCents,
  COALESCE(listing.currency, (
    SELECT currency FROM wallet_snapshot
    WHERE wallet_snapshot.account_id = listing.account_id ORDER BY id DESC LIMIT 1
  )) AS currency,
  COALESCE(${itemIdentitySql}, '') AS matchKey,
  item.def_index AS defIndex,
  item.paint_index AS paintIndex,
  item.quality AS quality,
  item.paint_wear AS paintWear,
  item.paint_seed AS paintSeed,
  listing.transactable_after AS holdUntil,
  told.raw_bucket IS 'PENDING_CONFIRMATION' AS awaitingConfirmation,
  NULL AS createdAt,
  NULLIF(MAX(
    COALESCE(${LISTED_AGAIN_AT}, ''), COALESCE(${lastDone(sql`'EDIT_PRICE'`)}, '')
  ), '') AS lastPriceChangeAt,
  told.reprice_ready_at AS repriceReadyAt
`;

// CSFloat describes the items that it lists, so one that the record does not hold is known too.
const CSFLOAT_COLUMNS = sql`
  ${SHARED},
  'CSFLOAT' AS venue,
  told.state_word AS state,
  listing.price_cents AS buyerPriceCents,
  NULL AS receiveCents,
  ${String(CSFLOAT_CURRENCY) as Sql} AS currency,
  COALESCE(
    ${itemIdentitySql},
    (told.item_json ->> '$.defIndex') || ':' || COALESCE(told.item_json ->> '$.paintIndex', '')
      || ':' || COALESCE(told.item_json ->> '$.quality', '') || ':',
    ''
  ) AS matchKey,
  COALESCE(item.def_index, told.item_json ->> '$.defIndex') AS defIndex,
  COALESCE(item.paint_index, told.item_json ->> '$.paintIndex') AS paintIndex,
  COALESCE(item.quality, told.item_json ->> '$.quality') AS quality,
  COALESCE(item.paint_wear, told.item_json ->> '$.floatValue') AS paintWear,
  COALESCE(item.paint_seed, told.item_json ->> '$.paintSeed') AS paintSeed,
  NULL AS holdUntil,
  0 AS awaitingConfirmation,
  told.created_at AS createdAt,
  ${lastDone(sql`'CSFLOAT_REPRICE'`)} AS lastPriceChangeAt,
  NULL AS repriceReadyAt
`;

interface VenueListings {
  venue: Venue;
  columns: Sql;
  /** The table with what only this venue says, and its word for the state there. */
  told: Sql;
  state: Sql;
}

const STEAM: VenueListings = {
  venue: 'steam',
  columns: STEAM_COLUMNS,
  told: sql`steam_order`,
  state: sql`told.raw_bucket`,
};

const CSFLOAT: VenueListings = {
  venue: 'csfloat',
  columns: CSFLOAT_COLUMNS,
  told: sql`csfloat_order`,
  state: sql`told.state_word`,
};

/** Narrows the listings before any of their columns is made. */
export interface StandingFilter {
  state?: string | undefined;
  /** Only the listings with these ids. */
  listingIds?: readonly string[] | undefined;
}

function standingListings(
  { venue, columns, told, state }: VenueListings,
  accounts: readonly string[],
  filter: StandingFilter,
): Query {
  const byState = filter.state === undefined ? sql`` : sql`AND ${state} = ?`;
  const byId =
    filter.listingIds === undefined
      ? sql``
      : sql`AND listing.venue_order_id IN (SELECT value FROM json_each(?))`;
  return {
    sql: sql`
      SELECT ${columns}
      FROM venue_order AS listing
      JOIN ${told} AS told
        ON told.account_id = listing.account_id AND told.order_id = listing.order_id
      LEFT JOIN item
        ON item.local_id = listing.local_id AND item.account_id = listing.account_id
      WHERE listing.account_id IN (${placeholders(accounts.length)}) AND listing.venue = ?
        AND ${liveSellSql(sql`listing`)} ${byState} ${byId}
    `,
    params: [
      ...accounts,
      venue,
      ...(filter.state === undefined ? [] : [filter.state]),
      ...(filter.listingIds === undefined ? [] : [JSON.stringify(filter.listingIds)]),
    ],
  };
}

export function steamListingsQuery(accounts: readonly string[], filter: StandingFilter): Query {
  return standingListings(STEAM, accounts, filter);
}

export function csfloatListingsQuery(accounts: readonly string[], filter: StandingFilter): Query {
  return standingListings(CSFLOAT, accounts, filter);
}
