import { isCurrentRead } from '#engine/db/csfloat/freshness.ts';
import { later } from '#engine/db/instants.ts';
import { isFreshWithin } from '#engine/db/reads/age.ts';
import type { ObservationRow } from '#engine/db/reads/observations.ts';
import {
  accountRef,
  latestOfRef,
  type Surface,
  type SurfaceRef,
} from '#engine/db/reads/surfaces.ts';
import type { ActionRow } from '#engine/db/work/actions.ts';
import { actionAnsweredAt, wouldShowChange } from '#engine/db/work/evidence.ts';
import type { ReadPriority, ReadResult } from '#engine/kernel/context.ts';
import { isTimeYet } from '#shared/instants.ts';
import type { CsfloatContext } from './context.ts';

/** A minute less than the checks allow, so that a read outlasts the wait for a rate token. */
export const evidenceMaxAgeMs = 4 * 60_000;

/** By so much CSFloat's clock may lag behind ours. */
const createdAfterSlackMs = 60_000;

/** For so long CSFloat may act on a request that nobody waits for any more. A second would buy twice. */
const LANDS_WITHIN_MS = 2 * 60_000;
/** A request that seems to have taken longer was out while the clock was set, or the engine stopped. */
const ANSWERED_WITHIN_MS = 60_000;

export const listingRef = (id: string): SurfaceRef => ({
  surface: 'csfloat-listing',
  scope: { kind: 'item', id },
});

/** Whether a read may be acted on; one of CSFloat must have been made with the key now in use. */
export function isCurrent(
  { database, now }: CsfloatContext,
  read: ObservationRow | undefined,
  maxAgeMs: number,
): boolean {
  if (read === undefined) return false;
  return read.surface.startsWith('csfloat-')
    ? isCurrentRead(database, read, now(), maxAgeMs)
    : isFreshWithin(read, now(), maxAgeMs);
}

/** The surfaces that must be read again before anything is sent on their word. */
export function staleOf(
  context: CsfloatContext,
  accountId: string,
  surfaces: readonly Surface[],
): SurfaceRef[] {
  return surfaces
    .map(accountRef)
    .filter(
      (ref) => !isCurrent(context, latestOfRef(context.database, accountId, ref), evidenceMaxAgeMs),
    );
}

export function readNow(
  { reads, now }: CsfloatContext,
  accountId: string,
  ref: SurfaceRef,
  priority: ReadPriority,
): Promise<ReadResult> {
  return reads.need(accountId, { ref, startedAfter: now(), priority });
}

/** Ends when the scopes were read, or could not be: the checks that follow tell which. */
export async function readAll(
  context: CsfloatContext,
  accountId: string,
  refs: readonly SurfaceRef[],
  priority: ReadPriority,
): Promise<void> {
  await Promise.all(refs.map((ref) => readNow(context, accountId, ref, priority)));
}

export function readStale(
  context: CsfloatContext,
  accountId: string,
  surfaces: readonly Surface[],
  priority: ReadPriority,
): Promise<void> {
  return readAll(context, accountId, staleOf(context, accountId, surfaces), priority);
}

/**
 * Whether a read without the effect of a change shows that there is none. Taken for proof too early,
 * an item would be free while CSFloat is about to list it, or has done so and shows an old page.
 */
export function provesAbsence(
  { database }: CsfloatContext,
  action: ActionRow,
  read: ObservationRow,
): boolean {
  const sentAt = database.latestAttempt(action.id)?.started_at;
  if (sentAt === undefined || !wouldShowChange(database, action, read)) return false;
  const answeredAt = actionAnsweredAt(database, action);
  const since = isTimeYet(sentAt, ANSWERED_WITHIN_MS, answeredAt) ? answeredAt : sentAt;
  return read.started_at >= later(since, LANDS_WITHIN_MS);
}

/** Where a new listing or buy order would stand, unless it was traded away at once. */
type Book = 'csfloat-stall' | 'csfloat-buy-orders';

/**
 * The read of the trades that, with the book before it, leaves no place where a new listing or
 * order could be. The other way round, a sale between the two reads would show in neither.
 */
export function absenceProof(
  context: CsfloatContext,
  action: ActionRow,
  book: Book,
): ObservationRow | undefined {
  const { database } = context;
  const shown = database.latestCompleteObservation(action.account_id, book);
  const trades = database.latestCompleteObservation(action.account_id, 'csfloat-trades');
  if (!shown || !trades || !provesAbsence(context, action, shown)) return undefined;
  return trades.id > shown.id && trades.started_at >= shown.finished_at ? trades : undefined;
}

/** The reads that `absenceProof` waits for, as far as they can be asked for yet. */
export function absenceWalks(context: CsfloatContext, action: ActionRow, book: Book) {
  const startedAfter = actionAnsweredAt(context.database, action);
  const shown = context.database.latestCompleteObservation(action.account_id, book);
  const walks = [{ ref: accountRef(book), startedAfter }];
  if (!shown || !provesAbsence(context, action, shown)) return walks;
  return [...walks, { ref: accountRef('csfloat-trades'), startedAfter: shown.finished_at }];
}

/** What CSFloat dates before this instant cannot be the doing of an attempt begun then. */
export const earliestEffectOf = (startedAt: string): string =>
  later(startedAt, -createdAfterSlackMs);

/** What CSFloat dates after this instant was most likely made by hand. */
export const latestEffectOf = (startedAt: string): string =>
  later(startedAt, ANSWERED_WITHIN_MS + LANDS_WITHIN_MS + createdAfterSlackMs);
