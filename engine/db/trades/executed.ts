import type { RecordConnection } from '#engine/db/connection.ts';
import { later } from '#engine/db/instants.ts';
import { touch } from '#engine/db/reads/revisions.ts';
import type { TradeStatus } from '#engine/db/schema/alphabets.ts';
import { sql } from '#engine/db/sql.ts';
import { addStatusEvent } from './status-events.ts';

export interface ExecutedTradeRow {
  account_id: string;
  trade_id: string;
  offer_id: string | null;
  counterparty_steam_id64: string;
  status_code: number;
  status: TradeStatus;
  initiated_at: string;
  updated_at: string | null;
  settled_at: string | null;
  reverses_trade_id: string | null;
  first_seen_obs: number;
  last_seen_obs: number;
}

/** A trade of the history as one walk showed it. */
export type ObservedTrade = Omit<
  ExecutedTradeRow,
  'first_seen_obs' | 'last_seen_obs' | 'status'
> & { observation_id: number };

const STATUS_OF_CODE: readonly TradeStatus[] = [
  'PENDING',
  'PENDING',
  'PENDING',
  'COMPLETE',
  'FAILED',
  'ROLLED_BACK',
  'ROLLED_BACK',
  'ROLLED_BACK',
  'FAILED',
  'FAILED',
  'ESCROW',
  'ROLLED_BACK',
  'REVERSED',
];

export function tradeStatusOf(statusCode: number): TradeStatus {
  return STATUS_OF_CODE[statusCode] ?? 'UNKNOWN';
}

const TRADE = sql`SELECT * FROM executed_trade WHERE account_id = ? AND trade_id = ?`;

export function executedTrade(
  record: RecordConnection,
  accountId: string,
  tradeId: string,
): ExecutedTradeRow | undefined {
  return record.statement<[string, string], ExecutedTradeRow>(TRADE).get(accountId, tradeId);
}

const PROTECTED_MS = 7 * 86_400_000;

/** Until then either side may take the trade back, and what came by it can only lie there. */
export function protectedUntil({ settled_at, initiated_at }: ExecutedTradeRow): string {
  return settled_at ?? later(initiated_at, PROTECTED_MS);
}

const UPSERT_TRADE = sql`
  INSERT INTO executed_trade (
    account_id, trade_id, offer_id, counterparty_steam_id64, status_code, status, initiated_at,
    updated_at, settled_at, reverses_trade_id, first_seen_obs, last_seen_obs
  ) VALUES (
    @account_id, @trade_id, @offer_id, @counterparty_steam_id64, @status_code, @status,
    @initiated_at, @updated_at, @settled_at, @reverses_trade_id, @observation_id, @observation_id
  )
  ON CONFLICT (account_id, trade_id) DO UPDATE SET
    offer_id = COALESCE(excluded.offer_id, offer_id),
    status_code = excluded.status_code,
    status = excluded.status,
    updated_at = COALESCE(excluded.updated_at, updated_at),
    settled_at = COALESCE(excluded.settled_at, settled_at),
    reverses_trade_id = COALESCE(excluded.reverses_trade_id, reverses_trade_id),
    last_seen_obs = excluded.last_seen_obs
`;

/** Stores a trade of the history, and says whether its status was news. */
export function upsertExecutedTrade(
  record: RecordConnection,
  trade: ObservedTrade,
): { changed: boolean } {
  const { account_id, trade_id, status_code } = trade;
  const status = tradeStatusOf(status_code);
  return record.transaction(() => {
    const known = executedTrade(record, account_id, trade_id);
    record.statement(UPSERT_TRADE).run({ ...trade, status });
    touch(record, account_id, 'executed_trade');
    const changed = known?.status_code !== status_code;
    if (changed) {
      addStatusEvent(record, {
        account_id,
        event_key: `trade:${trade_id}:${status_code}`,
        offer_id: trade.offer_id,
        trade_id,
        state_code: status_code,
        status,
        occurred_at: trade.updated_at ?? trade.initiated_at,
        observation_id: trade.observation_id,
      });
    }
    return { changed };
  });
}
