import { noon } from '../testing.ts';
import type { ObservedTrade } from './executed.ts';
import { offerLineKey, type TradeLineRow } from './lines.ts';
import type { ObservedOffer } from './offers.ts';

type SeenBy<Row extends { observation_id: number }> = Pick<Row, 'observation_id'> & Partial<Row>;

const OF_ANNA = { account_id: 'anna', counterparty_steam_id64: '76561198000000099' };

/** An open offer of anna's to a stranger, as a walk showed it. */
export const seenOffer = (values: SeenBy<ObservedOffer>): ObservedOffer => ({
  ...OF_ANNA,
  offer_id: '77',
  trade_id: null,
  direction: 'SENT',
  state_code: 2,
  confirmation_method: null,
  escrow_until: null,
  expires_at: null,
  created_at: noon,
  updated_at: noon,
  message: null,
  settlement_date: null,
  ...values,
});

/** A trade of anna's with a stranger that is complete. */
export const seenTrade = (values: SeenBy<ObservedTrade>): ObservedTrade => ({
  ...OF_ANNA,
  trade_id: 't1',
  offer_id: null,
  status_code: 3,
  initiated_at: noon,
  updated_at: null,
  settled_at: null,
  reverses_trade_id: null,
  ...values,
});

/** One item that anna gives by that offer. */
export function seenLine(values: SeenBy<TradeLineRow>): TradeLineRow {
  const line = {
    account_id: 'anna',
    trade_id: null,
    offer_id: '77',
    side: 'GIVE' as const,
    app_id: 730,
    context_id: '2',
    asset_id: 'a1',
    new_asset_id: null,
    class_id: 'c',
    instance_id: '0',
    quantity: 1,
    market_hash_name: null,
    attributes_json: '{}',
    local_id: null,
    candidates_json: '[]',
    ...values,
  };
  const { trade_id: tradeId, offer_id: offerId, side, asset_id: assetId } = line;
  return { line_key: offerLineKey({ tradeId, offerId, side, assetId }), ...line };
}
