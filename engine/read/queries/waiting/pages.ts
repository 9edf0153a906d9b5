import type { RecordConnection } from '#engine/db/connection.ts';
import { sql } from '#engine/db/sql.ts';
import type { WaitingAnswer, WaitingRow } from '#shared/answers/work.ts';
import { lastRead } from '../coverage.ts';
import { boundResponse, distinctScopeAccounts } from '../scope.ts';
import { type WaitingThing, waitingThings } from './things.ts';

const waitingRowLimit = 500;

/** What waits for the person, the urgent first, and how lately Steam was asked about it. */
export function pageWaiting(
  record: RecordConnection,
  request: { accountIds: readonly string[] },
  now: string,
): WaitingAnswer {
  const accounts = distinctScopeAccounts(record, request.accountIds);
  const waiting = accounts.map((accountId) => waitingThings(record, accountId, now));
  const surfaces = ['steam-market', 'steam-trade-offers'] as const;
  return boundResponse({
    kind: 'page',
    rows: waiting
      .flat()
      .sort(urgentFirst)
      .slice(0, waitingRowLimit)
      .map((thing) => withConfirmation(record, thing)),
    totals: accounts.map((accountId, index) => ({
      accountId,
      things: waiting[index]?.length ?? 0,
    })),
    coverage: accounts.flatMap((accountId) =>
      surfaces.map((surface) => ({ accountId, surface, ...lastRead(record, accountId, surface) })),
    ),
  });
}

const { compare } = new Intl.Collator();

/** What costs money or a sale if it is left comes first. A listing costs nothing while it waits. */
function urgencyOf({ kind, wants, saleFailsAt }: WaitingThing): number {
  if (wants !== 'confirm' || saleFailsAt !== null) return 0;
  return kind === 'SELL_LISTING' ? 2 : 1;
}

/** Of equally urgent things the oldest. One that no walk has shown yet has no time, and comes last. */
function urgentFirst(one: WaitingThing, other: WaitingThing): number {
  return (
    urgencyOf(one) - urgencyOf(other) ||
    Number(one.waitingSince === null) - Number(other.waitingSince === null) ||
    compare(one.waitingSince ?? '', other.waitingSince ?? '') ||
    compare(one.accountId, other.accountId) ||
    compare(one.id, other.id)
  );
}

// A listing is confirmed once, and every later change of its price for itself.
const CONFIRMATION = sql`
  SELECT hop.state, COUNT(attempt.id) AS presses, MAX(attempt.started_at) AS lastPressedAt,
    hop.reason
  FROM (
    SELECT id, state, reason, action_id
    FROM work_step INDEXED BY work_step_target
    WHERE account_id = @accountId AND kind = 'CONFIRM' AND target_id = @id AND IIF(
      @stepId IS NULL,
      params_json ->> '$.target.kind' IS NOT 'LISTING_PRICE_CHANGE',
      params_json ->> '$.stepId' = @stepId
    )
    ORDER BY created_at, id LIMIT 1
  ) AS hop
  LEFT JOIN attempt ON attempt.action_id = hop.action_id
  GROUP BY hop.id
`;

function withConfirmation(
  record: RecordConnection,
  { stepId, ...thing }: WaitingThing,
): WaitingRow {
  const { accountId, id } = thing;
  const confirmation = record
    .statement<[object], NonNullable<WaitingRow['confirmation']>>(CONFIRMATION)
    .get({ accountId, id, stepId });
  return { ...thing, confirmation: confirmation ?? null };
}
