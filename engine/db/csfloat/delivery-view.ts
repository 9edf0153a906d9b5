/*
 * Works out what to tell a person about one CSFloat delivery, from the steps of its command, the
 * trade they serve and the Steam offer they sent. One step is picked as the focus; then the
 * trade's ending decides the state, and failing that the focus step does. An offer in escrow turns
 * this order round, so that the step speaks even when the trade has ended. Nothing is written:
 * each call derives the answer anew from the record.
 */
import type { RecordConnection } from '#engine/db/connection.ts';
import { isFinalStep } from '#engine/db/schema/alphabets.ts';
import { type TradeOfferRow, tradeOffer } from '#engine/db/trades/offers.ts';
import { command } from '#engine/db/work/commands.ts';
import { type StepRow, stepParams, steps } from '#engine/db/work/steps.ts';
import type { CsfloatDeliveryState, CsfloatDeliveryView } from '#shared/answers/csfloat.ts';
import { type CsfloatTradeRow, csfloatTrade, saleEnding } from './sales.ts';

/**
 * The two fields that depend on judgement; the rest of the view is copied from the steps.
 */
type Told = Pick<CsfloatDeliveryView, 'state' | 'error'>;

/** Tells the delivery by its command, or null when that delivers nothing. */
export function csfloatDeliveryStatus(
  record: RecordConnection,
  commandId: string,
): CsfloatDeliveryView | null {
  if (command(record, commandId)?.kind !== 'CSFLOAT_DELIVER') return null;
  const hops = steps(record, commandId);
  const first = hops[0];
  const focus = focusOf(hops);
  // A command without steps has nothing to tell yet. Once there is a first step, focusOf always
  // finds one too, as it falls back to the last.
  if (!first || !focus) return null;
  // The ids come from the first step's parameters alone, so that step has to carry them; any it
  // lacks are told as null.
  const terms = stepParams<{ tradeId?: string; listingId?: string; assetId?: string }>(first);
  const tradeId = terms?.tradeId ?? null;
  const trade = tradeId === null ? undefined : csfloatTrade(record, first.account_id, tradeId);
  // For a held offer ended() is skipped, or a cancelled trade would read as CANCELLED while its
  // item is still in escrow.
  return {
    id: commandId,
    account_id: first.account_id,
    trade_id: tradeId,
    listing_id: terms?.listingId ?? null,
    local_id: first.local_id,
    asset_id: terms?.assetId ?? null,
    offer_id: hops.find((hop) => hop.kind === 'CSFLOAT_SEND')?.offer_id ?? null,
    action_id: focus.action_id,
    updated_at:
      hops
        .map((hop) => hop.updated_at)
        .toSorted()
        .at(-1) ?? first.updated_at,
    ...((isHeld(record, focus) ? null : ended(record, trade)) ?? underWay(record, focus)),
  };
}

/**
 * The hop a person needs to hear of: a way out being taken, a failure, the send, else the last. What
 * failed before the offer went out all the same is past.
 */
function focusOf(hops: readonly StepRow[]): StepRow | undefined {
  const send = hops.find((hop) => hop.kind === 'CSFLOAT_SEND' && !isFinalStep(hop));
  // A failure at 12:03 is past once the send awaits observation with a time of 12:05; one at 12:05
  // itself is not, since the comparison is strict.
  const isPast = ({ updated_at }: StepRow) =>
    send?.state === 'AWAITING_OBSERVATION' && send.updated_at > updated_at;
  const hasFailed = (hop: StepRow) => hop.state === 'FAILED' && !isPast(hop);
  // The order is the priority. A CSFLOAT_CANNOT_DELIVER step that finished without failing is
  // passed over, and among several failures the last in step order wins.
  return (
    hops.find(
      (hop) => hop.kind === 'CSFLOAT_CANNOT_DELIVER' && (hasFailed(hop) || !isFinalStep(hop)),
    ) ??
    hops.findLast(hasFailed) ??
    send ??
    hops.at(-1)
  );
}

function ended(record: RecordConnection, trade: CsfloatTradeRow | undefined): Told | null {
  if (trade?.state_word === 'verified') return { state: 'DONE', error: null };
  // Also covers a trade that is not known, so the step under way decides instead.
  if (trade?.state_word !== 'failed' && trade?.state_word !== 'cancelled') return null;
  return {
    state: 'CANCELLED',
    error: endingText(saleEnding(record, trade.account_id, trade), trade),
  };
}

function endingText(
  ending: ReturnType<typeof saleEnding>,
  { state_word: word }: CsfloatTradeRow,
): string {
  switch (ending) {
    case 'reversed':
      return 'Reversed: Steam returned the item and CSFloat refunded the buyer';
    case 'unpaid':
      return 'Unpaid: the buyer has the item and CSFloat refunded him';
    case null:
      return `CSFloat trade ${word}`;
  }
}

function underWay(record: RecordConnection, hop: StepRow): Told {
  switch (hop.state) {
    case 'FAILED':
      return { state: 'BLOCKED', error: hop.reason };
    case 'QUEUED':
      // A queued step that carries a reason is waiting on something, so it is told as BLOCKED
      // along with that reason.
      return { state: hop.reason === null ? 'QUEUED' : 'BLOCKED', error: hop.reason };
    case 'SENT':
      return { state: 'RUNNING', error: null };
    case 'RETRYING':
      return { state: 'RETRYING', error: hop.reason };
    case 'AWAITING_OBSERVATION':
      return { state: awaited(record, hop), error: hop.reason };
    case 'DONE':
    // The step is finished but the trade has not been seen to end, so the delivery must not read
    // as DONE here.
    case 'STOPPED':
      return { state: 'QUEUED', error: null };
  }
}

/**
 * Undefined for any step but a send with an offer id, which makes isHeld false and leaves awaited
 * at AWAITING_OBSERVATION.
 */
function offerOf(record: RecordConnection, hop: StepRow): TradeOfferRow | undefined {
  return hop.kind === 'CSFLOAT_SEND' && hop.offer_id !== null
    ? tradeOffer(record, hop.account_id, hop.offer_id)
    : undefined;
}

/** The sale may have ended by then, but its item is still to be saved. */
const isHeld = (record: RecordConnection, hop: StepRow): boolean =>
  offerOf(record, hop)?.status === 'ESCROW';

function awaited(record: RecordConnection, hop: StepRow): CsfloatDeliveryState {
  const offer = offerOf(record, hop);
  if (!offer) return 'AWAITING_OBSERVATION';
  if (offer.status === 'ESCROW') return 'BLOCKED';
  if (offer.status === 'PENDING_CONFIRMATION') return 'AWAITING_CONFIRMATION';
  // Any status not named above ends up as AWAITING_BUYER, so a new offer status needs its own line
  // before this one if it means something else.
  return offer.status === 'ACCEPTED' ? 'AWAITING_VERIFICATION' : 'AWAITING_BUYER';
}
