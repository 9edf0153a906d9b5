import { msOfText } from '../instants.ts';

/** A marketplace whose fees the desk knows. */
type FeeMarketplace = 'steam' | 'csfloat';

interface Fee {
  name: string;
  /** Hundredths of a percent, so that a fee is a product of whole numbers. */
  basisPoints: number;
  minimumCents: number;
  rounding: 'floor' | 'ceil';
}

/** From an instant on, sellers with this wallet pay at least so much for each fee. */
interface WalletMinimumChange {
  walletCurrency: number;
  from: string;
  minimumCents: number;
}

interface FeeSchedule {
  label: string;
  /** The amount that the percentages are taken of. */
  chargedOn: 'receive' | 'buyer';
  fees: readonly Fee[];
  /** The amount that a listing states. */
  listPrice: 'receive' | 'buyer';
  source: string;
  walletMinimums?: readonly WalletMinimumChange[];
}

export const MARKETPLACE_FEES: Readonly<Record<FeeMarketplace, FeeSchedule>> = {
  steam: {
    label: 'Steam Community Market',
    chargedOn: 'receive',
    fees: [
      { name: 'Steam transaction fee', basisPoints: 500, minimumCents: 1, rounding: 'floor' },
      { name: 'Counter-Strike 2 fee', basisPoints: 1000, minimumCents: 1, rounding: 'floor' },
    ],
    listPrice: 'receive',
    source: 'The fees that the Community Market states beside its price fields.',
    walletMinimums: [{ walletCurrency: 21, from: '2026-11-20T13:00:00.000Z', minimumCents: 2 }],
  },
  csfloat: {
    label: 'CSFloat',
    chargedOn: 'buyer',
    fees: [{ name: 'CSFloat sale fee', basisPoints: 200, minimumCents: 1, rounding: 'ceil' }],
    listPrice: 'buyer',
    source: 'The sale fee that CSFloat states for its sellers.',
  },
};

/** What is known of the seller. CSFloat charges everyone alike and needs none of it. */
export interface FeeTerms {
  walletCurrency: number | null;
  /** When the sale or the quote is made. A text without a zone is in UTC. */
  at: Date | number | string;
  /** The minimum that Steam itself stated for this wallet; it outranks the dated ones. */
  walletMinimumCents?: number | null;
  /** The step in which prices and fees go up in this wallet, as Steam stated it; a cent if it did not. */
  walletIncrementCents?: number | null;
  /** The most that Steam lets a buyer pay in this wallet, where it has stated that. */
  walletMostCents?: number | null;
}

interface FeeLine {
  name: string;
  cents: number;
}

export interface FeeQuote {
  receiveCents: number;
  buyerCents: number;
  fees: FeeLine[];
}

interface SettledTerms {
  schedule: FeeSchedule;
  /** One for each fee, in the schedule's order. */
  minimums: number[];
  /** Steam lists nothing that brings the seller less than the wallet's minimum. */
  priceFloorCents: number;
  stepCents: number;
}

const BASIS = 10_000;

/** Up to here a price times any fee's basis points is an exact whole number. */
export const LARGEST_CENTS = Math.floor(Number.MAX_SAFE_INTEGER / BASIS);

export function buyerPaysFor(
  marketplace: FeeMarketplace,
  receiveCents: number,
  terms?: FeeTerms,
): number {
  return buyerOf(termsOf(marketplace, terms), whole(receiveCents));
}

export function sellerReceivesFor(
  marketplace: FeeMarketplace,
  buyerCents: number,
  terms?: FeeTerms,
): number {
  return receiveOf(termsOf(marketplace, terms), whole(buyerCents));
}

/** What the marketplace makes of a seller who wants to receive this much. */
export function quoteFromReceive(
  marketplace: FeeMarketplace,
  receiveCents: number,
  terms?: FeeTerms,
): FeeQuote {
  const settled = termsOf(marketplace, terms);
  const asked = whole(receiveCents);
  const buyer = buyerOf(settled, asked);
  const receive =
    settled.schedule.chargedOn === 'receive'
      ? listedReceive(settled, asked)
      : receiveOf(settled, buyer);
  return quote(settled, receive, buyer);
}

/** What the marketplace makes of a buyer's price; on Steam it may snap to a lower one. */
export function quoteFromBuyer(
  marketplace: FeeMarketplace,
  buyerCents: number,
  terms?: FeeTerms,
): FeeQuote {
  const settled = termsOf(marketplace, terms);
  const asked = whole(buyerCents);
  const receive = receiveOf(settled, asked);
  const buyer = settled.schedule.chargedOn === 'receive' ? buyerOf(settled, receive) : asked;
  return quote(settled, receive, buyer);
}

export function listPriceOf(marketplace: FeeMarketplace, { receiveCents, buyerCents }: FeeQuote) {
  return MARKETPLACE_FEES[marketplace].listPrice === 'receive' ? receiveCents : buyerCents;
}

/** The least that one of Steam's fees takes from a seller with this wallet. */
export function steamFeeMinimumCents(
  walletCurrency: number | null,
  at: FeeTerms['at'],
  walletMinimumCents?: number | null,
): number {
  return Math.min(...termsOf('steam', { walletCurrency, at, walletMinimumCents }).minimums);
}

function termsOf(marketplace: FeeMarketplace, terms?: FeeTerms): SettledTerms {
  const schedule = MARKETPLACE_FEES[marketplace];
  const wallet = scheduleWalletMinimum(schedule, terms);
  return {
    schedule,
    minimums: schedule.fees.map((fee) => wallet ?? fee.minimumCents),
    priceFloorCents: wallet ?? 1,
    stepCents: (schedule.walletMinimums && statedCents(terms?.walletIncrementCents)) ?? 1,
  };
}

/** An amount that Steam named for the wallet, where it can be one. */
export function statedCents(cents: unknown): number | null {
  return typeof cents === 'number' && Number.isSafeInteger(cents) && cents >= 1 ? cents : null;
}

function scheduleWalletMinimum(schedule: FeeSchedule, terms?: FeeTerms): number | null {
  if (!schedule.walletMinimums) return null;
  if (!terms) {
    throw new TypeError(
      `${schedule.label} charges by the seller's wallet and the time: pass FeeTerms`,
    );
  }
  const stated = statedCents(terms.walletMinimumCents);
  if (stated !== null) return stated;

  const changes = schedule.walletMinimums.filter(
    (change) => change.walletCurrency === terms.walletCurrency,
  );
  if (changes.length === 0) return null;
  const at = feeInstantOf(terms.at);
  const inForce = changes
    .filter((change) => Date.parse(change.from) <= at)
    .sort((one, other) => Date.parse(other.from) - Date.parse(one.from));
  return inForce[0]?.minimumCents ?? null;
}

function feeInstantOf(at: FeeTerms['at']): number {
  const instant = typeof at === 'string' ? msOfText(at.trim()) : at?.valueOf();
  if (!Number.isFinite(instant)) {
    throw new RangeError(`a fee's time must be an instant, not ${at}`);
  }
  return instant;
}

function whole(cents: number): number {
  if (Number.isSafeInteger(cents) && cents >= 0 && cents <= LARGEST_CENTS) return cents;
  throw new RangeError(
    `a price must be a whole number of cents from 0 to ${LARGEST_CENTS}, not ${cents}`,
  );
}

/** Steam's rounding of every amount: no less than the least, and the nearest step above it. */
function inSteps(cents: number, leastCents: number, stepCents: number): number {
  if (cents <= leastCents) return leastCents;
  if (cents <= stepCents) return stepCents;
  const over = cents % stepCents;
  return cents - over + (over * 2 >= stepCents ? stepCents : 0);
}

function feeOn(fee: Fee, base: number): number {
  const scaled = base * fee.basisPoints;
  const remainder = scaled % BASIS;
  const floor = (scaled - remainder) / BASIS;
  return fee.rounding === 'ceil' && remainder > 0 ? floor + 1 : floor;
}

function feeLines({ schedule, minimums, stepCents }: SettledTerms, base: number): FeeLine[] {
  return schedule.fees.map((fee, index) => ({
    name: fee.name,
    cents: base > 0 ? inSteps(feeOn(fee, base), minimums[index] ?? fee.minimumCents, stepCents) : 0,
  }));
}

function totalFees(settled: SettledTerms, base: number): number {
  return feeLines(settled, base).reduce((total, fee) => total + fee.cents, 0);
}

function totalBasisPoints({ fees }: FeeSchedule): number {
  return fees.reduce((total, fee) => total + fee.basisPoints, 0);
}

function listedReceive({ priceFloorCents, stepCents }: SettledTerms, receive: number): number {
  return receive > 0 ? inSteps(receive, priceFloorCents, stepCents) : receive;
}

/** The next amount above one that Steam lists at. */
function amountAbove({ priceFloorCents, stepCents }: SettledTerms, receive: number): number {
  return receive === 0 ? priceFloorCents : receive - (receive % stepCents) + stepCents;
}

/** The next one below it; 0 below the least. */
function amountBelow({ priceFloorCents, stepCents }: SettledTerms, receive: number): number {
  if (receive <= priceFloorCents) return 0;
  return Math.max(receive - (receive % stepCents || stepCents), priceFloorCents);
}

/** What a buyer is asked where fees come on top. */
function asks(settled: SettledTerms, receive: number): number {
  const listed = listedReceive(settled, receive);
  return listed + totalFees(settled, listed);
}

/** What is left for the seller where fees go off the price. */
function net(settled: SettledTerms, buyer: number): number {
  return Math.max(0, buyer - totalFees(settled, buyer));
}

/** The smallest buyer price that yields the receive amount. */
function buyerOf(settled: SettledTerms, receive: number): number {
  if (receive === 0) return 0;
  if (settled.schedule.chargedOn === 'receive') return asks(settled, receive);

  // Rounding and minimums bend the closed form by a cent or two, so the last steps are searched.
  const share = BASIS - totalBasisPoints(settled.schedule);
  let price = Math.max(receive, Math.floor((receive * BASIS) / share) - 2);
  while (price > receive && net(settled, price - 1) >= receive) price -= 1;
  while (net(settled, price) < receive) price += 1;
  return price;
}

/** The largest receive amount that the buyer price covers. */
function receiveOf(settled: SettledTerms, buyer: number): number {
  if (settled.schedule.chargedOn === 'buyer') return net(settled, buyer);

  const share = BASIS + totalBasisPoints(settled.schedule);
  let receive = listedReceive(settled, Math.floor((buyer * BASIS) / share));
  while (receive > 0 && asks(settled, receive) > buyer) receive = amountBelow(settled, receive);
  for (;;) {
    const more = amountAbove(settled, receive);
    if (asks(settled, more) > buyer) return receive;
    receive = more;
  }
}

function quote(settled: SettledTerms, receiveCents: number, buyerCents: number): FeeQuote {
  const base = settled.schedule.chargedOn === 'receive' ? receiveCents : buyerCents;
  const isNothing = receiveCents === 0 && buyerCents === 0;
  return { receiveCents, buyerCents, fees: isNothing ? [] : feeLines(settled, base) };
}
