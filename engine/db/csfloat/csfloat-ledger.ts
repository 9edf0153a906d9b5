/*
 * Gathers the CSFloat queries and writes, which live as plain functions in the neighbouring
 * modules, into one store object. Each field passes this.record and one function to on(), so all
 * of them work on the same record and the class adds no rules of its own. Only the lookup of the
 * last price change is written here. The fields need this.record when they are initialised, which
 * works because the RecordStore constructor has finished by then.
 */
import type { RecordConnection } from '#engine/db/connection.ts';
import { marketplaceProtection, setMarketplaceProtection } from '#engine/db/protection.ts';
import { on, RecordStore } from '#engine/db/store.ts';
import { lastDoneAt } from '#engine/db/work/steps.ts';
import {
  judgeEndedBuyOrders,
  lookForEndedOrders,
  perhapsLeftOutOrder,
} from './buy-order-endings.ts';
import {
  buyOrder,
  linkBuyOrder,
  observeBuyOrders,
  ordersShownAgain,
  unclaimedBuyOrder,
  unfilteredOrders,
} from './buy-orders.ts';
import { observeConflicts } from './conflicts.ts';
import { fresh, freshComplete } from './freshness.ts';
import { associate } from './identity.ts';
import {
  contract,
  contractsFor,
  disownListing,
  inStall,
  lastListedItemLeftAt,
  unexplainedListings,
  unsettledContracts,
} from './listings.ts';
import {
  holdPartner,
  isKnownUnheld,
  noteOwnHold,
  ownHoldRefusal,
  saleThatMetHold,
} from './own-hold.ts';
import {
  hasOrders,
  observeHiddenStall,
  observeStall,
  publishContract,
  recordAnswer,
} from './publishing.ts';
import {
  csfloatTrade,
  deliveryOf,
  departedTradeIds,
  forgetTrade,
  noteRefundsTaken,
  offersOfSale,
  publishTrade,
  purchasedSince,
  saleToSameBuyer,
} from './sales.ts';
import { judgeEndedPurchases, lookForEndedPurchase } from './undone-purchases.ts';
import { unreadListings } from './unread-listings.ts';
import { lookForUntoldSale } from './untold-sales.ts';

/** What CSFloat has shown of an account's listings, buy orders and trades. */
export class CsfloatLedger extends RecordStore {
  readonly policy = on(this.record, marketplaceProtection);
  readonly setPolicy = on(this.record, setMarketplaceProtection);
  /**
   * Gives null without a usable connection, or when the read's generation is not that of the
   * current connection, so changing the key voids earlier reads. The same holds for freshComplete.
   */
  readonly fresh = on(this.record, fresh);
  /**
   * Takes its age limit from the caller, where fresh applies FRESH_MS, and can reach back past a
   * newer read that was not complete.
   */
  readonly freshComplete = on(this.record, freshComplete);
  /**
   * Null means that no single unit could be told, not that the item is gone. If two units share
   * float, seed and quality, only a matching asset id decides between them.
   */
  readonly associate = on(this.record, associate);
  readonly recordAnswer = on(this.record, recordAnswer);
  readonly publishContract = on(this.record, publishContract);
  readonly observeStall = on(this.record, observeStall);
  readonly hasOrders = on(this.record, hasOrders);
  readonly unreadListings = on(this.record, unreadListings);
  readonly observeHiddenStall = on(this.record, observeHiddenStall);
  readonly observeBuyOrders = on(this.record, observeBuyOrders);
  readonly publishTrade = on(this.record, publishTrade);
  readonly linkBuyOrder = on(this.record, linkBuyOrder);
  readonly buyOrder = on(this.record, buyOrder);
  readonly lookForEndedOrders = on(this.record, lookForEndedOrders);
  readonly perhapsLeftOutOrder = on(this.record, perhapsLeftOutOrder);
  readonly judgeEndedBuyOrders = on(this.record, judgeEndedBuyOrders);
  readonly lookForEndedPurchase = on(this.record, lookForEndedPurchase);
  readonly judgeEndedPurchases = on(this.record, judgeEndedPurchases);
  readonly unfilteredOrders = on(this.record, unfilteredOrders);
  readonly ordersShownAgain = on(this.record, ordersShownAgain);
  readonly contract = on(this.record, contract);
  readonly lastPriceChangeAt = on(this.record, lastPriceChangeAt);
  /**
   * With a window whose knownBefore is 40, a listing first seen in observation 40 is dropped and
   * one first seen in 41 stays, unless it was opened before createdAfter.
   */
  readonly contractsFor = on(this.record, contractsFor);
  readonly unsettledContracts = on(this.record, unsettledContracts);
  /**
   * Touches only a sell listing that is still OPEN and has gone_obs set, so calling it for one
   * that never left the stall, or calling it twice, changes nothing.
   */
  readonly disownListing = on(this.record, disownListing);
  readonly inStall = on(this.record, inStall);
  readonly unexplainedListings = on(this.record, unexplainedListings);
  readonly lastListedItemLeftAt = on(this.record, lastListedItemLeftAt);
  readonly lookForUntoldSale = on(this.record, lookForUntoldSale);
  readonly trade = on(this.record, csfloatTrade);
  readonly departedTradeIds = on(this.record, departedTradeIds);
  readonly forgetTrade = on(this.record, forgetTrade);
  readonly unclaimedBuyOrder = on(this.record, unclaimedBuyOrder);
  readonly purchasedSince = on(this.record, purchasedSince);
  readonly deliveryOf = on(this.record, deliveryOf);
  readonly offersOfSale = on(this.record, offersOfSale);
  readonly noteRefundsTaken = on(this.record, noteRefundsTaken);
  readonly saleToSameBuyer = on(this.record, saleToSameBuyer);
  readonly isKnownUnheld = on(this.record, isKnownUnheld);
  readonly noteOwnHold = on(this.record, noteOwnHold);
  readonly ownHoldRefusal = on(this.record, ownHoldRefusal);
  readonly holdPartner = on(this.record, holdPartner);
  readonly saleThatMetHold = on(this.record, saleThatMetHold);
  readonly observeConflicts = on(this.record, observeConflicts);
}

/**
 * Takes the time from the work steps and not from the listing, so a price change that no
 * CSFLOAT_REPRICE step carried out does not count here.
 */
function lastPriceChangeAt(
  record: RecordConnection,
  accountId: string,
  listingId: string,
): string | null {
  return lastDoneAt(record, accountId, 'CSFLOAT_REPRICE', listingId);
}
