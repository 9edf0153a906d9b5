import type { RecordConnection } from '#engine/db/connection.ts';
import { later } from '#engine/db/instants.ts';
import { addEvent } from '#engine/db/reads/events.ts';
import { sql } from '#engine/db/sql.ts';

const DAY_S = 86_400;
/** So long nobody asks again for an account that Steam holds nothing of. */
const UNHELD_MS = 10 * 60_000;

// Steam tells it only of a trade with somebody: with another own account, or with a buyer.
const SEEN = sql`
  SELECT seconds FROM (
    SELECT hold.my_seconds AS seconds, read.started_at AS at FROM transfer_hold AS hold
    JOIN observation AS read ON read.id = hold.observation_id
    WHERE hold.account_id = @accountId
    UNION ALL
    SELECT hold.their_seconds, read.started_at FROM transfer_hold AS hold
    JOIN observation AS read ON read.id = hold.observation_id
    WHERE hold.destination_account_id = @accountId
    UNION ALL
    SELECT payload_json ->> '$.seconds', at FROM event INDEXED BY event_kind
    WHERE account_id = @accountId AND kind = 'steam-trade-hold' AND at >= @since
  )
  -- What is dated ahead of now was seen before the clock was set back.
  WHERE at BETWEEN @since AND @until ORDER BY at > @now, at DESC LIMIT 1
`;

/** For how long Steam holds what the account gives. It may end on any day, so a look speaks for one. */
function ownHoldSeconds(record: RecordConnection, accountId: string, now: string): number {
  const since = later(now, -DAY_S * 1000);
  const until = later(now, DAY_S * 1000);
  return (
    record.statement<[object], number>(SEEN).pluck().get({ accountId, since, now, until }) ?? 0
  );
}

/** Whether Steam has lately told that it holds nothing. Each press would cost it two requests to hear that again. */
export function isKnownUnheld(record: RecordConnection, accountId: string, now: string): boolean {
  const about = { accountId, since: later(now, -UNHELD_MS), now, until: now };
  return record.statement<[object], number>(SEEN).pluck().get(about) === 0;
}

/** Notes the account's own hold as a look at a trade has shown it. */
export function noteOwnHold(
  record: RecordConnection,
  accountId: string,
  seconds: number,
  now: string,
  tradeId?: string,
): void {
  // A look speaks for a day, so one that still shows the hold is noted too.
  if (seconds === 0 && isKnownUnheld(record, accountId, now)) return;
  addEvent(record, accountId, 'steam-trade-hold', { seconds, tradeId }, now);
}

const OTHER_ACCOUNT = sql`
  SELECT steam_id64 AS steamId64, trade_token AS token FROM account
  WHERE id <> ? AND trade_token IS NOT NULL ORDER BY id LIMIT 1
`;

/** Another own account by whose link Steam can be asked for the hold. */
export function holdPartner(
  record: RecordConnection,
  accountId: string,
): { steamId64: string; token: string } | undefined {
  return record
    .statement<[string], { steamId64: string; token: string }>(OTHER_ACCOUNT)
    .get(accountId);
}

const MET_BY = sql`
  SELECT payload_json ->> '$.tradeId' AS tradeId FROM event INDEXED BY event_kind
  WHERE account_id = ? AND kind = 'steam-trade-hold' AND tradeId IS NOT NULL
    AND payload_json ->> '$.seconds' > 0
  ORDER BY at DESC LIMIT 1
`;

/** The CSFloat sale whose delivery last met the hold. */
export function saleThatMetHold(record: RecordConnection, accountId: string): string | undefined {
  return record.statement<[string], string>(MET_BY).pluck().get(accountId);
}

/** Why nothing should be sold on CSFloat: its buyers do not wait until Steam lets an item go. */
export function ownHoldRefusal(
  record: RecordConnection,
  accountId: string,
  now: string,
): string | null {
  const days = Math.ceil(ownHoldSeconds(record, accountId, now) / DAY_S);
  if (days === 0) return null;
  return `Steam holds what this account sends for ${days} ${days === 1 ? 'day' : 'days'}, as its phone authenticator is off, new or on a new phone, so a CSFloat sale would fail`;
}
