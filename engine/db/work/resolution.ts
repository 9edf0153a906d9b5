import type { RecordConnection } from '#engine/db/connection.ts';
import { endNotApplied } from '#engine/db/orders/endings.ts';
import { observation } from '#engine/db/reads/observations.ts';
import { isFinalStep } from '#engine/db/schema/alphabets.ts';
import { sql } from '#engine/db/sql.ts';
import type { ActionRow } from './actions.ts';
import { setCommandMember } from './commands.ts';
import { currentDesired } from './goals.ts';
import { type StepRow, settleStep, step } from './steps.ts';

const RESOLVE = sql`
  UPDATE action SET state = ?, updated_at = ?, resolved_by_obs = ?, resolution = ?, error = ?
  WHERE id = ?
`;

/**
 * Decides an action by what an observation showed. What did not take effect may be sent again,
 * as long as it is still wanted.
 */
export function resolveAction(
  record: RecordConnection,
  action: ActionRow,
  observationId: number | null,
  applied: boolean,
  now: string,
): void {
  record.transaction(() => {
    if (observation(record, action.account_id, observationId) === undefined) {
      throw new Error('Resolution observation belongs to another account');
    }
    const hop = action.step_id === null ? undefined : step(record, action.step_id);
    if (applied) {
      record
        .statement(RESOLVE)
        .run('DONE', now, observationId, 'OBSERVED_APPLIED', null, action.id);
      const isListing = action.kind === 'CREATE_SELL_LISTING';
      if (isListing && hop?.state === 'STOPPED') tellListed(record, hop, observationId, now);
      return;
    }
    const isWanted = currentDesired(record, action) && !(hop && isFinalStep(hop));
    record
      .statement(RESOLVE)
      .run(
        isWanted ? 'READY' : 'FAILED',
        now,
        observationId,
        'OBSERVED_NOT_APPLIED',
        'complete-observation-proved-not-applied',
        action.id,
      );
    endNotApplied(record, action, observationId, now);
  });
}

/** Steam had only said that it put the listing off, and so a stop took it for not made. */
function tellListed(
  record: RecordConnection,
  hop: StepRow,
  observationId: number | null,
  now: string,
): void {
  const { id, command_id: commandId, account_id: accountId, local_id: localId } = hop;
  settleStep(record, id, 'DONE', observationId, now);
  if (localId !== null) {
    setCommandMember(record, commandId, accountId, localId, { state: 'QUEUED' });
  }
}

const MARK_OBSERVED = sql`
  UPDATE action SET resolution = 'OBSERVED_APPLIED', resolved_by_obs = ?
  WHERE id = ? AND state = 'AWAITING_OBSERVATION'
`;

/** The venue shows that it has the request, but the change is not in effect yet. */
export function markObservedApplied(
  record: RecordConnection,
  actionId: string,
  observationId: number,
): void {
  record.statement(MARK_OBSERVED).run(observationId, actionId);
}

const RESOLVE_ON_ANSWER = sql`
  UPDATE action SET
    state = 'DONE', updated_at = ?, resolution = 'STATED_APPLIED', resolved_by_obs = NULL,
    error = NULL
  WHERE id = ? AND state = 'AWAITING_OBSERVATION'
`;

/** Takes the venue's own word for it, where its answer stated the result. */
export function resolveActionOnAnswer(
  record: RecordConnection,
  actionId: string,
  now: string,
): void {
  record.statement(RESOLVE_ON_ANSWER).run(now, actionId);
}

const SET_RESOLUTION = sql`
  UPDATE action SET updated_at = ?, resolution = ? WHERE id = ? AND state = 'AWAITING_OBSERVATION'
`;

/** The venue took the request and now waits for the person. */
export function awaitConfirmationOf(record: RecordConnection, actionId: string, now: string): void {
  record.statement(SET_RESOLUTION).run(now, 'AWAITING_CONFIRMATION', actionId);
}

/** A pending price change was asked to be forgotten. */
export function markDiscardSent(record: RecordConnection, actionId: string, now: string): void {
  record.statement(SET_RESOLUTION).run(now, 'DISCARD_SENT', actionId);
}

const FAIL_ON_OBSERVATION = sql`
  UPDATE action SET state = 'FAILED', updated_at = ?, resolved_by_obs = ?, error = ?
  WHERE id = ? AND state = 'AWAITING_OBSERVATION'
`;

export function failActionOnObservation(
  record: RecordConnection,
  actionId: string,
  observationId: number,
  error: string,
  now: string,
): void {
  record.statement(FAIL_ON_OBSERVATION).run(now, observationId, error, actionId);
}

const AWAIT_AGAIN = sql`
  UPDATE action SET
    state = 'AWAITING_OBSERVATION', updated_at = ?, error = NULL, resolved_by_obs = NULL,
    resolution = NULL
  WHERE id = ? AND state = 'READY'
`;

/** Sends an action no more, and goes on looking whether its last send takes effect. */
export function awaitLastSend(record: RecordConnection, actionId: string, now: string): void {
  record.statement(AWAIT_AGAIN).run(now, actionId);
}

const REVIVE = sql`
  UPDATE action SET
    state = 'READY', updated_at = ?, error = NULL, resolved_by_obs = NULL, resolution = NULL
  WHERE id = ?
`;

const REVIVE_DISCARD = sql`
  ${REVIVE} AND kind = 'DISCARD_SELL_LISTING_PRICE_CHANGE'
    AND state IN ('AWAITING_OBSERVATION', 'FAILED')
`;

/** Lets a discard that Steam did not hear be sent again. */
export function reviveUnheardDiscard(
  record: RecordConnection,
  actionId: string,
  now: string,
): void {
  record.statement(REVIVE_DISCARD).run(now, actionId);
}

// Meanwhile a later request may have taken the item, and an item has one change at a time.
const REVIVE_REFUSED = sql`
  ${REVIVE} AND state = 'FAILED'
    AND NOT EXISTS (
      SELECT 1 FROM action AS other INDEXED BY action_ready
      WHERE other.account_id = action.account_id AND other.resource_key = action.resource_key
        AND other.state IN ('READY', 'RUNNING', 'AWAITING_OBSERVATION')
        AND (other.state = 'READY' OR other.resolved_by_obs IS NULL)
    )
`;

/** Lets an action that the venue refused for now be sent again. */
export function reviveRefusedAction(record: RecordConnection, actionId: string, now: string): void {
  record.statement(REVIVE_REFUSED).run(now, actionId);
}
