import type { RecordConnection } from '#engine/db/connection.ts';
import { touch } from '#engine/db/reads/revisions.ts';
import { type OfferStatus, sqlList } from '#engine/db/schema/alphabets.ts';
import { sql } from '#engine/db/sql.ts';
import type { Fields } from '#shared/json.ts';
import { addStatusEvent } from './status-events.ts';

export interface TradeOfferRow {
  account_id: string;
  offer_id: string;
  trade_id: string | null;
  counterparty_steam_id64: string;
  direction: 'SENT' | 'RECEIVED';
  state_code: number;
  status: OfferStatus;
  confirmation_method: number | null;
  escrow_until: string | null;
  expires_at: string | null;
  created_at: string;
  updated_at: string;
  first_seen_obs: number;
  last_seen_obs: number;
  message: string | null;
  settlement_date: string | null;
}

/** An offer as one walk showed it. */
export type ObservedOffer = Omit<TradeOfferRow, 'first_seen_obs' | 'last_seen_obs' | 'status'> & {
  observation_id: number;
};

const STATUS_OF_CODE: Readonly<Record<number, OfferStatus>> = {
  1: 'INVALID',
  2: 'ACTIVE',
  3: 'ACCEPTED',
  4: 'COUNTERED',
  5: 'EXPIRED',
  6: 'CANCELLED',
  7: 'DECLINED',
  8: 'INVALID_ITEMS',
  9: 'PENDING_CONFIRMATION',
  10: 'CANCELLED_BY_SECOND_FACTOR',
  11: 'ESCROW',
};

function offerStatusOf(stateCode: number): OfferStatus {
  return STATUS_OF_CODE[stateCode] ?? 'UNKNOWN';
}

/**
 * An offer in one of these may still move its items. A countered one may not: the counter-offer
 * is an offer of its own, and holds its items itself.
 */
const openOfferStatuses: readonly OfferStatus[] = [
  'ACTIVE',
  'PENDING_CONFIRMATION',
  'ESCROW',
  'ACCEPTED',
  'UNKNOWN',
];

/** What somebody asks for is not promised before the trader agrees, on Steam or by the desk. */
const isAgreedToSql = sql`(
  offer.direction = 'SENT' OR offer.status <> 'ACTIVE' OR EXISTS (
    SELECT 1 FROM work_step AS reply INDEXED BY work_step_offer
    WHERE reply.account_id = offer.account_id AND reply.offer_id = offer.offer_id
      AND reply.kind = 'ACCEPT' AND reply.state IN ('SENT', 'AWAITING_OBSERVATION', 'RETRYING')
  )
)`;

/** Steam forgets an offer some time after its end, and no walk would ever say how it ended. */
const offerHasTimeSql = sql`(
  COALESCE(offer.escrow_until, offer.expires_at, @now) >= @now
)`;

/** An `offer` by which the account may still lose what it gives, at the time `@now`. */
export const holdingOfferSql = sql`
  offer.status IN (${sqlList(openOfferStatuses)}) AND ${isAgreedToSql} AND ${offerHasTimeSql}
  AND NOT EXISTS (
    SELECT 1 FROM work_step AS hop
    WHERE hop.account_id = offer.account_id AND hop.offer_id = offer.offer_id
      AND hop.kind = 'SEND' AND hop.state = 'DONE'
  )
  AND NOT EXISTS (
    SELECT 1 FROM executed_trade AS trade
    WHERE trade.account_id = offer.account_id AND trade.trade_id = offer.trade_id
      AND trade.status IN ('COMPLETE', 'REVERSED', 'ROLLED_BACK', 'FAILED')
  )
`;

/** An offer that nobody answers runs out. */
export const OFFER_LASTS_MS = 14 * 86_400_000;

/** Steam's state codes after which an offer can never move its items. */
export const endedOfferStateCodes: readonly number[] = [1, 4, 5, 6, 7, 8, 10];

export const confirmationFlags = [
  'needs_mobile_confirmation',
  'needs_mobile_app_confirmation',
  'needs_email_confirmation',
] as const;

/** Whether Steam answered a request about an offer by asking the person to confirm it. */
export function asksForConfirmation(answer: Fields): boolean {
  return confirmationFlags.some((flag) => answer[flag] === true);
}

const OFFER = sql`SELECT * FROM trade_offer WHERE account_id = ? AND offer_id = ?`;

export function tradeOffer(
  record: RecordConnection,
  accountId: string,
  offerId: string,
): TradeOfferRow | undefined {
  return record.statement<[string, string], TradeOfferRow>(OFFER).get(accountId, offerId);
}

const OFFERS_SAYING = sql`
  SELECT * FROM trade_offer WHERE account_id = ? AND message = ? AND direction = 'SENT'
`;

/** The offers that the account itself has sent with this message. */
export function offersSaying(
  record: RecordConnection,
  accountId: string,
  message: string,
): TradeOfferRow[] {
  return record.statement<[string, string], TradeOfferRow>(OFFERS_SAYING).all(accountId, message);
}

/** An `offer` that its recipient may still accept, now or once its sender has confirmed it. */
export const liveSentOfferSql = sql`
  offer.status IN ('ACTIVE', 'PENDING_CONFIRMATION') AND offer.direction = 'SENT'
  AND ${offerHasTimeSql}
`;

const LIVE_SENT_OFFERS = sql`
  SELECT * FROM trade_offer AS offer WHERE account_id = @accountId AND ${liveSentOfferSql}
`;

/** What Steam counts against the number of offers that an account may have out. */
export function liveSentOffers(record: RecordConnection, accountId: string): TradeOfferRow[] {
  return record
    .statement<[object], TradeOfferRow>(LIVE_SENT_OFFERS)
    .all({ accountId, now: record.now() });
}

const UPSERT_OFFER = sql`
  INSERT INTO trade_offer (
    account_id, offer_id, trade_id, counterparty_steam_id64, direction, state_code, status,
    confirmation_method, escrow_until, expires_at, created_at, updated_at, first_seen_obs,
    last_seen_obs, message, settlement_date
  ) VALUES (
    @account_id, @offer_id, @trade_id, @counterparty_steam_id64, @direction, @state_code, @status,
    @confirmation_method, @escrow_until, @expires_at, @created_at, @updated_at, @observation_id,
    @observation_id, @message, @settlement_date
  )
  ON CONFLICT (account_id, offer_id) DO UPDATE SET
    trade_id = COALESCE(excluded.trade_id, trade_id),
    counterparty_steam_id64 = excluded.counterparty_steam_id64,
    direction = excluded.direction,
    state_code = excluded.state_code,
    status = excluded.status,
    confirmation_method = excluded.confirmation_method,
    escrow_until = excluded.escrow_until,
    expires_at = excluded.expires_at,
    updated_at = excluded.updated_at,
    last_seen_obs = excluded.last_seen_obs,
    message = excluded.message,
    settlement_date = COALESCE(excluded.settlement_date, settlement_date)
`;

/** Stores an offer as a walk showed it, and says whether that was news. */
export function upsertTradeOffer(
  record: RecordConnection,
  offer: ObservedOffer,
): { changed: boolean } {
  const { account_id, offer_id, state_code, updated_at } = offer;
  const status = offerStatusOf(state_code);
  return record.transaction(() => {
    const known = tradeOffer(record, account_id, offer_id);
    record.statement(UPSERT_OFFER).run({ ...offer, status });
    touch(record, account_id, 'trade_offer');
    const changed = known?.state_code !== state_code || known.updated_at !== updated_at;
    if (changed) {
      addStatusEvent(record, {
        account_id,
        event_key: `offer:${offer_id}:${state_code}:${updated_at}`,
        offer_id,
        trade_id: offer.trade_id,
        state_code,
        status,
        occurred_at: updated_at,
        observation_id: offer.observation_id,
      });
    }
    return { changed };
  });
}
