import type { RecordConnection } from '#engine/db/connection.ts';
import { latestCompleteObservation, observation } from '#engine/db/reads/observations.ts';
import { sql } from '#engine/db/sql.ts';
import { liveSentOfferSql } from '#engine/db/trades/offers.ts';
import { isReadAfter } from './buy-order-endings.ts';
import { csfloatUntoldSaleSql } from './words.ts';

// Its owner may have accepted a sale on CSFloat's own page, and sent its item from there.
const LAST_SIGN = sql`
  SELECT MAX(sign) FROM (
    SELECT end_evidence AS sign FROM venue_order INDEXED BY order_sale_untold
    WHERE account_id = @accountId AND ${csfloatUntoldSaleSql}
    UNION ALL
    SELECT offer.first_seen_obs
    FROM venue_order AS o INDEXED BY order_state_page
    CROSS JOIN trade_line AS line INDEXED BY trade_line_asset
      ON line.account_id = o.account_id AND line.asset_id = o.asset_id AND line.side = 'GIVE'
    CROSS JOIN trade_offer AS offer
      ON offer.account_id = line.account_id AND offer.offer_id = line.offer_id
    WHERE o.account_id = @accountId AND o.state = 'OPEN' AND o.venue = 'csfloat'
      AND o.side = 'SELL' AND ${liveSentOfferSql}
  )
`;

/**
 * After which instant the sales must be read: when a listing was last seen to be sold, or its item to lie in
 * an offer that was sent. Its trader has an hour to confirm it. Null once they were read.
 */
export function lookForUntoldSale(
  record: RecordConnection,
  accountId: string,
  now: string,
): string | null {
  const about = { accountId, now };
  const signId = record.statement<[object], number | null>(LAST_SIGN).pluck().get(about);
  const sign = observation(record, accountId, signId);
  if (sign === undefined) return null;
  const sales = latestCompleteObservation(record, accountId, 'csfloat-trades');
  if (sales && isReadAfter(sales, sign)) return null;
  // Once the clock was set back, any read that begins now will do.
  return sign.finished_at < now ? sign.finished_at : now;
}
