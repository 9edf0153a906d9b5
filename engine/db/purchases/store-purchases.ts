/*
 * Gathers the functions on sheets and purchases into one object that shares a single record
 * connection. The usual path runs from a published sheet through admission, the opened actions and
 * their noted answers to reconciliation against later walks. The rules live in the functions
 * themselves; this class only binds them.
 */
import { on, RecordStore } from '#engine/db/store.ts';
import { admitPurchase, isAdmitted, requireTerms, requireTermsStand } from './admission.ts';
import { awaitPerson, noteAnswer, noteCheckout, noteUnanswered } from './answers.ts';
import { rejectPurchase } from './endings.ts';
import { failLastOpenHop, openAction, openCancel } from './hops.ts';
import { proofsAwaitedSince, reconcilePurchases } from './proof.ts';
import { openPurchases, storePurchase } from './purchases.ts';
import { confirmSheet, markUnparseable, publishSheet, storeSheet } from './sheet.ts';

/** The CS2 store's sheet and purchases, as its service holds them. */
export class StorePurchaseStore extends RecordStore {
  /**
   * Field initialisers run as soon as the base constructor returns, so the record must be set by
   * then.
   */
  readonly sheet = on(this.record, storeSheet);
  readonly publishSheet = on(this.record, publishSheet);
  readonly confirmSheet = on(this.record, confirmSheet);
  readonly markUnparseable = on(this.record, markUnparseable);

  readonly purchase = on(this.record, storePurchase);
  readonly openPurchases = on(this.record, openPurchases);

  readonly isAdmitted = on(this.record, isAdmitted);
  readonly requireTerms = on(this.record, requireTerms);
  readonly admit = on(this.record, admitPurchase);
  readonly requireTermsStand = on(this.record, requireTermsStand);

  readonly openAction = on(this.record, openAction);
  readonly openCancel = on(this.record, openCancel);
  readonly awaitPerson = on(this.record, awaitPerson);
  readonly noteCheckout = on(this.record, noteCheckout);
  readonly noteAnswer = on(this.record, noteAnswer);
  readonly noteUnanswered = on(this.record, noteUnanswered);
  readonly failLastOpenHop = on(this.record, failLastOpenHop);
  readonly reject = on(this.record, rejectPurchase);

  /**
   * Tells from which instants walks can serve as proof; reconcile then judges the open purchases
   * by the latest walks.
   */
  readonly proofsAwaitedSince = on(this.record, proofsAwaitedSince);
  readonly reconcile = on(this.record, reconcilePurchases);
}
