import type { RecordConnection } from '#engine/db/connection.ts';
import { latestCompleteObservation } from '#engine/db/reads/observations.ts';
import { sql } from '#engine/db/sql.ts';
import { type TradeOfferRow, upsertTradeOffer } from './offers.ts';

const EXPIRED = 5;
const ACCEPTED = 3;

// The trade that an offer became is known by its items: the offer was forgotten before it named one.
const FORGOTTEN = sql`
  SELECT offer.*, (
    SELECT trade.trade_id
    FROM trade_line AS offered INDEXED BY trade_line_offer
    CROSS JOIN trade_line AS traded INDEXED BY trade_line_asset
      ON traded.account_id = offered.account_id AND traded.asset_id = offered.asset_id
        AND traded.side = offered.side
    JOIN executed_trade AS trade
      ON trade.account_id = traded.account_id AND trade.trade_id = traded.trade_id
    WHERE offered.account_id = offer.account_id AND offered.offer_id = offer.offer_id
      AND trade.counterparty_steam_id64 = offer.counterparty_steam_id64
      AND trade.initiated_at BETWEEN offer.created_at AND @endedBy
    LIMIT 1
  ) AS became
  FROM trade_offer AS offer INDEXED BY trade_offer_open
  WHERE offer.account_id = @accountId
    AND offer.status IN ('ACTIVE', 'PENDING_CONFIRMATION', 'ESCROW', 'UNKNOWN')
    AND offer.last_seen_obs < @walkId
    AND COALESCE(offer.escrow_until, offer.expires_at) < @endedBy
`;

/**
 * Steam forgets an offer some months after its end. Those that a whole walk no longer shows were
 * accepted when the history tells of their trade, and have run out when it does not.
 */
export function endForgottenOffers(
  record: RecordConnection,
  accountId: string,
  walkId: number,
): void {
  const history = latestCompleteObservation(record, accountId, 'steam-trade-history');
  if (history === undefined) return;
  const forgotten = record
    .statement<[object], TradeOfferRow & { became: string | null }>(FORGOTTEN)
    .all({ accountId, walkId, endedBy: history.started_at });
  for (const { became, ...offer } of forgotten) {
    const isTraded = became !== null || offer.status === 'ESCROW';
    upsertTradeOffer(record, {
      ...offer,
      trade_id: became ?? offer.trade_id,
      state_code: isTraded ? ACCEPTED : EXPIRED,
      updated_at: offer.escrow_until ?? offer.expires_at ?? offer.updated_at,
      observation_id: walkId,
    });
  }
}
