import { saidAbsent } from '#engine/db/csfloat/left-out.ts';
import { later } from '#engine/db/instants.ts';
import type { ObservationRow } from '#engine/db/reads/observations.ts';
import { accountRef } from '#engine/db/reads/surfaces.ts';
import type { StepKind } from '#engine/db/schema/alphabets.ts';
import type { ActionRow } from '#engine/db/work/actions.ts';
import { actionAnsweredAt, wouldShowChange } from '#engine/db/work/evidence.ts';
import { noteCorrected } from '#engine/db/work/newest-wish.ts';
import type { StepRow } from '#engine/db/work/steps.ts';
import { isTimeYet } from '#shared/instants.ts';
import { closingWith } from '#shared/venues/said.ts';
import { actionOf, type CsfloatContext } from './context.ts';

// What the reads of CSFloat prove of a listing or a buy order that was sent.

/** The account's hops of these kinds that were sent and wait for a read, each with its action. */
export function awaitingProof(
  context: CsfloatContext,
  accountId: string,
  kinds: readonly StepKind[],
): { hop: StepRow; action: ActionRow }[] {
  return context.steps.openOf(accountId, kinds, kinds).flatMap((hop) => {
    const action = actionOf(context, hop);
    if (action?.state !== 'AWAITING_OBSERVATION') return [];
    // The engine stopped while the request was out.
    if (hop.state !== action.state) context.steps.setState(hop.id, action.state, context.now());
    return [{ hop, action }];
  });
}

const LEFT_OUT_MS = 24 * 3_600_000;

/**
 * The lists of CSFloat may leave out for minutes what it has made. Judges anew what was said to have come to
 * nothing and shows after all, so that it is taken back where its trader wants something else by now.
 * Answers whether there was any.
 */
export function judgeLeftOut(
  context: CsfloatContext,
  accountId: string,
  kind: StepKind,
  {
    isShown,
    isOvertaken,
    judge,
  }: {
    isShown(hop: StepRow, action: ActionRow): boolean;
    isOvertaken(hop: StepRow): boolean;
    judge(context: CsfloatContext, hop: StepRow, action: ActionRow): void;
  },
): boolean {
  const { database, steps, now } = context;
  const since = later(now(), -LEFT_OUT_MS);
  let isAny = false;
  for (const hop of saidAbsent(database, { accountId, kind, error: notAppliedError, since })) {
    const action = actionOf(context, hop);
    if (action === undefined || !isShown(hop, action)) continue;
    database.transaction(() => {
      if (isOvertaken(hop)) noteCorrected(database, hop, now());
      // It ends once more, and so does its command.
      const { state } = database.command(hop.command_id) ?? {};
      if (state === 'PARTIAL') database.setCommandState(hop.command_id, 'RUNNING');
      judge(context, steps.step(hop.id) ?? hop, action);
    });
    isAny = true;
  }
  return isAny;
}

export function settleChange(
  { database, steps, now }: CsfloatContext,
  hop: StepRow,
  action: ActionRow,
  observationId: number,
  reason: string | null = null,
): void {
  database.transaction(() => {
    database.resolveAction(action, observationId, true, now());
    steps.end(hop, { state: 'DONE', reason, observationId }, now());
  });
}

export const notAppliedError = 'complete-observation-proved-not-applied';

export function failChange(
  { database, steps, now }: CsfloatContext,
  hop: StepRow,
  action: ActionRow,
  {
    error = notAppliedError,
    reason,
    observationId,
  }: { error?: string; reason: string; observationId?: number },
): void {
  database.transaction(() => {
    if (observationId === undefined) database.setActionState(action.id, 'FAILED', now(), error);
    else database.failActionOnObservation(action.id, observationId, error, now());
    const said = database.latestAttempt(action.id)?.said;
    const why = closingWith(reason, said);
    steps.end(hop, { state: 'FAILED', reason: why, observationId }, now());
  });
}

/** By so much CSFloat's clock may lag behind ours. */
const createdAfterSlackMs = 60_000;

/** For so long CSFloat may act on a request that nobody waits for any more. A second would buy twice. */
const LANDS_WITHIN_MS = 2 * 60_000;
/** A request that seems to have taken longer was out while the clock was set, or the engine stopped. */
const ANSWERED_WITHIN_MS = 60_000;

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
