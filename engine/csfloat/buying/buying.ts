import { accountRef } from '#engine/db/reads/surfaces.ts';
import type { Authority } from '#engine/db/schema/alphabets.ts';
import type { ActionRow } from '#engine/db/work/actions.ts';
import type { StepRow } from '#engine/db/work/steps.ts';
import type { ProofNeeds, ProofOwner } from '#engine/kernel/refresh/demand.ts';
import type { CsfloatConstraints } from '#shared/venues/csfloat.ts';
import { type Change, endUnsendable, followAnswer, sendQueued } from '../changes.ts';
import type { CsfloatContext } from '../context.ts';
import { whatItCorrects } from '../corrections.ts';
import { readNow, readStale, staleOf } from '../evidence.ts';
import { Passes, type WakeAtMs } from '../passes.ts';
import { outpacedText, Presses } from '../presses.ts';
import { awaitingProof } from '../proofs.ts';
import { type Asked, type OrderWish, queue, validateBook, validateOpen } from './admission.ts';
import { cancelUnwanted, correctOldTerms, takeUpTerms } from './corrections.ts';
import { judge, judgeLeftOutOrders, proofOf } from './proof.ts';
import { buyOrderKinds, buyOrderTermsOf, nothing } from './terms.ts';

const bookRef = accountRef('csfloat-buy-orders');

/** The trader's buy orders on CSFloat. A change is sent once, whatever becomes of it. */
export class CsfloatBuyingService implements ProofOwner {
  private readonly passes: Passes;
  private readonly presses = new Presses();

  constructor(private readonly context: CsfloatContext) {
    this.passes = new Passes(context, (accountId) => this.advance(accountId));
  }

  submitCreate(
    accountId: string,
    commandId: string,
    order: { marketHashName: string; maxPriceCents: number; quantity: number },
    authority: Authority,
  ): Promise<StepRow> {
    const { marketHashName: targetId, ...terms } = order;
    // Whoever replaces an order that a list has only left out has two when it comes back.
    const leftOutId = this.context.ledger.perhapsLeftOutOrder(accountId, targetId);
    const wish = { kind: 'CSFLOAT_BUY_ORDER_CREATE', targetId, ...terms, leftOutId } as const;
    return this.submit({ accountId, commandId, authority }, wish);
  }

  submitEdit(
    accountId: string,
    commandId: string,
    targetId: string,
    terms: { maxPriceCents: number; quantity: number; constraints?: CsfloatConstraints },
    authority: Authority,
  ): Promise<StepRow> {
    const wish = { kind: 'CSFLOAT_BUY_ORDER_EDIT', targetId, ...terms } as const;
    return this.submit({ accountId, commandId, authority }, wish);
  }

  submitCancel(
    accountId: string,
    commandId: string,
    targetId: string,
    authority: Authority,
  ): Promise<StepRow> {
    const wish = { kind: 'CSFLOAT_BUY_ORDER_CANCEL', targetId, ...nothing } as const;
    return this.submit({ accountId, commandId, authority }, wish);
  }

  async refresh(accountId: string): Promise<void> {
    await readNow(this.context, accountId, bookRef, 'person');
    this.context.settle.settleNow(accountId);
  }

  needs(action: ActionRow): ProofNeeds {
    return proofOf(this.context, action);
  }

  reconcile(accountId: string): void {
    const { context } = this;
    context.ledger.judgeEndedPurchases(accountId);
    const waiting = awaitingProof(context, accountId, buyOrderKinds);
    for (const { hop, action } of waiting) judge(context, hop, action);
    const isAnyShown = judgeLeftOutOrders(context, accountId);
    const isAnyTakenUp = takeUpTerms(context, accountId);
    const isAnyUnwanted = cancelUnwanted(context, accountId);
    // The end of one may have begun what takes it back.
    if (waiting.length > 0 || isAnyShown || isAnyTakenUp || isAnyUnwanted) this.schedule(accountId);
  }

  schedule(accountId: string): void {
    this.passes.schedule(accountId);
  }

  stop(): void {
    this.passes.stop();
  }

  /**
   * A change is reviewed against the book as it stands now. A correction is kept at once: nothing is sent
   * of it before the book has shown what it corrects.
   */
  private submit(asked: Asked, wish: OrderWish): Promise<StepRow> {
    const { context } = this;
    const { accountId, commandId, authority } = asked;
    const thing = `${accountId} ${wish.targetId}`;
    const things = authority === 'HUMAN' ? [thing] : [];
    return this.presses.during(commandId, things, async (isNewest) => {
      // An order that was to be cancelled still is.
      const isCancel = wish.kind === 'CSFLOAT_BUY_ORDER_CANCEL';
      const meet = () =>
        authority === 'HUMAN' && !isCancel && !isNewest(thing)
          ? { refusal: outpacedText }
          : correctOldTerms(context, asked, wish);
      const corrects = await whatItCorrects(context, commandId, meet, async () => {
        await readStale(context, accountId, ['csfloat-account-status'], 'person');
        await readNow(context, accountId, bookRef, 'person');
      });
      const hop = queue(context, { ...asked, corrects }, wish);
      this.schedule(accountId);
      return hop;
    });
  }

  private async advance(accountId: string): Promise<WakeAtMs> {
    const { context, passes } = this;
    endUnsendable(context, accountId, buyOrderKinds);
    takeUpTerms(context, accountId);
    const changeOf = (hop: StepRow) => this.changeOf(hop);
    const againAtMs = await sendQueued(context, passes, accountId, buyOrderKinds, changeOf);
    // What CSFloat has refused just now frees the way for what corrects it.
    if (!passes.stopped && takeUpTerms(context, accountId)) this.schedule(accountId);
    return againAtMs;
  }

  private changeOf(hop: StepRow): Change {
    const { context } = this;
    const { account_id: accountId } = hop;
    return {
      changedText: 'Connection changed; review the buy order',
      stale: () => staleOf(context, accountId, ['csfloat-buy-orders']),
      ...requestOf(context, hop),
      record: (answer, action) => followAnswer(context, hop, action, answer),
      // Not waited for: one read of the book proves all the changes that went out before it.
      sent: async () => void readNow(context, accountId, bookRef, 'work').catch(() => {}),
    };
  }
}

function requestOf(context: CsfloatContext, hop: StepRow): Pick<Change, 'check' | 'send'> {
  const { buyOrders } = context.ports.csfloat;
  const { account_id: accountId, kind } = hop;
  const target = hop.target_id ?? '';
  const { maxPriceCents, quantity, constraints, ...before } = buyOrderTermsOf(context, hop);
  if (kind === 'CSFLOAT_BUY_ORDER_CANCEL') {
    return {
      check: () => validateOpen(context, accountId, target),
      send: (ref) => buyOrders.remove(accountId, ref, target),
    };
  }
  if (maxPriceCents && quantity && kind === 'CSFLOAT_BUY_ORDER_CREATE') {
    return {
      check: () => validateBook(context, accountId),
      send: (ref) =>
        buyOrders.create(accountId, ref, { marketHashName: target, maxPriceCents, quantity }),
    };
  }
  if (!maxPriceCents || !quantity || constraints === undefined) {
    // Only an older version of the desk has left such a hop.
    const refuse = (): never => {
      throw new Error('Edit terms are missing; review the buy order');
    };
    return { check: refuse, send: refuse };
  }
  return {
    check() {
      const order = validateOpen(context, accountId, target);
      // A quantity that its owner has lowered on CSFloat meanwhile would be bought all the same.
      const isAsReviewed =
        order.properties_json === before.propertiesJson &&
        order.price_cents === (before.priceCentsBefore ?? order.price_cents) &&
        order.quantity === (before.quantityBefore ?? order.quantity);
      if (isAsReviewed) return;
      throw new Error(
        'The buy order changed on CSFloat since it was reviewed; refresh and change it again',
      );
    },
    send: (ref) =>
      buyOrders.update(accountId, ref, target, { maxPriceCents, quantity, constraints }),
  };
}
