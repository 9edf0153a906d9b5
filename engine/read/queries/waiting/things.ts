/*
 * Gathers what one account's person has to act on: listings, sent offers, buy orders, CSFloat
 * sales and changes of a listing's price. Each kind has its own query, whose column names are the
 * fields of WaitingThing, and waitingThings lays every row over NOTHING_MORE so that a query can
 * leave out what its kind lacks. Offers then get a second query for the items they give, and price
 * changes get the buyer's price worked out in TypeScript. The code only reads. It returns the
 * things grouped by kind; pageWaiting puts them in order of urgency and cuts the list.
 */
import { isConfirmedByEmailSql } from '#engine/db/confirmations/way.ts';
import type { RecordConnection } from '#engine/db/connection.ts';
import { csfloatOpenSaleSql, csfloatTradeSettledSql } from '#engine/db/csfloat/words.ts';
import {
  feeTermsFor,
  latestWalletTerms,
  walletCurrencySql,
} from '#engine/db/ledger/wallet-terms.ts';
import { openStepStatesSql } from '#engine/db/schema/alphabets.ts';
import { itemIdentitySql } from '#engine/db/schema/text.ts';
import { type Sql, sql } from '#engine/db/sql.ts';
import { tradedNameSql } from '#engine/db/trades/lines.ts';
import { isTakenBackSql } from '#engine/db/work/commands.ts';
import type { WaitingRow } from '#shared/answers/work.ts';
import { CSFLOAT_CURRENCY } from '#shared/money/currencies.ts';
import { buyerPaysFor } from '#shared/money/fees.ts';
import { firstSeenAtSql, lastSeenSql } from '../seen.ts';
import { isOfferTakenBackSql, sendingHopSql } from '../sent-offers.ts';
import { isToDeclineSql } from '../to-decline.ts';

/** Something that waits for the person, before it is known how far its confirmation has come. */
export type WaitingThing = Omit<WaitingRow, 'confirmation'> & {
  /** The hop that changes the price. A listing can have several such changes in its life. */
  stepId: string | null;
};

/** What a thing leaves out that has no item, no price or no other party. */
const NOTHING_MORE = {
  wants: 'confirm',
  hashName: null,
  localId: null,
  matchKey: '',
  defIndex: null,
  paintIndex: null,
  quality: null,
  paintWear: null,
  paintSeed: null,
  buyerPriceCents: null,
  receiveCents: null,
  currency: null,
  currentBuyerPriceCents: null,
  currentReceiveCents: null,
  confirmBy: null,
  counterparty: null,
  saleFailsAt: null,
  items: 1,
  distinctItems: 1,
  expiresAt: null,
  observationComplete: 1,
  actionId: null,
  stepId: null,
} as const;

/**
 * The fields for which NOTHING_MORE has no default, so every query has to select them, if need be
 * as NULL. Leaving one out is not noticed by the compiler, because the row type given to a
 * statement is a claim about the SQL and not derived from it.
 */
type Required = 'accountId' | 'id' | 'waitingSince' | 'observedAt' | 'commandId' | 'authority';
type Told = Partial<WaitingThing> & Pick<WaitingThing, Required>;

/**
 * Needs a table under the alias item in the query around it. Those queries join it with LEFT JOIN,
 * so a missing item leaves the columns null and turns matchKey into the empty text, which givenIn
 * takes as the sign that the kind is unknown.
 */
const ITEM = sql`
  COALESCE(${itemIdentitySql}, '') AS matchKey, item.def_index AS defIndex,
  item.paint_index AS paintIndex, item.quality, item.paint_wear AS paintWear,
  item.paint_seed AS paintSeed
`;

/**
 * Needs the alias action outside it. Joining on this one rowid keeps an action with several
 * attempts from showing up several times. An action without attempts gives NULL here, which equals
 * no rowid, so the inner joins below drop it.
 */
const LATEST_ATTEMPT = sql`
  SELECT MAX(attempt.rowid) FROM attempt WHERE attempt.action_id = action.id
`;

/**
 * The steps and commands are joined with LEFT JOIN because a listing made outside the desk has
 * neither, and must still be told, with a null command. The seller's share is the listing's own
 * price_cents, while what the buyer pays comes from steam_order: 87 and 100 in the tests. A
 * listing that has no currency of its own takes the wallet's.
 */
const SELL_LISTINGS = sql`
  SELECT listing.account_id AS accountId,
    IIF(${isToDeclineSql}, 'decline', 'confirm') AS wants,
    IIF(${isConfirmedByEmailSql(sql`listing.action_id`, sql`listing.account_id`)}, 'email', NULL) AS confirmBy,
    COALESCE(listing.venue_order_id, listing.order_id) AS id, listing.hash_name AS hashName,
    listing.local_id AS localId, ${ITEM}, told.buyer_price_cents AS buyerPriceCents,
    listing.price_cents AS receiveCents, COALESCE(listing.currency, ${walletCurrencySql(sql`listing`)}) AS currency,
    ${firstSeenAtSql(sql`listing`)} AS waitingSince, ${lastSeenSql(sql`listing`)},
    command.id AS commandId, command.authority
  FROM venue_order AS listing INDEXED BY order_state_page
  LEFT JOIN steam_order AS told
    ON told.account_id = listing.account_id AND told.order_id = listing.order_id
  LEFT JOIN item ON item.local_id = listing.local_id AND item.account_id = listing.account_id
  LEFT JOIN work_step AS hop ON hop.action_id = listing.action_id
  LEFT JOIN command ON command.id = hop.command_id
  WHERE listing.account_id = ? AND listing.state = 'PENDING_EXTERNAL' AND listing.venue = 'steam'
    AND listing.side = 'SELL' AND listing.gone_obs IS NULL
`;

// The desk has sent the offer, or CSFloat names it as the sale's. CSFloat gives an unconfirmed offer
// an hour, and the sale a time of its own.
const SALE_FAILS_AT = sql`
  SELECT MIN(
    strftime('%Y-%m-%dT%H:%M:%fZ', offer.created_at, '+1 hour'),
    COALESCE(told.data_json ->> '$.deadlineAt', '9')
  )
  FROM (
    SELECT hop.target_id AS trade_id FROM work_step AS hop INDEXED BY work_step_offer
    WHERE hop.account_id = offer.account_id AND hop.offer_id = offer.offer_id
      AND hop.kind = 'CSFLOAT_SEND'
    UNION ALL
    SELECT trade_id FROM csfloat_trade INDEXED BY csfloat_trade_offer
    WHERE account_id = offer.account_id AND offer_id = offer.offer_id
  ) AS sale
  LEFT JOIN csfloat_trade AS told
    ON told.account_id = offer.account_id AND told.trade_id = sale.trade_id
  LIMIT 1
`;

/**
 * The parentheses make the SELECT a single value, so it can stand where SELL_LISTINGS passes a
 * plain column. When no step is known to have sent the offer, the value is NULL.
 */
const SENDING_ACTION = sql`(${sendingHopSql(sql`hop.action_id`)})`;

/**
 * An offer made at 12:00 for a sale due at 12:30 has saleFailsAt 12:30, the lesser of the deadline
 * and 13:00. If CSFloat gave no deadline, '9' stands in, which sorts after a year such as 2026, so
 * the hour decides. An offer that belongs to no sale finds no row there and gets null, and so does
 * not count as urgent for that reason. The items are missing here on purpose of shape: one offer
 * is one row, and givenIn adds them.
 */
const TRADE_OFFERS = sql`
  SELECT offer.account_id AS accountId, offer.offer_id AS id,
    IIF(${isOfferTakenBackSql}, 'decline', 'confirm') AS wants,
    IIF(${isConfirmedByEmailSql(SENDING_ACTION, sql`offer.account_id`)}, 'email', NULL) AS confirmBy,
    offer.counterparty_steam_id64 AS counterparty, offer.expires_at AS expiresAt,
    (${SALE_FAILS_AT}) AS saleFailsAt,
    ${firstSeenAtSql(sql`offer`)} AS waitingSince, ${lastSeenSql(sql`offer`)},
    command.id AS commandId, command.authority
  FROM trade_offer AS offer INDEXED BY trade_offer_open
  LEFT JOIN command ON command.id = (${sendingHopSql(sql`hop.command_id`)})
  WHERE offer.account_id = ? AND offer.status = 'PENDING_CONFIRMATION' AND offer.direction = 'SENT'
`;

// What the desk itself is delivering waits for nobody, nor does what it may have sent: a second offer
// would go out for the same item. To accept a sale sends nothing yet, and once its offer has ended, it
// is its seller's. CSFloat tells the state of the sale's offer by Steam's numbers: 2 open, 3 accepted,
// 9 to be confirmed, 11 held. What the desk sees of the offer is newer.
const CSFLOAT_SALES = sql`
  SELECT sale.account_id AS accountId, sale.trade_id AS id,
    IIF(sale.state_word = 'queued', 'accept', 'send') AS wants,
    sale.data_json ->> '$.listing.item.marketHashName' AS hashName, sale.local_id AS localId, ${ITEM},
    sale.data_json ->> '$.listing.priceCents' AS buyerPriceCents,
    ${String(CSFLOAT_CURRENCY) as Sql} AS currency, sale.data_json ->> '$.createdAt' AS waitingSince,
    sale.data_json ->> '$.deadlineAt' AS saleFailsAt, seen.finished_at AS observedAt,
    NULL AS commandId, NULL AS authority
  FROM (
    SELECT * FROM csfloat_trade INDEXED BY csfloat_trade_open
    WHERE account_id = ? AND ${csfloatOpenSaleSql} AND NOT ${csfloatTradeSettledSql}
  ) AS sale
  JOIN account AS seller ON seller.id = sale.account_id AND seller.steam_id64 = sale.seller_steam_id
  JOIN observation AS seen ON seen.id = sale.observation_id
  LEFT JOIN item ON item.local_id = sale.local_id AND item.account_id = sale.account_id
  WHERE sale.data_json ->> '$.isCancelAsked' IS NOT TRUE
    AND (
      IFNULL(sale.data_json ->> '$.offerState', 0) NOT IN (2, 3, 9, 11)
      OR EXISTS (
        SELECT 1 FROM trade_offer AS ended
        WHERE ended.account_id = sale.account_id AND ended.offer_id = sale.offer_id
          AND ended.status NOT IN (
            'ACTIVE', 'PENDING_CONFIRMATION', 'ESCROW', 'ACCEPTED', 'UNKNOWN'
          )
      )
    )
    AND NOT EXISTS (
      SELECT 1 FROM work_step AS hop INDEXED BY work_step_target
      WHERE hop.account_id = sale.account_id AND hop.kind IN ('CSFLOAT_ACCEPT', 'CSFLOAT_SEND')
        AND hop.target_id = sale.trade_id AND hop.state IN ${openStepStatesSql}
        AND (hop.kind = 'CSFLOAT_SEND' OR sale.state_word = 'queued')
        AND (
          hop.reason IS NULL
          OR hop.state <> 'QUEUED' AND NOT EXISTS (
            SELECT 1 FROM trade_offer AS ended
            WHERE ended.account_id = hop.account_id AND ended.offer_id = hop.offer_id
          )
        )
    )
    AND NOT EXISTS (
      SELECT 1 FROM trade_offer AS offer
      WHERE offer.account_id = sale.account_id
        AND offer.status IN ('ACTIVE', 'PENDING_CONFIRMATION', 'ESCROW', 'ACCEPTED')
        AND (offer.offer_id = sale.offer_id OR offer.offer_id IN (
          SELECT hop.offer_id FROM work_step AS hop INDEXED BY work_step_target
          WHERE hop.account_id = sale.account_id AND hop.kind = 'CSFLOAT_SEND'
            AND hop.target_id = sale.trade_id
        ) OR (
          -- Sent by hand: nobody may have told CSFloat of it.
          sale.state_word = 'pending' AND offer.direction = 'SENT'
          AND offer.counterparty_steam_id64 = sale.data_json ->> '$.buyerSteamId'
          AND offer.offer_id IN (
            SELECT offer_id FROM trade_line INDEXED BY trade_line_asset
            WHERE account_id = sale.account_id AND side = 'GIVE'
              AND asset_id = COALESCE(item.asset_id, sale.asset_id)
          )
        ))
    )
`;

// The item is the one that the line names; failing that, the one that has the line's asset.
const GIVEN_LINES = sql`
  SELECT line.asset_id AS assetId, ${tradedNameSql} AS hashName, item.local_id AS localId,
    ${ITEM}
  FROM trade_line AS line
  LEFT JOIN item ON item.account_id = line.account_id AND item.local_id = COALESCE(
    (
      SELECT named.local_id FROM item AS named
      WHERE named.account_id = line.account_id AND named.local_id = line.local_id
    ),
    (
      SELECT held.local_id FROM item AS held
      WHERE held.account_id = line.account_id AND held.asset_id = line.asset_id
    )
  )
  WHERE line.account_id = ? AND line.offer_id = ? AND line.side = 'GIVE'
  ORDER BY line.line_key
`;

/**
 * Names just the columns that givenIn handles itself. The others of ITEM, such as the paint and
 * the wear, are in the row as well and reach the result through the spread.
 */
type GivenLine = Pick<WaitingThing, 'hashName' | 'localId' | 'matchKey'> & { assetId: string };

/** What an offer gives: its first line, and how many lines of how many kinds there are. */
function givenIn(record: RecordConnection, { accountId, id }: Told): Partial<WaitingThing> {
  // The account is bound before the offer, as in the query, and both are strings, so a swap would
  // compile. The order by line_key makes the first line the same one at each reading.
  const lines = record.statement<[string, string], GivenLine>(GIVEN_LINES).all(accountId, id);
  // A line without an item has an empty matchKey and is told apart by its asset; otherwise all
  // such lines would melt into one kind. Three items with the key 7:12:4: and one unknown asset
  // make two kinds.
  const kinds = new Set(lines.map(({ matchKey, assetId }) => matchKey || `asset:${assetId}`));
  // Lines are counted, four in that example, and the query does not read a line's quantity.
  const counts = { items: lines.length, distinctItems: kinds.size };
  const [first] = lines;
  // With no lines stored the counts are 0 and 0, which replace the defaults of 1, while the item's
  // fields keep the empty defaults of the offer's row.
  if (first === undefined) return counts;
  // The asset is taken out so that it does not travel on into the answer, where WaitingThing has
  // no such field.
  const { assetId: _assetId, hashName, ...item } = first;
  // The name is given only when no item was found, since localId already points to the item
  // otherwise. If the item is deleted later, the name of the line comes back in its place.
  return { ...item, hashName: item.localId === null ? hashName : null, ...counts };
}

/**
 * Steam's answer may hold the id as a number, and a WaitingThing's id is text, so 55 becomes '55'.
 * A missing id stays NULL through the cast, which the last condition of BUY_ORDERS relies on.
 */
const CONFIRMATION_ID = sql`
  CAST(asked.response_ref ->> '$.confirmation.confirmation_id' AS TEXT)
`;

/**
 * The id is that of the confirmation and not of the order, so actionId is selected too, to lead
 * back to the order. An answer that names no confirmation leaves its order out, even if the action
 * awaits one. Both times are the end of the latest attempt, because it is that answer, and no
 * walk, that tells of the confirmation.
 */
const BUY_ORDERS = sql`
  SELECT action.account_id AS accountId, ${CONFIRMATION_ID} AS id,
    placed.hash_name AS hashName, placed.price_cents AS buyerPriceCents,
    action.params_json ->> '$.request.currency' AS currency, placed.quantity AS items,
    asked.finished_at AS waitingSince, asked.finished_at AS observedAt, command.id AS commandId,
    command.authority, action.id AS actionId
  FROM action INDEXED BY action_ready
  JOIN attempt AS asked ON asked.rowid = (${LATEST_ATTEMPT})
  JOIN venue_order AS placed
    ON placed.account_id = action.account_id AND placed.action_id = action.id
  LEFT JOIN work_step AS hop ON hop.action_id = action.id
  LEFT JOIN command ON command.id = hop.command_id
  WHERE action.account_id = ? AND action.state = 'READY' AND action.kind = 'CREATE_BUY_ORDER'
    AND action.resolution = 'AWAITING_CONFIRMATION' AND ${CONFIRMATION_ID} IS NOT NULL
`;

// One that was taken back stays a press away on the phone until Steam has forgotten it.
const PRICE_CHANGES = sql`
  SELECT change.account_id AS accountId, change.target_id AS id, change.id AS stepId,
    IIF(
      action.resolution = 'DISCARD_SENT' OR ${isTakenBackSql(sql`command`)} OR change.deadline_at <= ?,
      'decline', 'confirm'
    ) AS wants,
    listing.hash_name AS hashName, item.local_id AS localId, ${ITEM},
    change.params_json ->> '$.priceReceiveCents' AS receiveCents,
    change.params_json ->> '$.currency' AS currency,
    told.buyer_price_cents AS currentBuyerPriceCents, listing.price_cents AS currentReceiveCents,
    asked.finished_at AS waitingSince,
    IIF(${isConfirmedByEmailSql(sql`action.id`, sql`action.account_id`)}, 'email', 'phone') AS confirmBy,
    change.deadline_at AS expiresAt, ${lastSeenSql(sql`listing`)}, command.id AS commandId,
    command.authority
  FROM work_step AS change INDEXED BY work_step_account_state
  JOIN action ON action.id = change.action_id
  JOIN command ON command.id = change.command_id
  JOIN attempt AS asked ON asked.rowid = (${LATEST_ATTEMPT})
  LEFT JOIN venue_order AS listing
    ON listing.account_id = change.account_id AND listing.venue = 'steam'
      AND listing.venue_order_id = change.target_id
  LEFT JOIN steam_order AS told
    ON told.account_id = listing.account_id AND told.order_id = listing.order_id
  LEFT JOIN item ON item.local_id = change.local_id AND item.account_id = change.account_id
  WHERE change.account_id = ? AND change.state IN ${openStepStatesSql}
    AND change.kind = 'EDIT_PRICE' AND change.target_id IS NOT NULL
    AND action.state = 'AWAITING_OBSERVATION'
    AND action.resolution IN ('AWAITING_CONFIRMATION', 'DISCARD_SENT')
`;

/** Everything of the account that the person has to confirm to Steam, to decline there or to send. */
export function waitingThings(
  record: RecordConnection,
  accountId: string,
  now: string,
): WaitingThing[] {
  // The row is spread last, so a selected column replaces its default even when it is NULL. This
  // fits the queries that bind the account alone; PRICE_CHANGES also needs the time and goes its
  // own way below.
  const told = (kind: WaitingRow['kind'], query: Sql) =>
    record
      .statement<[string], Told>(query)
      .all(accountId)
      .map((row): WaitingThing => ({ ...NOTHING_MORE, kind, ...row }));
  // Read once for the account and shared by all its price changes.
  const wallet = latestWalletTerms(record, accountId);
  // The step keeps only what the seller is to receive, so what the buyer would pay is worked out
  // here. In the tests 1000 received becomes 1150 paid.
  const priceChange = (row: Told): WaitingThing => {
    const { receiveCents = null, waitingSince, currency } = row;
    // The terms are asked for the time at which Steam answered the change, not for now. Without
    // such a time the start of 1970 is passed, so that the argument is still a date.
    const terms = feeTermsFor(wallet, waitingSince ?? new Date(0).toISOString(), currency);
    return {
      ...NOTHING_MORE,
      kind: 'LISTING_PRICE_CHANGE',
      ...row,
      buyerPriceCents: receiveCents === null ? null : buyerPaysFor('steam', receiveCents, terms),
    };
  };
  // PRICE_CHANGES binds now first, because its deadline check stands in the SELECT list, ahead of
  // the account in the WHERE clause. One listing can appear twice, for itself and for a change of
  // its price, under the same id, so kind and stepId are needed to tell them apart. A sale whose
  // known offer awaits confirmation is left out by CSFLOAT_SALES and appears as the offer alone.
  return [
    ...told('SELL_LISTING', SELL_LISTINGS),
    ...told('TRADE_OFFER', TRADE_OFFERS).map((offer) => ({ ...offer, ...givenIn(record, offer) })),
    ...told('BUY_ORDER', BUY_ORDERS),
    ...told('CSFLOAT_SALE', CSFLOAT_SALES),
    ...record.statement<[string, string], Told>(PRICE_CHANGES).all(now, accountId).map(priceChange),
  ];
}
