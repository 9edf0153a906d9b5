import { account } from '#engine/db/accounts.ts';
import type { RecordConnection } from '#engine/db/connection.ts';
import { sql } from '#engine/db/sql.ts';
import { parseJsonObject } from '#engine/db/stored-json.ts';
import { executedTrade } from '#engine/db/trades/executed.ts';
import { tradeOffer } from '#engine/db/trades/offers.ts';
import type { CsfloatTrade } from '#shared/venues/csfloat.ts';
import { associate } from './identity.ts';
import { publishContract } from './publishing.ts';
import { csfloatOpenSaleSql } from './words.ts';

export interface CsfloatTradeRow {
  account_id: string;
  trade_id: string;
  listing_id: string;
  asset_id: string;
  local_id: string | null;
  /** CSFloat's own word: queued, pending, verified, failed or cancelled. */
  state_word: string;
  seller_steam_id: string;
  data_json: string;
  observation_id: number;
  offer_id: string | null;
}

const TRADE = sql`SELECT * FROM csfloat_trade WHERE account_id = ? AND trade_id = ?`;

export function csfloatTrade(
  record: RecordConnection,
  accountId: string,
  tradeId: string,
): CsfloatTradeRow | undefined {
  return record.statement<[string, string], CsfloatTradeRow>(TRADE).get(accountId, tradeId);
}

const OPEN_TRADES = sql`
  SELECT trade_id FROM csfloat_trade INDEXED BY csfloat_trade_open
  WHERE account_id = ? AND ${csfloatOpenSaleSql} AND state_word IN ('queued', 'pending')
`;

export function openTradeIds(record: RecordConnection, accountId: string): string[] {
  return record.statement<[string], string>(OPEN_TRADES).pluck().all(accountId);
}

const LAST_TRADES_READ = sql`
  SELECT started_at FROM observation INDEXED BY observation_account_surface
  WHERE account_id = ? AND surface = 'csfloat-trades' AND complete = 1 AND pages_walked >= ?
  ORDER BY id DESC LIMIT 1
`;

/** When the latest whole read began that asked for the trades of that many states. */
export function lastTradesReadAt(
  record: RecordConnection,
  accountId: string,
  states: number,
): string | undefined {
  return record
    .statement<[string, number], string>(LAST_TRADES_READ)
    .pluck()
    .get(accountId, states);
}

const PUT_TRADE = sql`
  INSERT INTO csfloat_trade (
    account_id, trade_id, listing_id, asset_id, local_id, state_word, seller_steam_id, data_json,
    observation_id, offer_id
  ) VALUES (
    @accountId, @tradeId, @listingId, @assetId, @localId, @state, @sellerSteamId, @data,
    @observationId, @offerId
  )
  ON CONFLICT (account_id, trade_id) DO UPDATE SET
    local_id = COALESCE(excluded.local_id, local_id),
    state_word = excluded.state_word,
    data_json = excluded.data_json,
    observation_id = excluded.observation_id,
    offer_id = excluded.offer_id
`;

/** Writes a trade, and for the account's own sale also the listing that it sold. */
export function publishTrade(
  record: RecordConnection,
  accountId: string,
  trade: CsfloatTrade,
  observationId: number,
): void {
  // The buyer's token opens their inventory to offers, so it is used and never kept.
  const { tradeToken: _token, listing, ...told } = trade;
  const { raw: _raw, ...stated } = listing;
  record.transaction(() => {
    record.statement(PUT_TRADE).run({
      accountId,
      tradeId: trade.tradeId,
      listingId: trade.listingId,
      assetId: listing.item.assetId,
      localId: associate(record, accountId, listing.item),
      state: trade.state,
      sellerSteamId: trade.sellerSteamId,
      data: JSON.stringify({ ...told, listing: stated }),
      observationId,
      offerId: trade.offerId,
    });
    if (account(record, accountId)?.steam_id64 === trade.sellerSteamId) {
      publishContract(record, accountId, stated, observationId);
    }
  });
}

/** "reversed" when a failed sale had already moved the item: Steam then returned it. */
export function saleEnding(
  record: RecordConnection,
  accountId: string,
  trade: Pick<CsfloatTradeRow, 'state_word' | 'data_json' | 'offer_id'>,
): 'reversed' | null {
  if (trade.state_word !== 'failed') return null;
  if (parseJsonObject(trade.data_json).offerState === 3) return 'reversed';
  const offer = trade.offer_id === null ? null : tradeOffer(record, accountId, trade.offer_id);
  if (!offer) return null;
  const moved = offer.trade_id === null ? null : executedTrade(record, accountId, offer.trade_id);
  return offer.status === 'ACCEPTED' || moved?.status === 'REVERSED' ? 'reversed' : null;
}
