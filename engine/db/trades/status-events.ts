import type { RecordConnection } from '#engine/db/connection.ts';
import type { TradeEventStatus } from '#engine/db/schema/alphabets.ts';
import { sql } from '#engine/db/sql.ts';

interface TradeStatusEventRow {
  account_id: string;
  event_key: string;
  offer_id: string | null;
  trade_id: string | null;
  state_code: number;
  status: TradeEventStatus;
  occurred_at: string;
  observation_id: number;
}

const ADD_EVENT = sql`
  INSERT INTO trade_status_event (
    account_id, event_key, offer_id, trade_id, state_code, status, occurred_at, observation_id
  ) VALUES (
    @account_id, @event_key, @offer_id, @trade_id, @state_code, @status, @occurred_at,
    @observation_id
  )
  ON CONFLICT (account_id, event_key) DO NOTHING
`;

/** Remembers a state that an offer or a trade was seen to take. Each is written once. */
export function addStatusEvent(record: RecordConnection, event: TradeStatusEventRow): void {
  record.statement(ADD_EVENT).run(event);
}
