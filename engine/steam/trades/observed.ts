import type { ObservationInput } from '#engine/db/reads/observations.ts';
import type { EngineContext } from '#engine/kernel/context.ts';

/** What every walk of a trade surface answers. */
export interface TradeWalk {
  observationId: number;
  complete: boolean;
  pagesWalked: number;
  /** How many offers or trades were read, and how many of them were news. */
  observed: number;
  recorded: number;
  checkpointAdvanced: boolean;
  error?: string;
}

type Walked = Omit<ObservationInput, 'finishedAt' | 'complete'> & { error: string | null };

/** Writes a walk's observation together with what it read, and then tells the engine of it. */
export function concludeWalk(
  { database, signals, now }: EngineContext,
  walked: Walked,
  store: (observationId: number) => void,
): number {
  const { accountId, surface } = walked;
  const complete = walked.error === null;
  const observationId = database.transaction(() => {
    const id = database.insertObservation({ ...walked, complete, finishedAt: now() });
    store(id);
    return id;
  });
  signals.emit({ kind: 'observed', accountId, surface, complete, observationId });
  return observationId;
}
