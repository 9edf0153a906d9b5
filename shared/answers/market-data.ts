import type { Conversion, FxRates } from '../money/amounts.ts';
import type { CurvePoint, PriceBasis } from '../money/prices.ts';
import type { OrderBook } from '../venues/order-book.ts';
import type { ItemVariant, ItemVariants } from './catalogue.ts';

/** An order book with the market name it is of and the time at which it was read. */
export interface ObservedBook extends OrderBook {
  name: string;
  observedAt: string;
}

/** What the last read of a name's order book found. */
export interface NameStatus {
  name: string;
  kind: 'ok' | 'absent' | 'unknown';
  lastAttempt: string;
  /** Reads that brought no book since the last one that did. */
  attempts: number;
  /** Until then the name is read only when a view asks for it. */
  notBefore: string | null;
  /** Why the read failed. */
  detail: string | null;
}

/**
 * What one unit of each name goes for, by the last book that Steam showed this connection. It is null where
 * Steam has no market, and what was never read is missing.
 */
export type StoredPrices = Record<
  string,
  { cents: number; currency: number; basis: PriceBasis; observedAt: string } | null
>;

/** The top of the first book that was read on a UTC day. */
export interface BookDay {
  day: string;
  currency: number;
  highestBidCents: number | null;
  lowestAskCents: number | null;
  bidUnits: number;
  askUnits: number;
}

export interface HistoryPoint {
  /** Unix seconds. */
  time: number;
  medianCents: number;
  purchases: number;
}

export interface PriceHistory {
  currency: number;
  points: HistoryPoint[];
}

/** The answer of "item.history". */
export interface StoredHistory extends PriceHistory {
  name: string;
  fetchedAt: string;
}

export type CurveVenue = 'steam' | 'csfloat';

export interface CurveSeries {
  vertices: CurvePoint[];
  asOf: string | null;
}

export interface CurveSegments {
  segments: CurvePoint[][];
  asOf: string | null;
}

export interface CurveListing {
  id: string;
  float: number | null;
  price: number;
}

/** A skin's prices by float, in units of the currency with a fraction. */
export interface CurveDocument {
  venue: CurveVenue;
  marketHashName: string;
  /** A three-letter code. */
  currency: string;
  floatRange: { min: number; max: number } | null;
  computedAt: string | null;
  fairPrice: CurveSeries | null;
  lowestAsk: CurveSeries | null;
  highestBid: CurveSegments | null;
  listings: CurveListing[];
  listingsAsOf: string | null;
}

/** The answer of "item.curve". */
export interface StoredCurve {
  venue: CurveVenue;
  name: string;
  fetchedAt: string;
  etag: string | null;
  /** None when the maker has no curve of the name. */
  doc: CurveDocument | null;
}

/** The answer of "market.fx". */
export interface StoredFxRates extends FxRates {
  fetchedAt: string;
}

export type BookEventKind =
  'book' | 'absent' | 'unknown' | 'fill-progress' | 'fill-complete' | 'rate' | 'stopped';

/** Why no order book is read: Steam has turned a read away, fails by itself, or could not be reached. */
export type StopCause = 'refused' | 'failing' | 'no-answer';

/** The answer of "market.status". */
export interface BookSchedulerStatus {
  running: boolean;
  visible: boolean;
  /** Steam answers slowly, or the window has been hidden for long. */
  paused: boolean;
  slowedUntil: string | null;
  stoppedUntil: string | null;
  /** Of the last stop, if there was one. */
  stopCause: StopCause | null;
  fillRps: number;
  offeredRps: number;
  inFlight: number;
  fillInFlight: number;
  demandQueued: number;
  fillQueued: number;
  fillTotal: number;
  fillDone: number;
  /** At the pace that Steam allows. None while what the accounts ask comes first, which may go on all day. */
  fillMinutesLeft: number | null;
  lastLatencyMs: number | null;
  medianLatencyMs: number | null;
  baselineMs: number | null;
  reads: number;
  lastEvent: BookEventKind | null;
}

/** How far the first reading of all held books has come. */
export type FillWord = 'stopped' | 'slowed' | 'paused' | 'filling' | 'idle' | 'complete';

export type CurveDeferral = 'budget' | 'server' | 'sign-in';

export interface CurveFillStatus {
  state: 'deferred' | 'idle' | 'filling' | 'complete';
  done: number;
  total: number;
  resumesAt: string | null;
  deferredBy: CurveDeferral | null;
}

/** A book's prices in the base currency; none when it is in that already, or without a rate. */
export interface ConvertedQuote {
  mid: Conversion | null;
  ask: Conversion | null;
  bid: Conversion | null;
}

/** What one account holds of a market name, in one kind and wear. */
interface ItemHolding {
  accountId: string;
  quantity: number;
  main: number;
  storage: number;
  listed: number;
  minWear: number | null;
}

export interface ItemPageAnswer {
  name: string;
  holdings: ItemHolding[];
  book: ObservedBook | null;
  status: NameStatus | null;
  daily: BookDay[];
  base: string;
  converted: ConvertedQuote;
}

export interface ItemWatchAnswer {
  book: ObservedBook | null;
  status: NameStatus | null;
  /** The book was read as the account sees it, in the currency of its wallet. */
  own: boolean;
  converted: ConvertedQuote;
}

interface HeldVariant extends Omit<ItemVariant, 'keys' | 'band'> {
  /** None when the engine could not count it. */
  held: number | null;
}

export interface ItemVariantsAnswer extends Omit<ItemVariants, 'variants'> {
  variants: HeldVariant[];
}
