import type { RecordConnection } from '#engine/db/connection.ts';
import { type Sql, sql } from '#engine/db/sql.ts';
import { OTHER_GAME } from '#shared/venues/steam-trades.ts';
import { CS2 } from '#shared/venues/steam-web.ts';

/** From the account's point of view: what it gives, or what it receives. */
export type TradeSide = 'GIVE' | 'RECEIVE';

export interface TradeLineRow {
  account_id: string;
  line_key: string;
  trade_id: string | null;
  offer_id: string | null;
  side: TradeSide;
  app_id: number;
  context_id: string;
  /** The asset's id before the trade. */
  asset_id: string;
  /** Its id after the trade, once Steam names it. */
  new_asset_id: string | null;
  class_id: string;
  instance_id: string;
  quantity: number;
  market_hash_name: string | null;
  attributes_json: string;
  local_id: string | null;
  candidates_json: string;
  observation_id: number;
}

export function offerLineKey(line: {
  tradeId: string | null;
  offerId: string | null;
  side: TradeSide;
  assetId: string;
}): string {
  const owner = line.tradeId === null ? `offer:${line.offerId}` : `trade:${line.tradeId}`;
  return `${owner}:${line.side}:${line.assetId}`;
}

const UPSERT_LINE = sql`
  INSERT INTO trade_line (
    account_id, line_key, trade_id, offer_id, side, app_id, context_id, asset_id, new_asset_id,
    class_id, instance_id, quantity, market_hash_name, attributes_json, local_id, candidates_json,
    observation_id
  ) VALUES (
    @account_id, @line_key, @trade_id, @offer_id, @side, @app_id, @context_id, @asset_id,
    @new_asset_id, @class_id, @instance_id, @quantity, @market_hash_name, @attributes_json,
    @local_id, @candidates_json, @observation_id
  )
  ON CONFLICT (account_id, line_key) DO UPDATE SET
    trade_id = COALESCE(excluded.trade_id, trade_id),
    new_asset_id = COALESCE(excluded.new_asset_id, new_asset_id),
    market_hash_name = COALESCE(excluded.market_hash_name, market_hash_name),
    local_id = COALESCE(excluded.local_id, local_id),
    attributes_json = excluded.attributes_json,
    candidates_json = excluded.candidates_json,
    observation_id = excluded.observation_id
`;

export function upsertTradeLine(record: RecordConnection, line: TradeLineRow): void {
  record.statement(UPSERT_LINE).run(line);
}

/** What the item of a `line` is called. */
export const tradedNameSql = sql`
  IIF(
    line.app_id = ${String(CS2) as Sql}, line.market_hash_name,
    '${OTHER_GAME as Sql}' || COALESCE(NULLIF(line.market_hash_name, ''), 'unnamed item')
  )
`;

/** A stored line, and what its item is called. */
export type NamedLineRow = TradeLineRow & { name: string | null };

const NAMED_LINES = sql`SELECT line.*, ${tradedNameSql} AS name FROM trade_line AS line`;

const LINES_OF_TRADE = sql`
  ${NAMED_LINES} WHERE account_id = ? AND trade_id = ? ORDER BY side, line_key
`;

// Once the trade is done, its own lines name the offer too, and say more.
const LINES_OF_OFFER = sql`
  ${NAMED_LINES}
  WHERE account_id = ? AND offer_id = ? AND (trade_id IS NOT NULL OR NOT EXISTS (
    SELECT 1 FROM trade_line AS traded
    WHERE traded.account_id = line.account_id AND traded.asset_id = line.asset_id
      AND traded.offer_id = line.offer_id AND traded.side = line.side
      AND traded.trade_id IS NOT NULL
  ))
  ORDER BY side, line_key
`;

export function tradeLines(
  record: RecordConnection,
  accountId: string,
  of: { tradeId: string } | { offerId: string },
): NamedLineRow[] {
  return 'tradeId' in of
    ? record.statement<[string, string], NamedLineRow>(LINES_OF_TRADE).all(accountId, of.tradeId)
    : record.statement<[string, string], NamedLineRow>(LINES_OF_OFFER).all(accountId, of.offerId);
}
