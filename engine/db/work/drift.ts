import type { RecordConnection } from '#engine/db/connection.ts';
import { marketRef } from '#engine/db/reads/surfaces.ts';
import type { ItemLocation } from '#engine/db/schema/alphabets.ts';
import { sql } from '#engine/db/sql.ts';
import { liveSellSql } from '../orders/orders.ts';
import type { ActionRow } from './actions.ts';
import { evidenceGrade, locationGrade } from './evidence.ts';
import { currentGoals, type GoalRow, suspendGoal } from './goals.ts';

/**
 * Puts aside the goals whose item somebody else has moved or taken off the market. Going on would
 * fight the trader.
 */
export function suspendDriftedGoals(record: RecordConnection, accountId: string): void {
  const now = record.now();
  record.transaction(() => {
    if (evidenceGrade(record, accountId, marketRef, now, true).grade === 'SATISFIED') {
      for (const goal of activeGoals(record, accountId, 'sell-listing', 'LISTED_AT')) {
        if (!listingEnded(record, goal)) continue;
        const reason = 'Listing ended outside this goal; review before relisting';
        suspendGoal(record, accountId, goal.id, reason, now);
      }
    }
    for (const wanted of ['MAIN', 'CASKET'] as const) {
      for (const goal of activeGoals(record, accountId, 'item-location', wanted)) {
        if (!itemMoved(record, goal, wanted, now)) continue;
        const reason = 'Item moved outside this goal; review before retrying';
        suspendGoal(record, accountId, goal.id, reason, now);
      }
    }
  });
}

function activeGoals(
  record: RecordConnection,
  accountId: string,
  targetKind: 'sell-listing' | 'item-location',
  intent: string,
): GoalRow[] {
  return currentGoals(record, accountId, targetKind, intent).filter(
    (goal) => goal.suspended_reason === null,
  );
}

// The listing must be one that this goal made, not one that ended before it was set. Or one
// that a command made since: the upgrade of an old record gives a goal's action to a hop and leaves
// the goal standing, which would then list again what the trader has taken off the market.
const LISTING_ENDED = sql`
  SELECT 1
  FROM venue_order AS listing
  JOIN observation AS seen ON seen.id = listing.first_seen_obs
  WHERE listing.account_id = @accountId AND listing.local_id = @localId
    AND listing.venue = 'steam' AND listing.side = 'SELL' AND listing.gone_obs IS NOT NULL
    AND EXISTS (
      SELECT 1 FROM action
      WHERE desired_id = @goalId AND kind = 'CREATE_SELL_LISTING'
        AND created_at <= seen.finished_at
      UNION ALL
      SELECT 1 FROM work_step AS hop JOIN action ON action.id = hop.action_id
      WHERE hop.account_id = @accountId AND hop.local_id = @localId
        AND action.kind = 'CREATE_SELL_LISTING'
        AND action.created_at BETWEEN @setAt AND seen.finished_at
    )
    AND NOT EXISTS (
      SELECT 1 FROM venue_order AS live
      WHERE live.account_id = @accountId AND live.local_id = @localId AND live.venue = 'steam'
        AND ${liveSellSql(sql`live`)}
    )
  LIMIT 1
`;

function listingEnded(record: RecordConnection, goal: GoalRow): boolean {
  const ended = record.statement<[object]>(LISTING_ENDED).get({
    accountId: goal.account_id,
    localId: goal.target_id,
    goalId: goal.id,
    setAt: goal.created_at,
  });
  return ended !== undefined;
}

const LAST_APPLIED = sql`
  SELECT * FROM action
  WHERE desired_id = ? AND state = 'DONE' AND resolution = 'OBSERVED_APPLIED'
  ORDER BY updated_at DESC LIMIT 1
`;

function itemMoved(
  record: RecordConnection,
  goal: GoalRow,
  wanted: ItemLocation,
  now: string,
): boolean {
  const applied = record.statement<[string], ActionRow>(LAST_APPLIED).get(goal.id);
  if (applied === undefined) return false;
  const { account_id: accountId, target_id: localId } = goal;
  const grade = locationGrade(record, accountId, localId, wanted, now);
  switch (grade.grade) {
    case 'UNKNOWN':
      return false;
    case 'UNSATISFIED':
      return !movedByDesk(record, goal, applied);
    case 'SATISFIED': {
      const { casketId } = JSON.parse(goal.params_json);
      const elsewhere = wanted === 'CASKET' && casketId && casketId !== grade.value.casket_id;
      return Boolean(elsewhere) && !movedByDesk(record, goal, applied);
    }
  }
}

const MOVED_BY_DESK = sql`
  SELECT 1
  FROM action
  JOIN item ON item.account_id = action.account_id AND item.local_id = @localId
  WHERE action.account_id = @accountId AND action.resource_key = 'item:' || @localId
    AND action.state <> 'FAILED' AND action.updated_at >= @since
    AND item.location = CASE action.kind
      WHEN 'STORE_IN_CASKET' THEN 'CASKET'
      WHEN 'RETRIEVE_FROM_CASKET' THEN 'MAIN'
    END
  LIMIT 1
`;

/** Whether a later move of the desk's own brought the item to where it is. */
function movedByDesk(record: RecordConnection, goal: GoalRow, applied: ActionRow): boolean {
  const moved = record
    .statement<[object]>(MOVED_BY_DESK)
    .get({ accountId: goal.account_id, localId: goal.target_id, since: applied.updated_at });
  return moved !== undefined;
}
