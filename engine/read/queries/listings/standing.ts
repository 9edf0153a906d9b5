import type { RecordConnection } from '#engine/db/connection.ts';
import { liveSellSql } from '#engine/db/orders/orders.ts';
import { itemIdentitySql } from '#engine/db/schema/text.ts';
import { type Sql, sql } from '#engine/db/sql.ts';
import type { ListingRow, ListingVenue } from '#shared/answers/listings.ts';
import { CSFLOAT_CURRENCY } from '#shared/money/currencies.ts';
import { remembered } from '../inventory/remembered.ts';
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
  name: Sql;
  columns: Sql;
  /** The table with what only this venue says, and its word for the state there. */
  told: Sql;
  state: Sql;
}

const VENUES: Readonly<Record<ListingVenue, VenueListings>> = {
  STEAM: {
    name: sql`'steam'`,
    columns: STEAM_COLUMNS,
    told: sql`steam_order`,
    state: sql`told.raw_bucket`,
  },
  CSFLOAT: {
    name: sql`'csfloat'`,
    columns: CSFLOAT_COLUMNS,
    told: sql`csfloat_order`,
    state: sql`told.state_word`,
  },
};

const STANDING = sql`
  SELECT UPPER(venue) AS venue, account_id AS accountId, venue_order_id AS listingId
  FROM venue_order AS listing WHERE account_id = ? AND ${liveSellSql(sql`listing`)}
`;

export type ListingKey = Pick<ListingRow, 'venue' | 'accountId' | 'listingId'>;

/**
 * The listings that stand. They are few among all orders that ever were, and no index leads to
 * them, so they are looked for once and then remembered.
 */
export function standingListings(
  record: RecordConnection,
  accounts: readonly string[],
): ListingKey[] {
  return accounts.flatMap((accountId) =>
    remembered(record, accountId, 'listings', () =>
      record.statement<[string], ListingKey>(STANDING).all(accountId),
    ),
  );
}

/** What is told of those listings of one venue, or of those among them in that state. */
export function venueListingsQuery(
  venue: ListingVenue,
  listings: readonly ListingKey[],
  state?: string,
): Query {
  const { name, columns, told, state: itsState } = VENUES[venue];
  const keys = listings
    .filter((listing) => listing.venue === venue)
    .map(({ accountId, listingId }) => [accountId, listingId]);
  return {
    sql: sql`
      SELECT ${columns}
      FROM json_each(?) AS standing
      CROSS JOIN venue_order AS listing INDEXED BY order_venue_id
        ON listing.account_id = standing.value ->> 0 AND listing.venue = ${name}
          AND listing.venue_order_id = standing.value ->> 1
      JOIN ${told} AS told
        ON told.account_id = listing.account_id AND told.order_id = listing.order_id
      LEFT JOIN item
        ON item.local_id = listing.local_id AND item.account_id = listing.account_id
      ${state === undefined ? sql`` : sql`WHERE ${itsState} = ?`}
    `,
    params: [JSON.stringify(keys), ...(state === undefined ? [] : [state])],
  };
}
