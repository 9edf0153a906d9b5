import type { RecordConnection } from '../connection.ts';
import { type ObservationRow, observation } from '../reads/observations.ts';
import { touch } from '../reads/revisions.ts';
import type { ItemLocation } from '../schema/alphabets.ts';
import { sql } from '../sql.ts';
import { type ItemRow, itemByLocalId } from './items.ts';
import { WITH_MARKET } from './with-market.ts';

type Place = Pick<ItemRow, 'account_id' | 'location_obs' | 'location_generation'>;
type Sighting = Pick<ObservationRow, 'surface' | 'generation' | 'started_at'>;

/**
 * Whether a read may say where a unit lies, given the read that placed it last. Reads arrive late
 * and out of order, so neither the order of writes nor the end of a read decides.
 */
export function mayPlace(
  place: Pick<Place, 'location_generation'>,
  sighting: Sighting,
  placing: Pick<Sighting, 'started_at'> | undefined,
  now: string,
): boolean {
  // Dated by a clock that was set back since, as was its generation. Held to, it would keep every
  // later read from placing the unit until that time has come.
  if (placing !== undefined && placing.started_at > now) return true;
  if (sighting.generation !== null && place.location_generation !== null) {
    if (isOvertaken(sighting.generation, place, now)) return false;
    // One event of a generation has said all that this generation has to say of the unit.
    if (sighting.surface === 'gc-event' && sighting.generation === place.location_generation) {
      return false;
    }
  }
  return placing === undefined || sighting.started_at >= placing.started_at;
}

/**
 * Whether the game has said something newer of the unit. The engine counts from the time of its start on,
 * so a number that is still to come is of a run before the clock was set back, and binds no later run.
 */
export function isOvertaken(
  generation: number,
  { location_generation: known }: Pick<Place, 'location_generation'>,
  now: string,
): boolean {
  if (known === null || generation >= known) return false;
  const present = Date.parse(now) * 1000;
  return known <= present || generation > present;
}

function canUpdateLocation(record: RecordConnection, item: Place, sighting: Sighting): boolean {
  const placing = observation(record, item.account_id, item.location_obs);
  return mayPlace(item, sighting, placing, record.now());
}

const MOVE = sql`
  UPDATE item SET
    location = @location,
    casket_id = @casketId,
    location_obs = @observationId,
    location_generation = COALESCE(@generation, location_generation),
    last_seen_obs = IIF(@location = 'MISSING', last_seen_obs, @observationId)
  WHERE account_id = @accountId AND local_id = @localId
`;

/** Moves the unit when that read may speak for it, and otherwise leaves it where it is. */
export function setItemLocation(
  record: RecordConnection,
  accountId: string,
  localId: string,
  observationId: number,
  location: ItemLocation,
  casketId: string | null = null,
): void {
  const item = itemByLocalId(record, accountId, localId);
  const sighting = observation(record, accountId, observationId);
  if (item === undefined || sighting === undefined) return;
  if (!canUpdateLocation(record, item, sighting)) return;
  record.transaction(() => {
    record.statement(MOVE).run({
      accountId,
      localId,
      observationId,
      location,
      casketId,
      generation: sighting.generation,
    });
    touch(record, accountId, 'item');
  });
}

const END = sql`
  UPDATE item SET end_reason = ?
  WHERE account_id = ? AND local_id = ? AND location = 'MISSING'
    AND (end_reason IS NULL OR end_reason = ${WITH_MARKET})
`;

/** Says why a missing unit left. The first reason stands, but for the guess that the market has it. */
export function setEndReason(
  record: RecordConnection,
  accountId: string,
  localId: string,
  reason: string,
): void {
  record.transaction(() => {
    record.statement(END).run(reason, accountId, localId);
    touch(record, accountId, 'item');
  });
}
