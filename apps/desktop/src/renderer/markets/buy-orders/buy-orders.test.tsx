import { renderToStaticMarkup } from 'react-dom/server';
import { afterEach, expect, test, vi } from 'vitest';
import type { NamedConstraint } from '#shared/answers/named.ts';
import { bookOf, buyOrder } from '../../testing/buy-orders.ts';
import { StandIn } from '../../testing/stand-in.ts';
import { commitments, factsFor, tableRows } from './book.ts';
import { type BuyOrderDraft, constraintsFromDraft, draftFromFilters } from './draft.ts';
import { filterFieldsFor } from './filter-words.ts';
import { BuyOrderFilters } from './filters.tsx';
import { cancelBuyOrder, refreshBuyOrders } from './flows.ts';
import { type BuyOrderBookRow, buyOrderStatus, cancelFailureText } from './order.ts';
import { checkEdit, judgeEdit, parsePriceCents, parseQuantity } from './terms.ts';

afterEach(() => vi.unstubAllGlobals());

const now = new Date().toISOString();
const pending = { sentAt: now, priceCents: 1250, quantity: 3, filters: [] };

// The columns are the changes to a CSFloat order, its label, and whether it can be cancelled and
// edited. The last rows fix the precedence: a failed cancel outranks a failed change, and anything
// still under way outranks both and blocks both actions. A Steam order cannot be edited even when
// its row says editable.
test.each<[Partial<BuyOrderBookRow>, string, boolean, boolean]>([
  [{}, 'Open', true, true],
  [{ venue: 'STEAM', editable: true }, 'Open', true, false],
  [{ purchased: null }, 'Open', true, true],
  [{ purchased: 1 }, 'Part filled', true, true],
  [{ editFailure: 'no', editable: false }, 'Change failed', true, false],
  [{ editFailure: 'no', cancelFailure: 'no' }, 'Cancel failed', true, true],
  [{ editPending: pending, cancelFailure: 'no' }, 'Changing', false, false],
  [{ cancelSentAt: now, editFailure: 'no' }, 'Cancelling', false, false],
])('an order with %j reads "%s"', (changes, label, canCancel, canEdit) => {
  const status = buyOrderStatus(buyOrder('Case', { venue: 'CSFLOAT', ...changes }));
  expect(status).toMatchObject({ label, canCancel, canEdit });
});

// Underscores become spaces, outer blanks go, the first letter is raised, and a full stop is added
// unless the text already ends in punctuation. The word "constructor" is there because a plain
// object used as a lookup table would find an inherited member under that name.
test.each([
  ['rate_limited', 'Rate limited.'],
  ['constructor', 'Constructor.'],
  [' CSFloat said no ', 'CSFloat said no.'],
  ['Not now!', 'Not now!'],
])('the reason %j reads %j', (reason, text) => {
  expect(cancelFailureText(reason)).toBe(text);
});

test('a cancel that Steam refuses as unknown is no success', async () => {
  const reason = 'unknown-or-completed-order';
  const trading = new StandIn({
    'buyOrder.cancel': () => ({ kind: 'DEFINITIVELY_REJECTED', reason, raw: null }),
  });
  vi.stubGlobal('window', { trading });
  expect(await cancelBuyOrder(buyOrder('Case'))).toEqual({
    tone: 'error',
    title: 'Steam refused to cancel Case',
    detail: 'Steam did not find it open. It may just have filled; the next market read will say.',
  });
});

test.each([
  ['', { STEAM: false, CSFLOAT: false }, { tone: 'info', title: 'Neither venue was read' }],
  ['STEAM', { STEAM: false }, { tone: 'info', title: null }],
  ['', { STEAM: false, CSFLOAT: true }, null],
] as const)('a refresh of %j that read %j reports %j', async (venue, read, report) => {
  const trading = new StandIn({ 'buyOrders.refresh': () => ({ anna: read }) });
  vi.stubGlobal('window', { trading });
  // The report may be null, which toMatchObject does not accept as the received value, so it is
  // wrapped in an object.
  expect({ report: await refreshBuyOrders(['anna'], venue) }).toMatchObject({ report });
  // An empty venue choice means both venues and travels as null.
  expect(trading.sent('buyOrders.refresh')).toMatchObject([{ venue: venue || null }]);
});

const facts = {
  availableCents: 6000,
  balanceObservedAt: null,
  openOrders: 150,
  otherOrdersCents: 2000,
};

// Five at 800 cents are 4,000, and with 2,000 in other orders exactly the 6,000 available, so
// there is no warning. At 1,000 the order fits alone but the sum of 7,000 does not. At 1,201 the
// order alone needs 6,005, and only that stronger warning appears. With no known balance only the
// count of open orders is judged: 151 warns where 150 did not.
test.each([
  [800, {}, []],
  [1000, {}, ["With this account's other CSFloat buy orders ($20.00 USD), that is more than"]],
  [1201, {}, ['Not enough CSFloat balance: this needs up to $60.05 USD']],
  [1201, { availableCents: null, openOrders: 151 }, ['This account has 151 open']],
])('five at %d with %j are allowed, warning of %j', (maxPriceCents, changes, warnings) => {
  expect(checkEdit({ maxPriceCents, quantity: 5 }, { ...facts, ...changes })).toEqual({
    blocking: null,
    warnings: warnings.map((start) => expect.stringContaining(start)),
  });
});

test('a price is dollars and cents, and a quantity a whole number', () => {
  // 0.29 times 100 is slightly less than 29 in floating point, so a conversion that merely cut off
  // the fraction would give 28.
  expect([' $1.5 ', '12.', '0.29'].map(parsePriceCents)).toEqual([150, 1200, 29]);
  for (const text of ['.5', '1,500', '1.555', '-1', '0.00', '€5', '$$5', '']) {
    expect(parsePriceCents(text), text).toBeNull();
  }
  expect([' 12 ', '0', '1.0', '+3', ''].map(parseQuantity)).toEqual([12, null, null, null, null]);
});

const EMPTY = draftFromFilters(null);

// Unfinished but readable input such as "0." passes, and separators alone count as no patterns.
// Equal ends are a valid range, here ".5" and "0.5". In "1;2" the semicolon does not separate, so
// the whole piece is unreadable.
test.each<[Partial<BuyOrderDraft>, string | null]>([
  [{ minFloat: '0.', maxFloat: ' 1.000 ', seeds: ' , ' }, null],
  [{ minFloat: '.5', maxFloat: '0.5' }, null],
  [{ maxFloat: '1.01' }, 'A float is a number from 0 to 1, such as 0.15'],
  [{ minFloat: '00.1' }, 'A float is a number from 0 to 1, such as 0.15'],
  [{ minFloat: '0.3', maxFloat: '0.2' }, 'The lowest float is above the highest'],
  [{ seeds: '1, 1001' }, 'Patterns are whole numbers from 0 to 1000, separated by commas'],
  [{ seeds: '1;2' }, 'Patterns are whole numbers from 0 to 1000, separated by commas'],
  [{ minCharmPattern: '3.5' }, 'A charm pattern is a whole number'],
  [
    { minCharmPattern: '10', maxCharmPattern: '9' },
    'The lowest charm pattern is above the highest',
  ],
])('the draft %j has the problem %j', (changes, problem) => {
  expect(constraintsFromDraft({ ...EMPTY, ...changes }).problem).toBe(problem);
});

const sticker = (stickerId: number, slot: number | null = null) => ({
  stickerId,
  slot,
  name: null,
  imageUrl: null,
});
/**
 * The tiny minimum is deliberate in effect: JavaScript prints it as 1e-7, a form the float pattern
 * refuses, so the draft must hold it in plain digits for it to survive the round trip.
 */
const opening = draftFromFilters([
  { kind: 'float', min: 1e-7, max: null },
  { kind: 'pattern', seeds: [670, 661] },
  { kind: 'stickers', stickers: [sticker(1), sticker(2)] },
]);
/**
 * The `from` draft serves both as the opening state and as the base for what is typed, so
 * `changes` is the whole difference in filters. The sample order stands at $10 and five wanted,
 * which makes a price of "10" no change.
 */
const judged = (price: string, changes: Partial<BuyOrderDraft> = {}, from = opening) =>
  judgeEdit({ price, quantity: '5', draft: { ...from, ...changes } }, from, buyOrder('AK'), facts);

test('filters travel only when they mean something else, and then whole', () => {
  // Patterns in another order with one repeated, and stickers reversed, still mean the same
  // filters.
  const reordered = { seeds: '661, 670 661', stickers: [...opening.stickers].reverse() };
  expect(judged('10', reordered)).toMatchObject({ problem: 'Nothing has changed yet' });
  expect(judged('0.02')).toMatchObject({ problem: 'CSFloat takes no buy order under $0.03 each.' });
  expect(judged('8', reordered)).toEqual({
    kind: 'terms',
    terms: { maxPriceCents: 800, quantity: 5 },
    warnings: [],
  });
  // Adds the second sticker once more, giving ids 1, 2, 2. That differs from 1, 2, so the filters
  // are sent, including the float and patterns that were not touched.
  const doubled = { stickers: [...opening.stickers, ...opening.stickers.slice(1)] };
  expect(judged('10', doubled)).toHaveProperty('terms.constraints', {
    minFloat: 1e-7,
    maxFloat: null,
    paintSeeds: [670, 661],
    minKeychainPattern: null,
    maxKeychainPattern: null,
    appliedStickers: [{ sId: 1 }, { sId: 2 }, { sId: 2 }],
    appliedKeychains: null,
  });
});

test('new filters need no warning about the slots of stickers, which the engine keeps', () => {
  // The sticker sits in slot 0, yet only its id is sent and no warning is raised.
  const row = buyOrder('AK', { filters: [{ kind: 'stickers', stickers: [sticker(1, 0)] }] });
  const draft = draftFromFilters(row.filters);
  const typed = { price: '1', quantity: '5', draft: { ...draft, maxFloat: '0.2' } };
  expect(judgeEdit(typed, draft, row, facts)).toMatchObject({
    terms: { constraints: { appliedStickers: [{ sId: 1 }] } },
    warnings: [],
  });
});

test('filters that had to be mended are sent as mended', () => {
  // The opening draft holds pattern 1001, which is out of range and yields no constraints to
  // compare with. The corrected filters must still go out.
  const verdict = judged('8', { seeds: '7' }, { ...EMPTY, seeds: '1001' });
  expect(verdict).toHaveProperty('terms.constraints.paintSeeds', [7]);
});

// A filter the order already carries can bring its field along: the knife here holds a charm
// pattern and gets that field, while the gun without one does not. An unknown item class is
// offered every field.
test.each([
  ['gun', [], 'float pattern stickers charms'],
  ['knife', ['charm-pattern'], 'float pattern charm-pattern'],
  ['highlight-charm', [], ''],
  [null, [], 'float pattern stickers charms charm-pattern'],
] as const)('a %s that carries %j offers "%s"', (item, held, fields) => {
  expect(filterFieldsFor(item, new Set(held)).join(' ')).toBe(fields);
});

// Null means the venue told nothing, while an empty list means no filters and draws nothing.
// Floats show three to five decimals, 0.123456 becoming 0.12346. Thirteen patterns are cut to
// twelve and a count. The last row shows that stickers come before charm patterns whatever the
// input order, that slot 0 reads as slot 1, and that a minimum of 0 still counts as a limit.
test.each<[NamedConstraint[] | null, string]>([
  [null, 'Filters not reported by the venue'],
  [[], ''],
  [[{ kind: 'float', min: null, max: 0.07 }], 'Float 0.000 – 0.070 Factory New Note'],
  [[{ kind: 'float', min: 0.123456, max: 0.2 }], 'Float 0.12346 – 0.200 MW–FT Note'],
  [
    [{ kind: 'pattern', seeds: [...new Array(13).keys()] }],
    'Patterns #0 #1 #2 #3 #4 #5 #6 #7 #8 #9 #10 #11 +1 more Note',
  ],
  [
    [
      { kind: 'charm-pattern', min: 0, max: null },
      { kind: 'stickers', stickers: [sticker(9, 0)] },
    ],
    'Sticker Sticker 9 slot 1 Charm pattern from 0 Note',
  ],
])('the filters %j are drawn as "%s"', (filters, text) => {
  const markup = renderToStaticMarkup(
    <BuyOrderFilters venue="CSFLOAT" filters={filters} note="Note" />,
  );
  // Each run of adjacent tags becomes one space, which leaves the visible words alone.
  expect(markup.replace(/(<[^>]*>)+/g, ' ').trim()).toBe(text);
});

/**
 * Listed out of order on purpose of the sorting cases: neither name nor price is ascending here.
 * The last two rows must not reach the table, one for its account and one because it does not
 * match.
 */
const orders = [
  buyOrder('C', { venue: 'CSFLOAT', priceCents: 5, firstSeenAt: now }),
  buyOrder('B', { firstSeenAt: null, currency: 3 }),
  buyOrder('A', { venue: 'CSFLOAT' }),
  buyOrder('of another account', { accountId: 'anna', venue: 'CSFLOAT' }),
  buyOrder('filtered out', { matches: false, currency: null }),
];

// A and B come out in that order for both price directions, although the list has B first. B has
// no first-seen time and sorts as the newest: last when ascending, first when descending.
test.each([
  ['', 'price', 'asc', 'CAB'],
  ['', 'price', 'desc', 'ABC'],
  ['', 'seen', 'asc', 'ACB'],
  ['', 'seen', 'desc', 'BCA'],
  ['CSFLOAT', 'name', 'desc', 'CA'],
] as const)('on %j by %s, %s: %s', (venue, sort, direction, names) => {
  const rows = tableRows(orders, ['north_desk'], venue, { sort, direction });
  expect(rows.map(({ hashName }) => hashName).join('')).toBe(names);
});

test('money is added up within one venue, one currency and, for a balance, one account', () => {
  const book = bookOf(orders);
  // The unknown currency comes only from the order that does not match the filter, so totals cover
  // the book beyond what the table shows.
  expect(commitments(book, '').map(({ label }) => label)).toEqual([
    'Committed · Steam · unknown currency',
    'Committed · Steam · EUR',
    'Committed · CSFloat · USD',
  ]);
  expect(commitments(book, 'CSFLOAT')).toMatchObject([{ label: 'Committed' }]);
  // These are A and the order of the other account. A shares its account with C, whose five at 5
  // cents make the 25; its own cost is left out. The other account has no known balance and no
  // further orders.
  expect(orders.slice(2, 4).map((row) => factsFor(book, row))).toMatchObject([
    { availableCents: 6000, openOrders: 2, otherOrdersCents: 25 },
    { availableCents: null, openOrders: 1, otherOrdersCents: 0 },
  ]);
});
