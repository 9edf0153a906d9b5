import type { ScopeKind } from '#engine/db/reads/observations.ts';
import type { Surface } from '#engine/db/reads/surfaces.ts';
import type { EngineContext } from '#engine/kernel/context.ts';
import { errorText } from '#shared/errors.ts';

interface Look<Seen> {
  accountId: string;
  surface: Surface;
  /** The storage unit that is looked into. */
  casketId?: string;
  read(): Promise<Seen>;
  judge(seen: Seen): {
    complete: boolean;
    totalExpected: number | null;
    pagesWalked?: number;
    generation?: number;
    error?: string;
  };
  /** Writes what was seen, in the transaction that also writes the observation. */
  store(seen: Seen, observationId: number): void;
}

/**
 * Looks at one part of what an account owns. A look that fails, or that cannot be stored, changes
 * nothing but leaves its observation behind.
 */
export async function lookAt<Seen>(
  { database, signals, now }: EngineContext,
  { accountId, surface, casketId, read, judge, store }: Look<Seen>,
): Promise<{ observationId: number; seen: Seen | null }> {
  const startedAt = now();
  const observe = (found: Partial<ReturnType<typeof judge>>) =>
    database.insertObservation({
      accountId,
      surface,
      startedAt,
      finishedAt: now(),
      complete: false,
      ...(casketId !== undefined && { scopeKind: 'casket' satisfies ScopeKind, scopeId: casketId }),
      ...found,
    });

  let seen: Seen | null = null;
  let found: Partial<ReturnType<typeof judge>> = {};
  let observationId: number;
  try {
    const all = await read();
    seen = all;
    found = judge(all);
    observationId = database.transaction(() => {
      const id = observe(found);
      store(all, id);
      return id;
    });
  } catch (error) {
    found = { ...found, complete: false, error: errorText(error) };
    observationId = observe(found);
  }
  const complete = found.complete === true;
  const scope = casketId !== undefined && { scopeId: casketId };
  signals.emit({ kind: 'observed', accountId, surface, complete, observationId, ...scope });
  return { observationId, seen };
}
