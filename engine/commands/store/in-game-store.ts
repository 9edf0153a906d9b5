import type { PurchaseRequest } from '#engine/db/purchases/admission.ts';
import type { SentHopKind } from '#engine/db/purchases/hops.ts';
import type { StorePurchaseRow } from '#engine/db/purchases/purchases.ts';
import { StorePurchaseStore } from '#engine/db/purchases/store-purchases.ts';
import { mainInventoryRef, walletRef } from '#engine/db/reads/surfaces.ts';
import { WorkSteps } from '#engine/db/work/work-steps.ts';
import type { EngineContext, ReadsFacade } from '#engine/kernel/context.ts';
import { runMutation } from '#engine/kernel/executor/executor.ts';
import type { ProofDemand } from '#engine/kernel/refresh/due.ts';
import { isOpenPurchase, type StorePurchaseState } from '#shared/answers/store.ts';
import { errorText } from '#shared/errors.ts';
import type { MutationAnswer } from '#shared/venues/mutation.ts';
import { isGcConnected } from '../context.ts';
import { syncPriceSheet } from './price-sheet.ts';

const APPROVAL_MS = 10 * 60_000;
const ENGLISH = 0;

/** What is to be sent in each state. In any other the purchase waits, or has ended. */
const DUE_STEP: Partial<Record<StorePurchaseState, SentHopKind>> = {
  ADMITTED: 'STORE_INIT',
  INITIALISING: 'STORE_INIT',
  FINALISING: 'STORE_FINALIZE',
  CANCELLING: 'STORE_CANCEL',
};

/** Buys from the CS2 store. A purchase has the id of its command. */
export class InGameStoreService {
  private readonly store: StorePurchaseStore;
  private readonly steps: WorkSteps;
  private readonly advancing = new Set<string>();

  constructor(
    private readonly context: EngineContext,
    private readonly reads: Pick<ReadsFacade, 'want'>,
  ) {
    this.store = new StorePurchaseStore(context.database);
    this.steps = new WorkSteps(context.database);
  }

  syncPriceSheet(accountId: string): Promise<number> {
    return syncPriceSheet(this.context, this.store, accountId);
  }

  /** Admits a purchase and reserves its money. The same request again changes nothing. */
  queue(request: PurchaseRequest): void {
    const { store, context } = this;
    if (store.isAdmitted(request)) return;
    const terms = store.requireTerms(request, context.now());
    this.requireConnected(request.accountId);
    store.admit(request, terms, context.now());
  }

  /** Carries a purchase on until it waits or ends, which may take a person's ten minutes. Never fails. */
  async advance(purchaseId: string): Promise<void> {
    if (this.advancing.has(purchaseId)) return;
    this.advancing.add(purchaseId);
    try {
      await this.inTurn(purchaseId, () => this.sendDue(purchaseId));
      // Outside the account's lock: its other work must not wait while a person decides.
      if (await this.askPerson(purchaseId)) {
        await this.inTurn(purchaseId, () => this.sendDue(purchaseId));
      }
    } catch {
      // The purchase tells why it stopped, unless the record has closed.
    } finally {
      this.advancing.delete(purchaseId);
    }
  }

  /** Writes the cancel down at once: in its turn the purchase would be sent, or even paid, first. */
  async cancel(purchaseId: string): Promise<void> {
    const admitted = this.purchase(purchaseId);
    if (admitted.state === 'ADMITTED') {
      const reason = 'Cancelled before anything was sent to Steam';
      this.store.reject(admitted, reason, this.context.now());
      return;
    }
    const isWritten = this.writeCancel(purchaseId);
    await this.inTurn(purchaseId, async () => {
      if (isWritten || this.writeCancel(purchaseId)) return this.sendDue(purchaseId);
      throw new Error(
        'Steam has not named a transaction to cancel; wait for the next inventory and wallet observation',
      );
    });
  }

  /**
   * Takes up the purchases that a stopped engine, or one without the game, left in the middle of a
   * step. It shows no checkout: one that was cancelled would come back when Steam refuses the cancel.
   */
  resume(accountId: string): void {
    for (const { id, state } of this.store.openPurchases(accountId)) {
      // It waits for its turn, unless it could not write that this had come.
      if (state === 'ADMITTED') void this.advance(id);
      // The purchase tells why it stopped.
      else this.inTurn(id, () => this.sendDue(id)).catch(() => {});
    }
  }

  reconcile(accountId: string): void {
    const now = this.context.now();
    // The items may prove a purchase before any walk has seen the wallet without its money.
    if (this.store.reconcile(accountId, now).includes('COMPLETED')) {
      this.reads.want(accountId, { ref: walletRef, startedAfter: now, priority: 'work' });
    }
  }

  /** The walks that would tell what became of the account's purchases. */
  standingNeeds(accountId: string): ProofDemand[] {
    return this.store
      .proofsAwaitedSince(accountId)
      .flatMap((since) =>
        [mainInventoryRef, walletRef].map((ref) => ({ ref, startedAfter: since, since })),
      );
  }

  purchase(purchaseId: string): StorePurchaseRow {
    const purchase = this.store.purchase(purchaseId);
    if (!purchase) throw new Error('Unknown store purchase');
    return purchase;
  }

  /** Answers false where Steam has no transaction to cancel yet. */
  private writeCancel(purchaseId: string): boolean {
    const purchase = this.purchase(purchaseId);
    if (!isOpenPurchase(purchase)) {
      throw new Error(`Purchase is already ${purchase.state.toLowerCase()}`);
    }
    if (purchase.txnId === null) return false;
    this.store.openCancel(purchase, this.context.now());
    return true;
  }

  private async inTurn(purchaseId: string, work: () => Promise<void>): Promise<void> {
    await this.context.locks.run(this.purchase(purchaseId).accountId, work);
  }

  /** Sends the step that is due, unless it was attempted before. Who calls holds the account's lock. */
  private async sendDue(purchaseId: string): Promise<void> {
    const { store, steps, context } = this;
    const purchase = this.purchase(purchaseId);
    const kind = DUE_STEP[purchase.state];
    if (kind === undefined) return;
    const { hop, action } = store.openAction(purchase, kind, context.now());
    if (hop.state === 'AWAITING_OBSERVATION') return;
    if (action.state !== 'READY') store.noteUnanswered(purchase, kind, context.now());
    // What a person approved or cancelled is not lost with the game. It is resumed when that is back.
    else if (kind !== 'STORE_INIT' && !isGcConnected(context, purchase.accountId)) return;
    else {
      steps.setState(hop.id, 'SENT', context.now());
      try {
        await runMutation(context, action, () => this.send(purchase, kind), {
          validate: () => {
            if (kind !== 'STORE_INIT') return;
            this.requireConnected(purchase.accountId);
            store.requireTermsStand(purchase);
          },
          record: (answer, at) => store.noteAnswer(this.purchase(purchaseId), kind, answer, at),
        });
      } catch (error) {
        const isUnheardOf = kind === 'STORE_INIT' && !context.database.latestAttempt(action.id);
        const end = isUnheardOf ? store.reject : store.failLastOpenHop;
        end(this.purchase(purchaseId), errorText(error), context.now());
        throw error;
      }
    }
    // The inventory may have shown the items before the answer came.
    this.reconcile(purchase.accountId);
  }

  private send(
    { accountId, txnId, terms, lines }: StorePurchaseRow,
    kind: SentHopKind,
  ): Promise<MutationAnswer> {
    const { inGameStore } = this.context.ports;
    if (kind === 'STORE_FINALIZE') return inGameStore.finalizePurchase(accountId, txnId ?? '');
    if (kind === 'STORE_CANCEL') return inGameStore.cancelPurchase(accountId, txnId ?? '');
    return inGameStore.initPurchase(accountId, {
      language: ENGLISH,
      currency: terms.currency,
      lines: lines.map(({ def_index, quantity, unit_price_cents }) => ({
        itemDefId: def_index,
        quantity,
        costInLocalCurrencyCents: unit_price_cents * quantity,
      })),
    });
  }

  /** Shows the checkout of a purchase that waits for it, and answers whether its outcome was taken. */
  private async askPerson(purchaseId: string): Promise<boolean> {
    const { store, context } = this;
    const waiting = () => {
      const purchase = this.purchase(purchaseId);
      return purchase.state === 'AWAITING_APPROVAL' ? purchase : undefined;
    };
    const asked = waiting();
    if (!asked?.txnId) return false;
    store.awaitPerson(asked, context.now());
    const outcome = await context.ports.inGameStore
      .awaitApproval(asked.accountId, asked.txnId, APPROVAL_MS)
      .catch((error) => ({ kind: 'failed', reason: errorText(error) }) as const);
    // It may have been cancelled while its window stood open.
    const purchase = waiting();
    if (!purchase) return false;
    if (outcome.kind === 'failed') store.failLastOpenHop(purchase, outcome.reason, context.now());
    else store.noteCheckout(purchase, outcome, context.now());
    return true;
  }

  private requireConnected(accountId: string): void {
    const { state, detail } = this.context.ports.gc.connectionStatus(accountId);
    if (state === 'CONNECTED') return;
    throw new Error(detail ?? 'The CS2 Game Coordinator is not connected for this account');
  }
}
