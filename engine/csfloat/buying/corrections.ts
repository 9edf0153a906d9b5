import { randomUUID } from 'node:crypto';
import type { CsfloatBuyOrderRow } from '#engine/db/csfloat/buy-orders.ts';
import { keyedConnection } from '#engine/db/csfloat/connections.ts';
import { order, orderByAction, type VenueOrderRow } from '#engine/db/orders/orders.ts';
import { isFinalStep, type StepKind } from '#engine/db/schema/alphabets.ts';
import { isTakenBack } from '#engine/db/work/commands.ts';
import { observationWatermark, wouldShowChange } from '#engine/db/work/evidence.ts';
import { isUnwanted } from '#engine/db/work/newest-wish.ts';
import type { StepRow } from '#engine/db/work/steps.ts';
import { errorText, isUnwritable } from '#shared/errors.ts';
import { notAppliedError, noteCorrected, outdatedWishOf } from '../changes.ts';
import { actionOf, type CsfloatContext, isCommandStopped } from '../context.ts';
import {
  type Asked,
  about,
  constraintsOf,
  goneText,
  hasTerms,
  insert,
  nothing,
  openHops,
  type Wanted,
} from './admission.ts';
import { buyOrderKinds, buyOrderTermsOf, giveBuyOrderAction } from './terms.ts';

// What a buy order is to pay may be corrected before CSFloat has answered. The new wish is kept, and goes
// out once it is known what became of the other.

/** What is wanted now of an order, or of an item that is to have one. */
export interface OrderWish extends Wanted {
  kind: StepKind;
  targetId: string;
}

/**
 * Whoever asks for other terms, or for a cancel, no longer wants the old ones, which must not go out while
 * the new ones are looked into, nor once those were refused. The same terms asked for again keep their
 * place, and an order that was to be cancelled still is. Answers the hop whose end has to be waited for.
 */
export function correctOldTerms(
  context: CsfloatContext,
  { accountId, commandId, authority }: Asked,
  wish: OrderWish,
): string | undefined {
  const { database, steps } = context;
  if (authority !== 'HUMAN' || database.command(commandId) !== undefined) return undefined;
  const open = openHops(context, accountId, wish.kind, wish.targetId);
  const latest = open.at(-1);
  if (latest === undefined && wish.kind === 'CSFLOAT_BUY_ORDER_CREATE') {
    return leavingOrder(context, accountId, wish.targetId)?.id;
  }
  if (latest === undefined || latest.kind === 'CSFLOAT_BUY_ORDER_CANCEL') return undefined;
  const terms = buyOrderTermsOf(context, latest);
  if (hasTerms(terms, wish) && !isUnwanted(context.database, latest)) return undefined;
  noteCorrected(context, open);
  const awaited = open.find(({ id }) => {
    const hop = steps.step(id);
    return hop !== undefined && !isFinalStep(hop);
  });
  // A correction that has yet to begin leaves what it waits for to the one that takes its place.
  return awaited?.id ?? (latest.action_id === null ? terms.corrects : undefined);
}

/** What cancels an unwanted order for the item. Until it has, both orders would buy. */
function leavingOrder(
  context: CsfloatContext,
  accountId: string,
  hashName: string,
): StepRow | undefined {
  const cancels = ['CSFLOAT_BUY_ORDER_CANCEL'] as const;
  return context.steps.openOf(accountId, cancels, cancels).find((hop) => {
    const terms = buyOrderTermsOf(context, hop);
    return terms.takesBack && terms.hashName === hashName;
  });
}

/** The corrections that wait until it is known what became of the terms before. */
function waitingCorrections(context: CsfloatContext, accountId: string): StepRow[] {
  const isWaiting = (hop: StepRow) =>
    hop.action_id === null &&
    buyOrderTermsOf(context, hop).corrects !== undefined &&
    !isCommandStopped(context, hop.command_id);
  return context.steps.openOf(accountId, buyOrderKinds, buyOrderKinds).filter(isWaiting);
}

/**
 * Cancels an order that CSFloat placed although nobody wanted it any more, or gives one its terms from
 * before back, where no other wish waits to take its place.
 */
export function takeBackUnwanted(context: CsfloatContext, hop: StepRow, orderId: string): void {
  const { account_id: accountId, kind } = hop;
  const isConnected = keyedConnection(context.database, accountId) !== undefined;
  if (!isConnected || !isUnwanted(context.database, hop)) return;
  if (isAwaited(context, hop)) return;
  const standing = context.ledger.buyOrder(accountId, orderId);
  if (standing === undefined) return;
  if (kind === 'CSFLOAT_BUY_ORDER_CREATE') {
    cancelWrong(context, standing);
    return;
  }
  const terms = buyOrderTermsOf(context, hop);
  const { priceCentsBefore, quantityBefore, propertiesJson = null } = terms;
  if (terms.takesBack || priceCentsBefore === undefined || quantityBefore === undefined) return;
  // Only who stops the change itself wants an order back that would pay more.
  const isDearer = priceCentsBefore * quantityBefore > standing.price_cents * standing.quantity;
  if (isDearer && !isTakenBack(context.database, hop.command_id)) return;
  const constraints = constraintsOf({ properties_json: propertiesJson });
  const before = { maxPriceCents: priceCentsBefore, quantity: quantityBefore, constraints };
  takeBack(context, 'CSFLOAT_BUY_ORDER_EDIT', standing, before);
}

/** CSFloat has not done what takes something back. An owner may have changed the order there meanwhile. */
export function takeBackAgain(
  context: CsfloatContext,
  hop: StepRow,
  standing: CsfloatBuyOrderRow,
): void {
  const { takesBack, maxPriceCents, quantity, constraints, ...before } = buyOrderTermsOf(
    context,
    hop,
  );
  const isConnected = keyedConnection(context.database, hop.account_id) !== undefined;
  if (!takesBack || !isConnected || isUnwanted(context.database, hop) || isAwaited(context, hop))
    return;
  const { price_cents, quantity: units } = standing;
  if (price_cents !== before.priceCentsBefore || units !== before.quantityBefore) return;
  takeBack(context, hop.kind, standing, { maxPriceCents, quantity, constraints });
}

/** Whether a correction waits for the end of this hop. */
const isAwaited = (context: CsfloatContext, { id, account_id: accountId }: StepRow): boolean =>
  waitingCorrections(context, accountId).some(
    (later) => buyOrderTermsOf(context, later).corrects === id,
  );

/** A command of its own: whoever stops the new order wants the wrong one no more than before. */
const takeBack = (
  context: CsfloatContext,
  kind: StepKind,
  standing: CsfloatBuyOrderRow,
  wanted: Wanted,
): StepRow => {
  const { account_id: accountId, order_id: orderId } = standing;
  const asked: Asked = { accountId, commandId: randomUUID(), authority: 'HUMAN' };
  return insert(context, asked, kind, orderId, { ...about(standing), ...wanted, takesBack: true });
};

const cancelWrong = (context: CsfloatContext, wrong: CsfloatBuyOrderRow): StepRow =>
  takeBack(context, 'CSFLOAT_BUY_ORDER_CANCEL', wrong, nothing);

/** Takes up each correction that has nothing left to wait for. Answers whether there was one. */
export function takeUpCorrections(context: CsfloatContext, accountId: string): boolean {
  const { database, steps, now } = context;
  const due = waitingCorrections(context, accountId).flatMap((hop) => {
    const corrected = steps.step(buyOrderTermsOf(context, hop).corrects ?? '');
    return corrected && isEndKnown(context, corrected) ? [{ hop, corrected }] : [];
  });
  for (const { hop, corrected } of due) {
    try {
      database.transaction(() => {
        if (hop.kind === 'CSFLOAT_BUY_ORDER_CREATE') takeUpOrder(context, hop, corrected);
        else takeUpChange(context, hop, corrected);
      });
    } catch (error) {
      if (isUnwritable(error)) throw error;
      steps.end(hop, { state: 'FAILED', reason: errorText(error) }, now());
    }
  }
  return due.length > 0;
}

/** A cancel that CSFloat has refused may have found nothing left to cancel, which only the book tells. */
function isEndKnown(context: CsfloatContext, hop: StepRow): boolean {
  const { database } = context;
  const action = actionOf(context, hop);
  const isRefused = hop.kind === 'CSFLOAT_BUY_ORDER_CANCEL' && hop.state === 'FAILED';
  if (!isRefused || !action || !database.latestAttempt(action.id)) return isFinalStep(hop);
  const book = database.latestCompleteObservation(hop.account_id, 'csfloat-buy-orders');
  return book !== undefined && wouldShowChange(database, action, book);
}

function takeUpChange(context: CsfloatContext, hop: StepRow, corrected: StepRow): void {
  const { ledger, steps, now } = context;
  const shown = ledger.buyOrder(hop.account_id, hop.target_id ?? '');
  if (shown === undefined) throw new Error(goneText);
  const terms = buyOrderTermsOf(context, hop);
  if (hasTerms(terms, termsShown(shown))) {
    steps.end(hop, { state: 'DONE', observationId: shown.last_seen_obs }, now());
    return;
  }
  const tooOld = outdatedWishOf(context, hop);
  if (tooOld !== null) {
    steps.end(hop, { state: 'FAILED', reason: tooOld }, now());
    if (corrected.state === 'DONE') takeBackUnwanted(context, corrected, shown.order_id);
    return;
  }
  const reviewed = { params_json: JSON.stringify({ ...terms, ...about(shown) }), reason: null };
  steps.update(hop.id, reviewed, now());
  giveBuyOrderAction(context, { ...hop, ...reviewed });
}

const termsShown = (shown: CsfloatBuyOrderRow): Wanted => ({
  maxPriceCents: shown.price_cents,
  quantity: shown.quantity,
  constraints: constraintsOf(shown),
});

/** The wrong order goes first, since both would buy. */
function takeUpOrder(context: CsfloatContext, hop: StepRow, corrected: StepRow): void {
  const { ledger, steps, now } = context;
  const wrong = wrongOrder(context, corrected);
  const standing = wrong && ledger.buyOrder(hop.account_id, wrong.order_id);
  if (standing !== undefined) {
    const terms = buyOrderTermsOf(context, hop);
    if (standing.price_cents === terms.maxPriceCents && standing.quantity === terms.quantity) {
      steps.end(hop, { state: 'DONE', observationId: standing.last_seen_obs }, now());
      return;
    }
    const price = `$${(standing.price_cents / 100).toFixed(2)}`;
    const stands = `Your earlier order for this item still stands at ${price}`;
    if (corrected.state === 'STOPPED') throw new Error(`${stands}, as its cancel was stopped`);
    const isRefused =
      corrected.kind === 'CSFLOAT_BUY_ORDER_CANCEL' &&
      corrected.state === 'FAILED' &&
      actionOf(context, corrected)?.error !== notAppliedError;
    if (isRefused) throw new Error(`${stands}, as its cancel failed: ${corrected.reason}`);
    const corrects = cancelWrong(context, standing).id;
    const params_json = JSON.stringify({ ...terms, corrects });
    steps.update(hop.id, { params_json }, now());
    return;
  }
  if (isPlacedByHand(context, hop, corrected, wrong)) {
    steps.end(hop, { state: 'DONE' }, now());
    return;
  }
  const isPlaced = wrong !== undefined || corrected.state === 'DONE';
  const isUnused = wrong?.state === 'ENDED_CANCELLED_BY_US' && !wrong.filled;
  if (isPlaced && !isUnused) {
    throw new Error(
      'CSFloat had placed your earlier order for this item, and it may have bought before it could be corrected. Place another for what you still want',
    );
  }
  steps.update(hop.id, { reason: null }, now());
  giveBuyOrderAction(context, hop);
}

/** Who did not wait for the desk may have placed the very order on CSFloat himself. */
function isPlacedByHand(
  context: CsfloatContext,
  hop: StepRow,
  corrected: StepRow,
  wrong: VenueOrderRow | undefined,
): boolean {
  const { database, ledger } = context;
  const action = actionOf(context, corrected);
  const attempt = action && database.latestAttempt(action.id);
  const watermark = wrong?.first_seen_obs ?? (attempt && observationWatermark(attempt));
  const { maxPriceCents, quantity } = buyOrderTermsOf(context, hop);
  const terms = { hashName: hop.target_id, maxPriceCents, quantity };
  return (
    watermark !== undefined &&
    ledger.unclaimedBuyOrder(hop.account_id, terms, watermark) !== undefined
  );
}

/** The order that the corrected request has placed, or that was cancelled to make room. */
function wrongOrder(
  { database }: CsfloatContext,
  { kind, account_id: accountId, action_id: actionId, target_id: targetId }: StepRow,
): VenueOrderRow | undefined {
  return kind === 'CSFLOAT_BUY_ORDER_CANCEL'
    ? order(database, accountId, targetId ?? '')
    : orderByAction(database, accountId, actionId ?? '');
}
