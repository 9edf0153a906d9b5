import type { Named } from '#shared/answers/catalogue.ts';
import type { InventoryPositionRow } from '#shared/answers/inventory.ts';
import type { NameStatus, ObservedBook } from '#shared/answers/market-data.ts';
import type { UnpricedReason, ValuationPosition } from '#shared/answers/valuation.ts';
import { currencyByCode, SNAPSHOT_CURRENCY } from '#shared/money/currencies.ts';
import { LARGEST_CENTS } from '#shared/money/fees.ts';
import { centsOfUnits, priceAtFloat } from '#shared/money/prices.ts';
import type { BookLevel } from '#shared/venues/order-book.ts';
import type { PriceRow } from '../source/price-snapshot.ts';
import type { FairCurve } from '../store/documents.ts';

const STORAGE_UNIT = 1201;

export function positionOf(row: Named<InventoryPositionRow>): ValuationPosition {
  const { accountId, matchKey, wearBand, category, quantity, floats, main, storage, listed } = row;
  return {
    accountId,
    matchKey,
    wearBand,
    name: row.marketHashName,
    phase: row.skinPhase,
    category,
    rarity: row.rarity?.id ?? null,
    quantity,
    floats,
    main,
    storage,
    listed,
    unpriced: neverPriced(row),
  };
}

function neverPriced(row: Named<InventoryPositionRow>): UnpricedReason | null {
  if (row.catalogueMarketable === false) return 'display-only';
  if (row.defIndex === STORAGE_UNIT) return 'storage-unit';
  // Such as a key that was bought in the game: others of its kind may have a price.
  if (row.cannotTrade === 1) return 'display-only';
  return row.marketHashName === null ? 'unresolved' : null;
}

/** What the shell holds of the market, by name. */
export interface MarketEvidence {
  books: ReadonlyMap<string, ObservedBook>;
  statuses: ReadonlyMap<string, NameStatus>;
  snapshot: { rows: ReadonlyMap<string, PriceRow>; generatedAt: string } | null;
  /** The rows of a snapshot that is too old to be used where a newer book is known. */
  lastRows: ReadonlyMap<string, PriceRow> | null;
}

export interface PriceSource {
  highestBidCents: number | null;
  lowestAskCents: number | null;
  bids: readonly BookLevel[];
  currency: number;
  observedAt: string;
  source: 'snapshot' | 'book';
}

/**
 * The snapshot outranks even a newer book: a total should not jump because an item was looked at. Nor
 * should it fall back on a book of last month because no new snapshot has come for some hours.
 */
export function priceSourceOf(
  { snapshot, lastRows, books }: MarketEvidence,
  name: string,
): PriceSource | 'absent' | null {
  const row = snapshot?.rows.get(name);
  if (row?.absent) return 'absent';
  if (row) return sourceOfRow(row);
  const [book, lastRow] = [books.get(name), lastRows?.get(name)];
  const isLastNewer = lastRow && !lastRow.absent && !(book && book.observedAt > lastRow.asOf);
  if (isLastNewer) return sourceOfRow(lastRow);
  return book ? sourceOfBook(book) : null;
}

function sourceOfRow({ highestBidCents, lowestAskCents, bids, asOf }: PriceRow): PriceSource {
  const currency = SNAPSHOT_CURRENCY;
  return { highestBidCents, lowestAskCents, bids, currency, observedAt: asOf, source: 'snapshot' };
}

export function sourceOfBook(book: ObservedBook): PriceSource {
  const { highestBidCents, lowestAskCents, bids, currency, observedAt } = book;
  return { highestBidCents, lowestAskCents, bids, currency, observedAt, source: 'book' };
}

/** A price beyond all reckoning would stop the whole valuation. It costs its own book only. */
export function isCredible({ lowestAskCents, highestBidCents, bids }: PriceSource): boolean {
  const prices = [lowestAskCents, highestBidCents, ...bids.map(({ priceCents }) => priceCents)];
  return prices.every((cents) => cents === null || cents <= LARGEST_CENTS);
}

interface FloatValue {
  cents: number;
  code: string;
  computedAt: string;
}

/** Each unit at its own float. None unless every unit has one. */
export function floatValueOf(
  { quantity, floats }: ValuationPosition,
  curve: FairCurve | undefined,
): FloatValue | null {
  const doc = curve?.doc;
  const vertices = doc?.fairPrice?.vertices;
  const code = currencyByCode(doc?.currency)?.code;
  if (!doc || !vertices?.length || !code || quantity === 0 || floats.length !== quantity)
    return null;
  let cents = 0;
  for (const float of floats) cents += centsOfUnits(priceAtFloat(vertices, float) ?? 0);
  return { cents, code, computedAt: doc.computedAt ?? curve.fetchedAt };
}
