/*
 * Brings Steam sell listings and buy orders from their own tables into `venue_order`. The table
 * must first get its new form from `giveOrdersTheirForm`, since the later statements write columns
 * such as `gone_obs` and match orders by the corrected venue. A listing either fills the gaps of
 * an order that already stands for it or becomes an order itself, while a buy order that is
 * already known is left out. Each old table is dropped after its rows have been moved.
 */
import type { Database } from 'better-sqlite3';
import type { OrderState } from '../alphabets.ts';
import { rebuildAsOf36, tableExists } from '../tables.ts';

/**
 * A plain name keeps its column. A pair gives the new column and the SQL that yields its value
 * from the old row, so a venue other than the two known ones becomes 'steam'.
 */
const VENUE_ORDER_COLUMNS = [
  'account_id',
  'order_id',
  ['venue', "IIF(venue IN ('steam', 'csfloat'), venue, 'steam')"],
  'side',
  'local_id',
  ['asset_id', "json_extract(venue_detail_json, '$.assetId')"],
  'hash_name',
  'venue_order_id',
  ['price_cents', 'price_receive_cents'],
  'state',
  'confidence',
  'transactable_after',
  'opened_at',
  ['first_seen_obs', 'first_open_obs'],
  'last_seen_obs',
  'ended_at',
  'end_reason',
  'end_evidence',
  'action_id',
] as const;

interface Listing {
  account_id: string;
  listing_id: string;
  status: string;
  local_id: string | null;
  asset_id: string | null;
  hash_name: string | null;
  price_receive_cents: number | null;
  buyer_price_cents: number | null;
  hold_until: string | null;
  first_seen_obs: number | null;
  last_seen_obs: number | null;
  /** When the listing was first seen. */
  opened_at: string | null;
  /** The order that already stands for it. */
  order_id: string | null;
}

/**
 * Both joins are LEFT joins, so a listing without a known observation or order still comes
 * through, with null in `opened_at` or `order_id`. The null `order_id` later decides that a new
 * order is added.
 */
const LISTINGS = `
  SELECT listing.*, seen.finished_at AS opened_at, known.order_id
  FROM market_listing AS listing
  LEFT JOIN observation AS seen ON seen.id = listing.first_seen_obs
  LEFT JOIN venue_order AS known ON known.account_id = listing.account_id
    AND known.venue = 'steam' AND known.venue_order_id = listing.listing_id
  ORDER BY listing.account_id, listing.listing_id
`;

/**
 * COALESCE lets the order's own value win, and state and confidence are not touched. For an absent
 * listing seen from 1 to 2, an order without a last sighting gets 1 and is gone in 2. For a
 * listing that is still there, the last sighting is overwritten and `gone_obs` is cleared.
 */
const FILL_GAPS = `
  UPDATE venue_order SET
    asset_id = COALESCE(asset_id, @asset_id),
    hash_name = COALESCE(hash_name, @hash_name),
    price_cents = COALESCE(price_cents, @price_receive_cents),
    local_id = COALESCE(local_id, @local_id),
    first_seen_obs = COALESCE(first_seen_obs, @first_seen_obs),
    transactable_after = COALESCE(transactable_after, @hold_until),
    last_seen_obs = IIF(@absent, COALESCE(last_seen_obs, @first_seen_obs), @last_seen_obs),
    gone_obs = IIF(@absent, @last_seen_obs, NULL)
  WHERE account_id = @account_id AND order_id = @order_id
`;

/**
 * The listing id serves as both the order id and the venue's id. An absent listing is added with
 * confidence 'unknown', its first sighting as the last one, and its old last sighting as
 * `gone_obs`.
 */
const ADD_LISTING = `
  INSERT INTO venue_order (
    account_id, order_id, venue, side, local_id, asset_id, hash_name, venue_order_id, price_cents,
    state, confidence, transactable_after, opened_at, first_seen_obs, last_seen_obs, gone_obs,
    end_reason
  )
  VALUES (
    @account_id, @listing_id, 'steam', 'SELL', @local_id, @asset_id, @hash_name, @listing_id,
    @price_receive_cents, @state, IIF(@absent, 'unknown', 'proven'), @hold_until,
    COALESCE(@opened_at, ''), @first_seen_obs, IIF(@absent, @first_seen_obs, @last_seen_obs),
    IIF(@absent, @last_seen_obs, NULL),
    IIF(@absent, 'Listing ended before the order record was kept', NULL)
  )
`;

/**
 * The fields hang on the standing order if there is one, and otherwise on the order just added
 * under the listing id. A `steam_order` row that exists already is kept. Only the three named
 * statuses are stored as a bucket, so ABSENT gives null.
 */
const ADD_STEAM_FIELDS = `
  INSERT OR IGNORE INTO steam_order (account_id, order_id, buyer_price_cents, raw_bucket)
  VALUES (
    @account_id, COALESCE(@order_id, @listing_id), @buyer_price_cents,
    IIF(@status IN ('ACTIVE', 'ON_HOLD', 'PENDING_CONFIRMATION'), @status, NULL)
  )
`;

export function giveOrdersTheirForm(raw: Database): void {
  rebuildAsOf36(raw, 'venue_order', 'gone_obs', VENUE_ORDER_COLUMNS);
}

/** Folds the table that Steam listings had into the book of orders. */
export function convertMarketListings(raw: Database): void {
  if (!tableExists(raw, 'market_listing')) return;
  const fillGaps = raw.prepare<[object]>(FILL_GAPS);
  const addListing = raw.prepare<[object]>(ADD_LISTING);
  const addSteamFields = raw.prepare<[object]>(ADD_STEAM_FIELDS);
  // `all()` reads every listing before the first write, because better-sqlite3 refuses to run
  // other statements while a query is being iterated.
  for (const listing of raw.prepare<[], Listing>(LISTINGS).all()) {
    // `absent` is a number because better-sqlite3 cannot bind booleans. One object feeds all three
    // statements, and each takes the names it needs.
    const row = {
      ...listing,
      absent: listing.status === 'ABSENT' ? 1 : 0,
      state: stateOfListing(listing.status),
    };
    (listing.order_id === null ? addListing : fillGaps).run(row);
    // Comes after the order has been written, because the row refers to it by account and order
    // id.
    addSteamFields.run(row);
  }
  raw.exec('DROP TABLE market_listing');
}

/**
 * A status that is not known here is quarantined, so an unexpected word neither stops the upgrade
 * nor passes for an open order.
 */
function stateOfListing(status: string): OrderState {
  switch (status) {
    case 'ACTIVE':
      return 'OPEN';
    case 'ON_HOLD':
      return 'OPEN_UNTRANSACTABLE';
    case 'PENDING_CONFIRMATION':
      return 'PENDING_EXTERNAL';
    case 'ABSENT':
      return 'UNEXPLAINED';
    default:
      return 'QUARANTINED';
  }
}

/**
 * A cancel counts only if at least one attempt was made for its action. `json_valid` keeps
 * malformed parameters away from `json_extract`, which would raise an error and stop the upgrade.
 */
const CANCELLED_BY_US = `
  SELECT account_id, json_extract(params_json, '$.buyOrderId') FROM action
  WHERE kind = 'CANCEL_BUY_ORDER' AND json_valid(params_json)
    AND id IN (SELECT action_id FROM attempt)
`;

/**
 * The inner query settles `ending` once, and state, confidence and reason all follow from it. The
 * order of its cases matters: an inactive order with 5 of 5 bought is 'filled' even if we also
 * tried to cancel it. With 3 of 5 it is 'ours' after such a cancel and 'others' without one. A
 * null `active` counts as still standing.
 */
const ADD_BUY_ORDERS = `
  INSERT INTO venue_order (
    account_id, order_id, venue, side, hash_name, venue_order_id, price_cents, quantity, filled,
    state, confidence, opened_at, first_seen_obs, last_seen_obs, end_reason
  )
  SELECT account_id, buy_order_id, 'steam', 'BUY', hash_name, buy_order_id, price_cents, quantity,
    purchased,
    CASE ending
      WHEN 'none' THEN 'OPEN'
      WHEN 'filled' THEN 'ENDED_FILLED'
      WHEN 'ours' THEN 'ENDED_CANCELLED_BY_US'
      ELSE 'ENDED_CANCELLED_EXTERNALLY'
    END,
    IIF(ending = 'others', 'probable', 'proven'),
    COALESCE(opened_at, ''), first_seen_obs, last_seen_obs,
    CASE ending
      WHEN 'filled' THEN 'The book reports every unit bought'
      WHEN 'ours' THEN 'Gone from the book after a cancel of ours'
      WHEN 'others'
      THEN 'Gone from the book with units left to buy; cancellation is provisional'
    END
  FROM (
    SELECT bought.*, seen.finished_at AS opened_at,
      CASE
        WHEN bought.active IS NOT 0 THEN 'none'
        WHEN bought.purchased >= bought.quantity THEN 'filled'
        WHEN (bought.account_id, bought.buy_order_id) IN (${CANCELLED_BY_US}) THEN 'ours'
        ELSE 'others'
      END AS ending
    FROM buy_order AS bought LEFT JOIN observation AS seen ON seen.id = bought.first_seen_obs
    WHERE NOT EXISTS (
      SELECT 1 FROM venue_order AS known
      WHERE known.account_id = bought.account_id AND known.venue_order_id = bought.buy_order_id
        AND known.venue = 'steam'
    )
  )
  ORDER BY account_id, buy_order_id
`;

/**
 * Reads `action` and `attempt` to tell our cancels from others', so both must still be there in
 * their old form.
 */
export function convertBuyOrders(raw: Database): void {
  if (!tableExists(raw, 'buy_order')) return;
  raw.exec(ADD_BUY_ORDERS);
  raw.exec('DROP TABLE buy_order');
}
