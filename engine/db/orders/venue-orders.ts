/*
 * Gathers the functions that read and write venue orders into one object, so that a service can
 * hold a single book instead of a record and a dozen modules. The work stays in the imported
 * functions, which take the record as their first argument. Every field ties one of them to the
 * record this instance was built on, and a caller passes just the arguments that remain. The class
 * adds no state and no checks of its own, so any order of calls that matters comes from the
 * functions behind the fields.
 */
import { on, RecordStore } from '#engine/db/store.ts';
import {
  buyOrdersMissingFrom,
  countStandingSteamBuyOrders,
  hasBoughtSince,
  observeSteamBuyOrders,
  openSteamBuyOrders,
  recordSteamBuyOrderStatus,
  steamBuyOrder,
} from './buy-orders.ts';
import {
  endBoughtUp,
  endRefusedRequest,
  endUnseenRequest,
  lookalikesOf,
  mayHaveBought,
  rebindReservation,
  reserveForRequest,
  wasBoughtUp,
} from './buy-requests.ts';
import { closeOrder, endNotApplied, endOrder, noteReversal } from './endings.ts';
import {
  observeSteamListings,
  priceChangeSentSince,
  setRepriceReadyAt,
  stateSteamPrice,
} from './listings.ts';
import {
  asStoredEvent,
  hasHistoryEvent,
  hasMarketHistory,
  historyFacts,
  putOnSaleBy,
  storeHistoryEvent,
} from './market-history.ts';
import {
  committedAssets,
  earliestOpenedAt,
  goneUngraded,
  newestOnPhoneSince,
  openSteamListingFor,
  openSteamListings,
  order,
  orderByAction,
  orderByVenueId,
  standingOrders,
  steamListing,
  tradeOfListedItem,
} from './orders.ts';
import { isAtPhoneLimit, reachPhoneLimit } from './phone-limit.ts';
import { requestBehind } from './request-behind.ts';
import {
  bindUnseenListing,
  listingsSteamDelisted,
  listingsWeDelisted,
  openBuyOrder,
  openOrder,
} from './requests.ts';
import { listingInTheWay, tellTurnedUp, turnedUp, unwantedListings } from './turned-up.ts';
import { unreadOrders } from './unread.ts';
import { requireMoneyEvidence, requireRoomForBuyOrder } from './wallet-evidence.ts';

/** The book of venue orders, as services hold it. */
export class VenueOrders extends RecordStore {
  /**
   * These initialisers run as soon as the base constructor returns, so this.record has to be set
   * by then. A function that is to join the book must take the record first, or it can't be tied
   * to it in this way.
   */
  readonly order = on(this.record, order);
  readonly byVenueId = on(this.record, orderByVenueId);
  readonly byAction = on(this.record, orderByAction);
  readonly standingOrders = on(this.record, standingOrders);
  readonly goneUngraded = on(this.record, goneUngraded);
  readonly newestOnPhoneSince = on(this.record, newestOnPhoneSince);
  readonly tradeOfListedItem = on(this.record, tradeOfListedItem);
  readonly earliestOpenedAt = on(this.record, earliestOpenedAt);
  readonly committedAssets = on(this.record, committedAssets);

  readonly steamListing = on(this.record, steamListing);
  readonly openSteamListings = on(this.record, openSteamListings);
  readonly openSteamListingFor = on(this.record, openSteamListingFor);
  readonly observeSteamListings = on(this.record, observeSteamListings);
  readonly priceChangeSentSince = on(this.record, priceChangeSentSince);
  readonly stateSteamPrice = on(this.record, stateSteamPrice);
  readonly setRepriceReadyAt = on(this.record, setRepriceReadyAt);
  readonly listingsWeDelisted = on(this.record, listingsWeDelisted);
  readonly listingsSteamDelisted = on(this.record, listingsSteamDelisted);

  /**
   * Gives an empty list when nothing was noted for that account and side. A row that names an
   * order or an asset is noted only if no known order surely matches it, so what comes back may be
   * new to the record and is not simply all that went unread.
   */
  readonly unreadOrders = on(this.record, unreadOrders);
  readonly requestBehind = on(this.record, requestBehind);
  readonly listingInTheWay = on(this.record, listingInTheWay);
  readonly turnedUp = on(this.record, turnedUp);
  readonly tellTurnedUp = on(this.record, tellTurnedUp);
  readonly unwantedListings = on(this.record, unwantedListings);
  readonly reachPhoneLimit = on(this.record, reachPhoneLimit);
  readonly isAtPhoneLimit = on(this.record, isAtPhoneLimit);

  readonly storeHistoryEvent = on(this.record, storeHistoryEvent);
  readonly asStoredEvent = on(this.record, asStoredEvent);
  readonly hasHistoryEvent = on(this.record, hasHistoryEvent);
  readonly hasMarketHistory = on(this.record, hasMarketHistory);
  readonly historyFacts = on(this.record, historyFacts);
  readonly putOnSaleBy = on(this.record, putOnSaleBy);

  readonly steamBuyOrder = on(this.record, steamBuyOrder);
  readonly hasBoughtSince = on(this.record, hasBoughtSince);
  readonly openSteamBuyOrders = on(this.record, openSteamBuyOrders);
  readonly countStandingSteamBuyOrders = on(this.record, countStandingSteamBuyOrders);
  readonly buyOrdersMissingFrom = on(this.record, buyOrdersMissingFrom);
  readonly observeSteamBuyOrders = on(this.record, observeSteamBuyOrders);
  readonly recordSteamBuyOrderStatus = on(this.record, recordSteamBuyOrderStatus);

  /**
   * Returns nothing and throws AdmissionRefused when the wallet or market observation is not
   * fresh. It has to pass before requireRoomForBuyOrder, which works from the last wallet snapshot
   * whatever its age.
   */
  readonly requireMoneyEvidence = on(this.record, requireMoneyEvidence);
  /**
   * Passing holds no money. Until a reservation is written, a second request would be measured
   * against the same cents and could pass as well.
   */
  readonly requireRoomForBuyOrder = on(this.record, requireRoomForBuyOrder);
  readonly reserveForRequest = on(this.record, reserveForRequest);
  readonly rebindReservation = on(this.record, rebindReservation);
  readonly lookalikesOf = on(this.record, lookalikesOf);
  readonly wasBoughtUp = on(this.record, wasBoughtUp);
  readonly mayHaveBought = on(this.record, mayHaveBought);
  readonly endBoughtUp = on(this.record, endBoughtUp);
  readonly endRefusedRequest = on(this.record, endRefusedRequest);
  readonly endUnseenRequest = on(this.record, endUnseenRequest);

  /**
   * Some names from here on are shorter than the functions behind them: open is openOrder, openBuy
   * is openBuyOrder, end is endOrder and close is closeOrder. Ending and closing are two separate
   * functions, so one can't stand in for the other.
   */
  readonly open = on(this.record, openOrder);
  readonly openBuy = on(this.record, openBuyOrder);
  readonly bindUnseenListing = on(this.record, bindUnseenListing);
  readonly endNotApplied = on(this.record, endNotApplied);
  readonly end = on(this.record, endOrder);
  readonly noteReversal = on(this.record, noteReversal);
  readonly close = on(this.record, closeOrder);
}
