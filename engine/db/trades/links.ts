import type { RecordConnection } from '#engine/db/connection.ts';
import { sql } from '#engine/db/sql.ts';
import type { HoldDurations } from '#shared/venues/steam-trades.ts';

// What an account must know of another before it sends an offer there.

const SET_TRADE_TOKEN = sql`UPDATE account SET trade_token = ?, trade_token_obs = ? WHERE id = ?`;

export function setTradeToken(
  record: RecordConnection,
  accountId: string,
  token: string,
  observationId: number,
): void {
  record.statement(SET_TRADE_TOKEN).run(token, observationId, accountId);
}

const SET_HOLD = sql`
  INSERT OR REPLACE INTO transfer_hold (
    account_id, destination_account_id, my_seconds, their_seconds, observation_id
  ) VALUES (?, ?, ?, ?, ?)
`;

export function setHold(
  record: RecordConnection,
  accountId: string,
  destinationAccountId: string,
  { mySeconds, theirSeconds }: HoldDurations,
  observationId: number,
): void {
  record
    .statement(SET_HOLD)
    .run(accountId, destinationAccountId, mySeconds, theirSeconds, observationId);
}

const FORGET_HOLD = sql`
  DELETE FROM transfer_hold WHERE account_id = ? AND destination_account_id = ?
`;

export function forgetHold(
  record: RecordConnection,
  accountId: string,
  destinationAccountId: string,
): void {
  record.statement(FORGET_HOLD).run(accountId, destinationAccountId);
}
