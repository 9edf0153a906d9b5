import type { RecordConnection } from '#engine/db/connection.ts';
import type { ObservationRow } from '#engine/db/reads/observations.ts';
import { type Sql, sql } from '#engine/db/sql.ts';
import type { ActionRow } from '#engine/db/work/actions.ts';
import { latestAttempt } from '#engine/db/work/attempts.ts';
import { marketShowsBy, observationWatermark } from '#engine/db/work/evidence.ts';
import { isTimeYet } from '#shared/instants.ts';
import { HISTORY_TELLS_WITHIN_MS } from './market-history.ts';

/** The first complete walk of the market after an instant; one without the order has missed it. */
export const missedSql = (what: Sql, instant: Sql) => sql`
  SELECT ${what} FROM observation INDEXED BY observation_account_surface
  WHERE account_id = @account_id AND surface = 'steam-market' AND id > @watermark
    AND complete = 1 AND started_at > ${instant}
  ORDER BY id LIMIT 1
`;

const MISSED = missedSql(sql`id, finished_at`, sql`@answeredAt`);

/**
 * Whether a read of the history would tell of an order that came and went before the first walk of the
 * market after its request. Read too soon, it knows neither of the sale nor of the cancellation, and
 * what was bought, sold or taken off would be asked for a second time.
 */
export function wouldTellOfUnseen(
  record: RecordConnection,
  history: ObservationRow,
  request: ActionRow,
): boolean {
  const attempt = latestAttempt(record, request.id);
  const asked = {
    account_id: request.account_id,
    watermark: attempt ? observationWatermark(attempt) : 0,
    // What Steam never answered it may still do, and only then can the history tell of it.
    answeredAt: marketShowsBy(record, request),
  };
  const missed = record
    .statement<[object], Pick<ObservationRow, 'id' | 'finished_at'>>(MISSED)
    .get(asked);
  return (
    missed !== undefined &&
    history.id > missed.id &&
    isTimeYet(missed.finished_at, HISTORY_TELLS_WITHIN_MS, history.started_at)
  );
}
