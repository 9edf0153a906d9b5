import { keyedConnection } from '#engine/db/csfloat/connections.ts';
import { isFinalStep, type StepKind } from '#engine/db/schema/alphabets.ts';
import { giveUpUnsent, isUnwanted, noteCorrected } from '#engine/db/work/newest-wish.ts';
import type { StepRow } from '#engine/db/work/steps.ts';
import { isHopUnsent } from '#engine/db/work/unsent.ts';
import { goOnOrFail } from './changes.ts';
import { type Admitted, type CsfloatContext, isCommandStopped, termsOf } from './context.ts';

// A price or an order may be corrected at any time. The newest wish is kept at once, goes out when it is
// known what became of the one before, and is looked into only then: CSFloat may be away for minutes.

export interface Correction extends Admitted {
  /** The hop of an earlier wish, or of what takes it back, whose end this one waits for. */
  corrects?: string;
}

/** What a new wish meets: the hop whose end it waits for, or why it is not taken on. */
export interface Met {
  corrects?: string | undefined;
  refusal?: string;
}

/**
 * Answers what a new wish corrects. A correction is taken on unseen; anything else is looked into first, and
 * then meets also what was asked for just before.
 */
export async function whatItCorrects(
  { database }: CsfloatContext,
  commandId: string,
  meet: () => Met,
  look: () => Promise<void>,
): Promise<string | undefined> {
  const isKnown = () => database.command(commandId) !== undefined;
  let met = isKnown() ? {} : meet();
  if (!isKnown() && met.corrects === undefined && met.refusal === undefined) {
    await look();
    met = isKnown() ? {} : meet();
  }
  if (met.refusal !== undefined) throw new Error(met.refusal);
  return met.corrects;
}

/**
 * Gives up the earlier wishes for the same thing, the latest last: whoever corrects one does not want it,
 * whatever becomes of the correction. The very same is asked for twice only where nothing of it is at CSFloat.
 */
export function correct(
  context: CsfloatContext,
  open: readonly StepRow[],
  isTheSame: (hop: StepRow) => boolean,
  onItsWay: string,
): Met {
  const { database, steps } = context;
  const latest = open.at(-1);
  if (latest === undefined) return {};
  const isOut = !isHopUnsent(database, latest);
  if (isOut && isTheSame(latest) && !isUnwanted(database, latest)) return { refusal: onItsWay };
  giveUpEarlier(context, open);
  const left = open.find(({ id }) => {
    const hop = steps.step(id);
    return hop !== undefined && !isFinalStep(hop);
  });
  // A correction that has yet to begin leaves what it waits for to the one that takes its place.
  const awaited = latest.action_id === null ? correctedBy(context, latest) : undefined;
  return { corrects: left?.id ?? awaited ?? latest.id };
}

/**
 * Gives up what its trader has corrected. CSFloat may put off only later what is out now, so that is noted
 * on its hop: it would go out again.
 */
export function giveUpEarlier(context: CsfloatContext, hops: readonly StepRow[]): void {
  const { database, steps, now } = context;
  database.transaction(() => {
    for (const { id } of hops) {
      const hop = steps.step(id);
      // The end of an earlier hop may have ended this one.
      if (hop === undefined || isFinalStep(hop)) continue;
      noteCorrected(database, hop, now());
      giveUpUnsent(database, hop, now());
    }
  });
}

const correctedBy = (context: CsfloatContext, hop: StepRow) =>
  termsOf<Correction>(context, hop).corrects;

/** The corrections that wait until it is known what became of the wish before. */
function waitingCorrections(
  context: CsfloatContext,
  accountId: string,
  kinds: readonly StepKind[],
): StepRow[] {
  return context.steps
    .openOf(accountId, kinds, kinds)
    .filter(
      (hop) =>
        hop.action_id === null &&
        correctedBy(context, hop) !== undefined &&
        !isCommandStopped(context, hop.command_id),
    );
}

/** Whether a correction waits for the end of this hop. */
export const isAwaited = (
  context: CsfloatContext,
  { id, account_id: accountId }: StepRow,
  kinds: readonly StepKind[],
): boolean =>
  waitingCorrections(context, accountId, kinds).some((hop) => correctedBy(context, hop) === id);

/** Whether what CSFloat made of this hop is to be taken back: nobody wants it, and nothing takes its place. */
export const isToBeTakenBack = (
  context: CsfloatContext,
  hop: StepRow,
  kinds: readonly StepKind[],
): boolean =>
  keyedConnection(context.database, hop.account_id) !== undefined &&
  isUnwanted(context.database, hop) &&
  !isAwaited(context, hop, kinds);

/** Takes up each correction that has nothing left to wait for. Answers whether there was one. */
export function takeUpCorrections(
  context: CsfloatContext,
  accountId: string,
  kinds: readonly StepKind[],
  takeUp: (context: CsfloatContext, hop: StepRow, corrected: StepRow) => void,
  isEndKnown: (context: CsfloatContext, corrected: StepRow) => boolean = (_, hop) =>
    isFinalStep(hop),
): boolean {
  const { steps } = context;
  const due = waitingCorrections(context, accountId, kinds).flatMap((hop) => {
    const corrected = steps.step(correctedBy(context, hop) ?? '');
    return corrected && isEndKnown(context, corrected) ? [{ hop, corrected }] : [];
  });
  for (const { hop, corrected } of due)
    goOnOrFail(context, hop, () => takeUp(context, hop, corrected));
  return due.length > 0;
}
