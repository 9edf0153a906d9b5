/*
 * Makes up buy orders and the answers of an engine that holds them. Rows come from buyOrder,
 * bookOf adds them up into a book, and engineBidding serves that book for the accounts asked
 * about. Changes are acknowledged but the rows stay as they were, so a test that needs another
 * state has to supply other rows.
 */
import { grouped } from '../lib/grouped.ts';
import type { Book } from '../markets/buy-orders/book.ts';
import type { BuyOrderBookRow } from '../markets/buy-orders/order.ts';
import { picture } from './item-fixtures.ts';
import type { StandInAnswers } from './stand-in.ts';
import { minutesAgo } from './work.ts';

/** An open Steam order for five at 10.00, of which none is bought yet. */
export function buyOrder(
  hashName: string,
  changes: Partial<BuyOrderBookRow> = {},
): BuyOrderBookRow {
  const { priceCents = 1000, quantity = 5, purchased = 0, venue = 'STEAM' } = changes;
  // The default covers a missing count but not null, which is taken as 0 here. With 1200 wanted
  // and 450 bought, 750 remain, and at 31 cents that leaves 23250 open.
  const quantityRemaining = quantity - (purchased ?? 0);
  // The changes are spread last, so they also override derived fields such as openCents. The id
  // comes from the length of the name: two names of equal length need an explicit buyOrderId to
  // differ.
  return {
    accountId: 'north_desk',
    venue,
    buyOrderId: String(8_100_000 + hashName.length),
    hashName,
    priceCents,
    quantity,
    purchased,
    filled: purchased,
    quantityRemaining,
    openCents: (priceCents ?? 0) * quantityRemaining,
    commandId: null,
    state: 'OPEN',
    endedAt: null,
    currency: 1,
    cancelSentAt: null,
    cancelFailure: null,
    constraints: null,
    filters: [],
    editable: venue === 'CSFLOAT',
    editPending: null,
    editFailure: null,
    firstSeenAt: minutesAgo(180),
    observedAt: minutesAgo(2),
    observationComplete: 1,
    imageUrl: picture('#d32ce6'),
    csfloatItem: 'gun',
    ...changes,
  };
}

const CROWN = { name: 'Sticker | Crown (Foil)', imageUrl: picture('#e4ae39') };

/** Orders in every state that a row tells apart. */
export function someBuyOrders(): BuyOrderBookRow[] {
  return [
    buyOrder('AK-47 | Redline (Field-Tested)', {
      venue: 'CSFLOAT',
      filters: [
        { kind: 'float', min: 0.15, max: 0.2 },
        { kind: 'pattern', seeds: [661, 670] },
        { kind: 'stickers', stickers: [{ ...CROWN, stickerId: 76, slot: null }] },
      ],
    }),
    buyOrder('AWP | Asiimov (Well-Worn)', { venue: 'CSFLOAT', quantity: 2 }),
    buyOrder('Fracture Case', { priceCents: 31, quantity: 1200, purchased: 450 }),
    buyOrder('Glock-18 | Fade', { accountId: 'reserve_01', currency: 3, priceCents: 123_456 }),
    buyOrder('P250 | Sand Dune', { priceCents: 3, cancelSentAt: minutesAgo(1) }),
    buyOrder('USP-S | Cortex', { accountId: 'pier_nine', cancelFailure: 'rate_limited' }),
  ];
}

/** The book of these orders, whose CSFloat accounts have 60.00 to spend. */
export function bookOf(rows: BuyOrderBookRow[]): Book {
  // Money is summed by venue and currency together, since cents of different currencies cannot be
  // added. The slice takes the first order of a group just to read those two from it.
  return {
    kind: 'book',
    rows,
    total: rows.length,
    money: grouped(rows, ({ venue, currency }) => `${venue} ${currency}`).flatMap(([, orders]) =>
      orders.slice(0, 1).map(({ venue, currency }) => ({
        venue,
        currency,
        orders: orders.length,
        openCents: orders.reduce((sum, { openCents }) => sum + (openCents ?? 0), 0),
      })),
    ),
    coverage: [],
    balances: [
      { accountId: 'north_desk', venue: 'CSFLOAT', availableCents: 6000, observedAt: null },
    ],
  };
}

/** What an engine with these buy orders answers; it takes every change, and makes none. */
export function engineBidding(rows: readonly BuyOrderBookRow[]): StandInAnswers {
  // Echoes the command's own id as queued, so the page can match the answer to what it sent.
  const admitted = ({ commandId: id, accountId }: { commandId: string; accountId: string }) => ({
    id,
    accountId,
    state: 'QUEUED',
  });
  return {
    'buyOrders.read': ({ accountIds }) =>
      bookOf(rows.filter(({ accountId }) => accountIds.includes(accountId))),
    'buyOrders.refresh': () => ({}),
    'buyOrder.cancel': () => ({ kind: 'SUBMITTED', evidence: 'cancelled', raw: null }),
    'csfloat.buyOrderCancel': admitted,
    'csfloat.buyOrderEdit': admitted,
    'catalogue.accessories': () => [{ ...CROWN, id: 76 }],
  };
}
