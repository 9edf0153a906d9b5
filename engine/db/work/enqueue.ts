import type { RecordConnection } from '#engine/db/connection.ts';
import { releaseSlot } from '#engine/db/holdings/slots.ts';
import { endUnseenRequest } from '#engine/db/orders/buy-requests.ts';
import { isFinalStep } from '#engine/db/schema/alphabets.ts';
import { sql } from '#engine/db/sql.ts';
import { SUPERSEDED_REASON } from '#shared/answers/work.ts';
import {
  type ActionRow,
  inFlight,
  inFlightActions,
  insertAction,
  isItem,
  isUnresolved,
  type NewAction,
  setActionState,
} from './actions.ts';
import { endHop } from './hop-ends.ts';
import { type StepRow, step } from './steps.ts';
import { isActionUnsent, isHopUnsent } from './unsent.ts';

const SUPERSEDED = { state: 'FAILED', reason: SUPERSEDED_REASON } as const;

/**
 * Adds an action. On an item it takes the place of one that can still be taken back, and waits its
 * turn behind one that is out: an item never has two changes under way.
 */
export function enqueueAction(record: RecordConnection, input: NewAction): ActionRow {
  const { accountId, resourceKey, now } = input;
  return record.transaction(() => {
    if (isItem(resourceKey)) {
      const isOut = (sent: ActionRow) => isUnresolved(sent) && !isActionUnsent(record, sent);
      if (inFlightActions(record, accountId, resourceKey).some(isOut)) {
        throw new Error(
          'Item has an unresolved in-flight action; wait for the walk that explains it',
        );
      }
      supersedeUnsent(record, accountId, resourceKey, now);
      // Without the protection against double listing, an item may be for sale on both venues.
      if (input.actionKind !== 'CREATE_SELL_LISTING') supersedeWaiting(record, input);
    } else if (inFlight(record, accountId, resourceKey)) {
      throw new Error(`Resource ${resourceKey} already has an in-flight action`);
    }
    return insertAction(record, input);
  });
}

const WAITING = sql`
  SELECT * FROM work_step INDEXED BY work_step_account_local
  WHERE account_id = ? AND local_id = ? AND kind = 'CSFLOAT_CREATE' AND state = 'RETRYING'
`;

/** A listing that CSFloat has put off gets a new action when its time comes, and has none until then. */
function supersedeWaiting(record: RecordConnection, input: NewAction): void {
  const { accountId, targetId, now } = input;
  for (const hop of record.statement<[string, string], StepRow>(WAITING).all(accountId, targetId)) {
    if ('stepId' in input && input.stepId === hop.id) continue;
    if (isHopUnsent(record, hop)) endHop(record, hop, SUPERSEDED, now);
  }
}

/** Gives up what can still be taken back on a resource, because a later request takes its place. */
export function supersedeUnsent(
  record: RecordConnection,
  accountId: string,
  resourceKey: string,
  now: string,
): void {
  record.transaction(() => {
    for (const replaced of inFlightActions(record, accountId, resourceKey)) {
      if (!isActionUnsent(record, replaced)) continue;
      setActionState(record, replaced.id, 'FAILED', now, 'superseded');
      releaseSlot(record, accountId, replaced.id, false);
      const reason = 'Another request took its place before the venue had taken it';
      const ending = { state: 'ENDED_NOT_APPLIED', confidence: 'probable', reason } as const;
      endUnseenRequest(record, replaced, { ...ending, evidence: null }, now);
      const hop = replaced.step_id === null ? undefined : step(record, replaced.step_id);
      if (hop === undefined || isFinalStep(hop)) continue;
      endHop(record, hop, SUPERSEDED, now);
    }
  });
}
