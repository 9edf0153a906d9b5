import type { RecordConnection } from '#engine/db/connection.ts';
import { observation } from '#engine/db/reads/observations.ts';
import type { Surface } from '#engine/db/reads/surfaces.ts';

export type WalkResult =
  | {
      kind: 'walked';
      /** The walk proved its whole scope. */
      complete: boolean;
      observationId: number | null;
      /** The contents came over the wire, though they might have come from memory. */
      overWire?: boolean;
      /** The wait that the venue itself asked for. */
      retryAfterMs?: number;
      /** It has only made room for others, and the next walk goes on at once. */
      goesOn?: boolean;
    }
  | { kind: 'no-session' }
  | { kind: 'no-venue' };

/**
 * Reads one scope of an account and stores what it saw. A long walk asks `givesWay` before each
 * further page, and keeps what it has when another reader waits.
 */
export type Walker = (
  accountId: string,
  scopeId: string,
  givesWay: () => boolean,
) => Promise<WalkResult>;

/** Surfaces without a walker are not read. */
export type Walkers = Readonly<Partial<Record<Surface, Walker>>>;

/** A walk is as complete as the observation it wrote. */
export function walkedTo(
  record: RecordConnection,
  accountId: string,
  observationId: number,
): WalkResult {
  const complete = observation(record, accountId, observationId)?.complete === 1;
  return { kind: 'walked', complete, observationId };
}
