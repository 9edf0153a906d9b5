import { useState } from 'react';
import { bookUnitPrice } from '#shared/money/prices.ts';
import type { BookLevel, OrderBook } from '#shared/venues/order-book.ts';

/** The levels of each side that are shown, and compared. */
export const BOOK_ROWS = 10;

export type Move = 'up' | 'down';
export type LevelChange = Move | 'new';

export interface BookChanges {
  /** By the level's price in cents. */
  bids: ReadonlyMap<number, LevelChange>;
  asks: ReadonlyMap<number, LevelChange>;
  bidUnits: Move | null;
  askUnits: Move | null;
  ask: Move | null;
  bid: Move | null;
  mid: Move | null;
}

/** None unless the book has both sides. */
export function midOf(book: OrderBook): number | null {
  const price = bookUnitPrice(book);
  return price?.basis === 'mid' ? price.cents : null;
}

function move(previous: number | null, next: number | null): Move | null {
  if (previous === null || next === null || previous === next) return null;
  return next > previous ? 'up' : 'down';
}

/** Against all earlier levels, so that one which only rose into view is not new. */
function levelChanges(previous: BookLevel[], next: BookLevel[], rows: number) {
  const before = new Map(previous.map(({ priceCents, quantity }) => [priceCents, quantity]));
  const changes = new Map<number, LevelChange>();
  for (const { priceCents, quantity } of next.slice(0, rows)) {
    const was = before.get(priceCents);
    const change = was === undefined ? 'new' : move(was, quantity);
    if (change) changes.set(priceCents, change);
  }
  return changes;
}

export function bookChanges(
  previous: OrderBook | null,
  next: OrderBook,
  rows: number,
): BookChanges | null {
  if (previous?.currency !== next.currency) return null;
  return {
    bids: levelChanges(previous.bids, next.bids, rows),
    asks: levelChanges(previous.asks, next.asks, rows),
    bidUnits: move(previous.bidUnits, next.bidUnits),
    askUnits: move(previous.askUnits, next.askUnits),
    ask: move(previous.lowestAskCents, next.lowestAskCents),
    bid: move(previous.highestBidCents, next.highestBidCents),
    mid: move(midOf(previous), midOf(next)),
  };
}

/** What this book changed against the one before it. */
export function useBookChanges(book: OrderBook | null): BookChanges | null {
  const [kept, keep] = useState({ book, changes: null as BookChanges | null });
  if (kept.book === book) return kept.changes;
  const changes = book && bookChanges(kept.book, book, BOOK_ROWS);
  keep({ book, changes });
  return changes;
}
