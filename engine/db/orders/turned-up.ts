import type { RecordConnection } from '#engine/db/connection.ts';
import { previousCompleteObservation } from '#engine/db/reads/observations.ts';
import { touch } from '#engine/db/reads/revisions.ts';
import { marketRef } from '#engine/db/reads/surfaces.ts';
import { openStepStatesSql } from '#engine/db/schema/alphabets.ts';
import { sql } from '#engine/db/sql.ts';
import type { ActionRow } from '#engine/db/work/actions.ts';
import { setCommandMember } from '#engine/db/work/commands.ts';
import { MADE_WITHIN_MS, marketShowsBy, mayShowChange } from '#engine/db/work/evidence.ts';
import { finishCommand } from '#engine/db/work/members.ts';
import { type StepRow, settleStep } from '#engine/db/work/steps.ts';
import type { VenueOrderRow } from './orders.ts';

// Steam makes some listings though it says that it puts them off. By the time a walk shows one, its
// request may have been given up for a later one.

/** Whose listing of an item is asked for: a hop's, or that of a member that has none yet. */
type Asking = Pick<StepRow, 'command_id' | 'account_id' | 'local_id'>;

// An item that was known to be listed when this was asked for would have been refused then, unless Steam had
// just shown a page without the listing. What was asked for later than now is from before the clock was set
// back, and its time says nothing.
const IN_THE_WAY = sql`
  SELECT listing.venue_order_id
  FROM venue_order AS listing
  JOIN observation AS shown
    ON shown.account_id = listing.account_id AND shown.id = listing.first_seen_obs
  JOIN action AS request ON request.id = listing.action_id
  JOIN work_step AS hop ON hop.id = request.step_id
  JOIN command AS older ON older.id = hop.command_id
  JOIN command AS newer ON newer.id = @command_id
  WHERE listing.account_id = @account_id AND listing.local_id = @local_id
    AND listing.venue = 'steam' AND +listing.side = 'SELL' AND listing.gone_obs IS NULL
    AND older.rowid < newer.rowid
    AND (
      shown.finished_at >= newer.created_at OR newer.created_at > @now
      OR hop.params_json ->> '$.isCorrected'
    )
  LIMIT 1
`;

/** The listing of an earlier request that has turned up since a later one was asked for. */
export function listingInTheWay(
  record: RecordConnection,
  { command_id, account_id, local_id }: Asking,
): string | null {
  const asking = { command_id, account_id, local_id, now: record.now() };
  return record.statement<[object], string>(IN_THE_WAY).pluck().get(asking) ?? null;
}

const TOLD_OTHERWISE = sql`
  SELECT hop.*
  FROM venue_order AS listing INDEXED BY order_state_page
  CROSS JOIN action AS request ON request.id = listing.action_id
  CROSS JOIN work_step AS hop ON hop.id = request.step_id
  WHERE listing.account_id = @accountId AND listing.venue = 'steam' AND listing.side = 'SELL'
    AND listing.state IN ('OPEN', 'OPEN_UNTRANSACTABLE') AND listing.last_seen_obs = @observationId
    AND listing.price_cents = request.params_json ->> '$.priceReceiveCents'
    AND COALESCE(listing.currency = request.params_json ->> '$.currency', TRUE)
    AND request.state = 'FAILED'
    AND (
      request.error IN ('superseded', 'It was not confirmed')
      OR request.resolution IS 'OBSERVED_NOT_APPLIED'
    )
    AND hop.kind = 'LIST' AND hop.state IN ('FAILED', 'STOPPED')
    AND NOT EXISTS (
      SELECT 1 FROM work_step AS later INDEXED BY work_step_account_local
      WHERE later.account_id = listing.account_id AND later.local_id = listing.local_id
        AND later.kind = 'LIST' AND later.state IN ${openStepStatesSql}
    )
`;

const DONE_AFTER_ALL = sql`
  UPDATE action SET
    state = 'DONE', error = NULL, resolution = 'OBSERVED_APPLIED', resolved_by_obs = ?,
    updated_at = ?
  WHERE id = ?
`;

/**
 * The hops of listings that are for sale though they were given up, or had failed as far as anyone knew.
 * One that a later request is about to take off is not among them.
 */
export function turnedUp(
  record: RecordConnection,
  accountId: string,
  observationId: number,
): StepRow[] {
  return record.statement<[object], StepRow>(TOLD_OTHERWISE).all({ accountId, observationId });
}

/** Tells whoever asked for the listing of such a hop that it is for sale all the same. */
export function tellTurnedUp(
  record: RecordConnection,
  hop: StepRow,
  observationId: number,
  now: string,
): void {
  const { account_id: accountId, local_id: localId, command_id: commandId } = hop;
  record.transaction(() => {
    record.statement(DONE_AFTER_ALL).run(observationId, now, hop.action_id);
    settleStep(record, hop.id, 'DONE', observationId, now);
    if (localId !== null) {
      setCommandMember(record, commandId, accountId, localId, { state: 'QUEUED' });
    }
    finishCommand(record, commandId);
    touch(record, accountId, 'venue_order');
  });
}

// What gave a listing its price: the last change of it that was made, else the request for the listing itself.
const PRICED_BY = sql`
  COALESCE(
    (
      SELECT id FROM work_step INDEXED BY work_step_target
      WHERE account_id = listing.account_id AND kind = 'EDIT_PRICE'
        AND target_id = listing.venue_order_id AND state = 'DONE'
      ORDER BY rowid DESC LIMIT 1
    ),
    (
      SELECT id FROM work_step INDEXED BY work_step_action
      WHERE action_id = listing.action_id AND kind = 'LIST' AND state NOT IN ('FAILED', 'STOPPED')
    )
  )
`;

const UNWANTED = sql`
  SELECT hop.*
  FROM venue_order AS listing INDEXED BY order_state_page
  CROSS JOIN work_step AS hop ON hop.id = ${PRICED_BY}
  CROSS JOIN action AS request ON request.id = hop.action_id
  WHERE listing.account_id = @accountId AND listing.venue = 'steam' AND listing.side = 'SELL'
    AND listing.state IN ('OPEN', 'OPEN_UNTRANSACTABLE', 'PENDING_EXTERNAL')
    AND listing.last_seen_obs = @observationId
    AND listing.price_cents = request.params_json ->> '$.priceReceiveCents'
    AND CASE hop.kind
      WHEN 'EDIT_PRICE' THEN hop.params_json ->> '$.isCorrected'
      ELSE request.resolved_by_obs IS NOT NULL
        AND (hop.params_json ->> '$.isTakenBack' OR hop.params_json ->> '$.isCorrected')
    END
`;

/** The hops by which listings stand as nobody wants them: stopped unheard, or corrected since. */
export function unwantedListings(
  record: RecordConnection,
  accountId: string,
  observationId: number,
): StepRow[] {
  return record.statement<[object], StepRow>(UNWANTED).all({ accountId, observationId });
}

/**
 * Whether a listing or buy order that a request could have become was made by its owner on Steam's own
 * page: minutes after the request, Steam still showed none. One such page may have been an old one.
 */
export function isMadeByHand(
  record: RecordConnection,
  request: ActionRow,
  { first_seen_obs: seenBy }: Pick<VenueOrderRow, 'first_seen_obs'>,
): boolean {
  const walkBefore = (id: number) =>
    previousCompleteObservation(record, request.account_id, marketRef.surface, id);
  const missedBy = seenBy === null ? undefined : walkBefore(seenBy);
  const missedBefore = missedBy && walkBefore(missedBy.id);
  return (
    missedBy !== undefined &&
    missedBefore !== undefined &&
    mayShowChange(record, request, missedBefore) &&
    missedBy.started_at >= marketShowsBy(record, request, MADE_WITHIN_MS)
  );
}
