import type { ObservationInput } from '#engine/db/reads/observations.ts';
import type { EngineContext } from '#engine/kernel/context.ts';

type Read = Omit<ObservationInput, 'finishedAt' | 'complete' | 'scopeKind'>;

/**
 * Writes a read that ends now, and with it what it showed; one with an error shows nothing.
 * Answers the observation.
 */
export function recordRead(
  { database, signals, now }: EngineContext,
  read: Read,
  apply: (observationId: number) => void = () => {},
): number {
  const { accountId, surface, scopeId } = read;
  const complete = read.error == null;
  const observationId = database.transaction(() => {
    const scopeKind = scopeId ? 'item' : 'account';
    const id = database.insertObservation({ ...read, scopeKind, finishedAt: now(), complete });
    if (complete) apply(id);
    return id;
  });
  const scope = scopeId ? { scopeId } : {};
  signals.emit({ kind: 'observed', accountId, surface, complete, observationId, ...scope });
  return observationId;
}
