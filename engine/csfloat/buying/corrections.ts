import { randomUUID } from 'node:crypto';
import type { CsfloatBuyOrderRow } from '#engine/db/csfloat/buy-orders.ts';
import { keyedConnection } from '#engine/db/csfloat/connections.ts';
import { order, orderByAction, type VenueOrderRow } from '#engine/db/orders/orders.ts';
import { isFinalStep, type StepKind } from '#engine/db/schema/alphabets.ts';
import { isTakenBack } from '#engine/db/work/commands.ts';
import { observationWatermark, wouldShowChange } from '#engine/db/work/evidence.ts';
import { isCorrected, isUnwanted } from '#engine/db/work/newest-wish.ts';
import type { StepRow } from '#engine/db/work/steps.ts';
import { isHopUnsent } from '#engine/db/work/unsent.ts';
import { writtenDollars } from '#shared/money/written.ts';
import { outdatedWishOf } from '../changes.ts';
import { actionOf, type CsfloatContext } from '../context.ts';
import {
  correct,
  isAwaited,
  isToBeTakenBack,
  type Met,
  takeUpCorrections,
} from '../corrections.ts';
import { notAppliedError } from '../proofs.ts';
import { type Asked, goneText, insert, type OrderWish, openHops } from './admission.ts';
import {
  about,
  buyOrderKinds,
  buyOrderTermsOf,
  constraintsOf,
  giveBuyOrderAction,
  hasTerms,
  nothing,
  type Reviewed,
  reviewedBy,
  type Wanted,
} from './terms.ts';

const BEING_PLACED =
  'A buy order for this item is already being placed on this account; a CSFloat read has to settle it first';
const BEING_CHANGED =
  'This buy order already has a change on its way; a CSFloat read has to settle it first';

/** Gives up the earlier terms of an order, or of a new one for an item, and answers what the new ones meet. */
export function correctOldTerms(
  context: CsfloatContext,
  { accountId, authority }: Asked,
  wish: OrderWish,
): Met {
  const isNew = wish.kind === 'CSFLOAT_BUY_ORDER_CREATE';
  const refusal = isNew ? BEING_PLACED : BEING_CHANGED;
  const open = openHops(context, accountId, wish.kind, wish.targetId);
  const latest = open.at(-1);
  if (latest === undefined) {
    const leaving =
      isNew && authority === 'HUMAN' && leavingOrder(context, accountId, wish.targetId);
    return leaving ? { corrects: leaving.id } : {};
  }
  const { takesBack, corrects = latest.id } = buyOrderTermsOf(context, latest);
  const isCancel = latest.kind === 'CSFLOAT_BUY_ORDER_CANCEL';
  if (authority !== 'HUMAN' || (isCancel && takesBack)) return { refusal };
  if (isCancel && wish.kind !== latest.kind) {
    // An order that was to be cancelled still is, unless the new terms are taken on (`insert`).
    return isHopUnsent(context.database, latest) ? { corrects } : { refusal };
  }
  const isTheSame = (hop: StepRow) => hasTerms(buyOrderTermsOf(context, hop), wish);
  return correct(context, open, isTheSame, refusal);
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

/**
 * Cancels an order that CSFloat placed although nobody wanted it any more, or gives one its terms from
 * before back.
 */
export function takeBackUnwanted(context: CsfloatContext, hop: StepRow, orderId: string): void {
  if (!isToBeTakenBack(context, hop, buyOrderKinds)) return;
  const { account_id: accountId, kind } = hop;
  const standing = context.ledger.buyOrder(accountId, orderId);
  const terms = buyOrderTermsOf(context, hop);
  if (kind === 'CSFLOAT_BUY_ORDER_CREATE') {
    // One that the book leaves out is cancelled once it shows.
    cancelWrong(context, accountId, standing ?? reviewedBy(terms, orderId));
    return;
  }
  if (standing === undefined) return;
  const { priceCentsBefore, quantityBefore, propertiesJson = null } = terms;
  if (terms.takesBack || priceCentsBefore === undefined || quantityBefore === undefined) return;
  // Only who stops the change itself wants an order back that would pay more.
  const isDearer = priceCentsBefore * quantityBefore > standing.price_cents * standing.quantity;
  if (isDearer && !isTakenBack(context.database, hop.command_id)) return;
  const constraints = constraintsOf({ properties_json: propertiesJson });
  const before = { maxPriceCents: priceCentsBefore, quantity: quantityBefore, constraints };
  takeBack(context, 'CSFLOAT_BUY_ORDER_EDIT', accountId, standing, before);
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
  const isWanted = !isUnwanted(context.database, hop) && !isAwaited(context, hop, buyOrderKinds);
  if (!takesBack || !isConnected || !isWanted) return;
  const { price_cents, quantity: units } = standing;
  if (price_cents !== before.priceCentsBefore || units !== before.quantityBefore) return;
  takeBack(context, hop.kind, hop.account_id, standing, { maxPriceCents, quantity, constraints });
}

/** A command of its own: whoever stops the new order wants the wrong one no more than before. */
const takeBack = (
  context: CsfloatContext,
  kind: StepKind,
  accountId: string,
  standing: Reviewed,
  wanted: Wanted,
): StepRow => {
  const asked: Asked = { accountId, commandId: randomUUID(), authority: 'HUMAN' };
  return insert(context, asked, kind, standing.order_id, {
    ...about(standing),
    ...wanted,
    takesBack: true,
  });
};

const cancelWrong = (context: CsfloatContext, accountId: string, wrong: Reviewed): StepRow =>
  takeBack(context, 'CSFLOAT_BUY_ORDER_CANCEL', accountId, wrong, nothing);

/**
 * An order that has lost a filter in a change of ours buys what nobody wants, and so does one that was
 * cancelled as far as anyone knew. Each is cancelled until no book shows it any more. Answers whether there
 * was one.
 */
export function cancelUnwanted(context: CsfloatContext, accountId: string): boolean {
  if (!keyedConnection(context.database, accountId)) return false;
  const { ledger } = context;
  const orders = [
    ...ledger.unfilteredOrders(accountId),
    ...ledger.ordersShownAgain(accountId, goneText),
  ];
  for (const order of orders) cancelWrong(context, accountId, order);
  return orders.length > 0;
}

export const takeUpTerms = (context: CsfloatContext, accountId: string): boolean =>
  takeUpCorrections(context, accountId, buyOrderKinds, takeUp, isEndKnown);

const takeUp = (context: CsfloatContext, hop: StepRow, corrected: StepRow): void =>
  hop.kind === 'CSFLOAT_BUY_ORDER_CREATE'
    ? takeUpOrder(context, hop, corrected)
    : takeUpChange(context, hop, corrected);

/** A cancel that CSFloat has refused may have found nothing left to cancel, which only the book tells. */
function isEndKnown(context: CsfloatContext, hop: StepRow): boolean {
  const { database } = context;
  const action = actionOf(context, hop);
  const isRefused =
    hop.kind === 'CSFLOAT_BUY_ORDER_CANCEL' && hop.state === 'FAILED' && !isCorrected(hop);
  const isUntold = action?.resolved_by_obs === null && database.latestAttempt(action.id);
  if (!isRefused || !isUntold) return isFinalStep(hop);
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
    const price = writtenDollars(standing.price_cents);
    const stands = `Your earlier order for this item still stands at ${price}`;
    if (corrected.state === 'STOPPED') throw new Error(`${stands}, as its cancel was stopped`);
    const isRefused =
      corrected.kind === 'CSFLOAT_BUY_ORDER_CANCEL' &&
      corrected.state === 'FAILED' &&
      actionOf(context, corrected)?.error !== notAppliedError;
    if (isRefused) throw new Error(`${stands}, as its cancel failed: ${corrected.reason}`);
    const corrects = cancelWrong(context, hop.account_id, standing).id;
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
