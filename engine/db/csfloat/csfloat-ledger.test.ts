/*
 * Exercises the ledger that turns reads of CSFloat into stored listings, buy orders and trades,
 * and works out how each of them ended. A typical test puts an observation into a fresh record,
 * hands its id to the ledger together with what was seen, and then checks the stored rows or the
 * ledger's answers. Observation ids and start times both matter, because many cases turn on which
 * statement is the later one. Builders supply a default listing, buy order and trade, so a test
 * spells out only the fields it is about.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { revisionMarks } from '#engine/db/reads/revisions.ts';
import { updateStep } from '#engine/db/work/steps.ts';
import { putAction, putChain, sendAction } from '#engine/db/work/testing.ts';
import type { CsfloatBuyOrder, CsfloatListing, CsfloatTrade } from '#shared/venues/csfloat.ts';
import {
  noon,
  openTestRecord,
  putAccount,
  putItem,
  putObservation,
  putRow,
  rowsOf,
} from '../testing.ts';
import { repricedTo } from './answers.ts';
import { VenueConnectionStore } from './connections.ts';
import { CsfloatLedger } from './csfloat-ledger.ts';
import type { ContractWindow } from './listings.ts';
import { listingState } from './publishing.ts';
import { saleEnding } from './sales.ts';

const minute = 60_000;
const seller = '76561198000000001';
const buyer = '76561198000000002';

let record: ReturnType<typeof openTestRecord>;
let ledger: CsfloatLedger;

// Each test gets its own record, so ids such as '900' can be reused. The account carries the
// seller's Steam id, which makes the default trade a sale of this account.
beforeEach(() => {
  record = openTestRecord();
  ledger = new CsfloatLedger(record);
  putAccount(record, 'anna', { steam_id64: seller });
});

const listing = (values: Partial<CsfloatListing> = {}): CsfloatListing => ({
  listingId: '900',
  createdAt: noon,
  type: 'buy_now',
  state: 'listed',
  priceCents: 1000,
  item: { assetId: 'a1', defIndex: 7, marketHashName: 'AK' },
  raw: { secret: 1 },
  ...values,
});

/**
 * Returns the id of the new observation. Tests that need just an id to hang a statement on use it
 * for buy orders and trades too. The cast lets numeric columns such as generation and complete
 * through.
 */
const stall = (values: object = {}) =>
  putObservation(record, 'anna', 'csfloat-stall', values as Record<string, string>);

/** A later read of the buy orders and one of the purchases after it. */
const lookOn = (started_at: string) => {
  for (const surface of ['csfloat-buy-orders', 'csfloat-trades'])
    putObservation(record, 'anna', surface, { started_at, finished_at: started_at });
};

/**
 * Reads the row straight from the table, so ended orders are found as well; ledger.buyOrder gives
 * undefined for those.
 */
const order = (id = '900') =>
  rowsOf(record, `SELECT * FROM venue_order WHERE order_id = '${id}'`)[0];

// A word outside the known ones leaves the listing UNEXPLAINED, with no end time, while its price
// and the word itself are still stored.
test.each([
  ['listed', 'OPEN', 'proven', null],
  ['sold', 'ENDED_FILLED', 'proven', noon],
  ['refunded', 'ENDED_VOIDED_BY_VENUE', 'proven', noon],
  ['delisted', 'ENDED_CANCELLED_EXTERNALLY', 'proven', noon],
  ['frozen', 'UNEXPLAINED', 'unknown', null],
])('a listing CSFloat calls %s is %s', (word, state, confidence, endedAt) => {
  ledger.publishContract('anna', listing({ state: word }), stall());
  expect(order()).toMatchObject({ state, confidence, ended_at: endedAt, price_cents: 1000 });
  expect(ledger.contract('anna', '900')).toMatchObject({ state: word, type: 'buy_now' });
});

// Times are compared as text, so they need one width: '08:00:00Z' would sort after
// '08:00:00.123Z', because 'Z' comes after '.'. Microseconds are cut to milliseconds, and an empty
// or unreadable time is replaced by noon here.
test('the time CSFloat gives a listing is kept in the form that sorts by time', () => {
  const opened = (createdAt: string, listingId: string) => {
    ledger.publishContract('anna', listing({ createdAt, listingId }), stall());
    return ledger.contract('anna', listingId)?.opened_at;
  };
  expect(opened('2026-03-01T08:00:00Z', '1')).toBe('2026-03-01T08:00:00.000Z');
  expect(opened('2026-03-01T08:00:00.123456Z', '2')).toBe('2026-03-01T08:00:00.123Z');
  expect(opened('', '3')).toBe(noon);
  expect(opened('soon', '4')).toBe(noon);
});

test('a request can have made only those listings of its item that are newer than itself', () => {
  const earlier = '2026-03-02T11:59:59.999Z';
  const ofItem = (listingId: string, assetId: string, createdAt = noon) =>
    listing({ listingId, createdAt, item: { ...listing().item, assetId } });
  const watermark = stall();
  ledger.observeStall('anna', watermark, [ofItem('known', 'a1')]);
  const since = [ofItem('new', 'a1'), ofItem('old', 'a1', earlier), ofItem('other', 'a2')];
  ledger.observeStall('anna', stall(), since);
  putAccount(record, 'ben');
  ledger.observeStall('ben', putObservation(record, 'ben', 'csfloat-stall'), [ofItem('his', 'a1')]);

  const found = (window?: ContractWindow) =>
    ledger.contractsFor('anna', 'ak', 'a1', window).map((row) => row.listing_id);
  // The listing 'known' is absent from the second look at the stall and is still found. Another
  // asset and another account's listing of the same asset stay out.
  expect(found()).toEqual(['old', 'known', 'new']);
  // The listing 'new' was created exactly at noon, so the time bound includes its own moment. The
  // listing 'known' falls out although it has the same time, because it was already seen in the
  // watermark observation.
  expect(found({ createdAfter: noon, knownBefore: watermark })).toEqual(['new']);
});

test('only a cancel that went out makes the withdrawal ours', () => {
  const [hop] = putChain(record, 'c1', null, ['CSFLOAT_CANCEL']);
  updateStep(record, hop?.id ?? '', { target_id: '900' }, noon);
  // The action exists at this point but has not been sent, so the first check must still blame the
  // withdrawal on someone else. Only sendAction changes the answer.
  const cancel = putAction(record, hop, 'CSFLOAT_CANCEL');
  expect(listingState(record, 'anna', '900', 'delisted').state).toBe('ENDED_CANCELLED_EXTERNALLY');
  sendAction(record, cancel);
  expect(listingState(record, 'anna', '900', 'delisted').state).toBe('ENDED_CANCELLED_BY_US');
});

test('a listing that left the stall waits for a read that explains it, and its end stays put', () => {
  ledger.observeStall('anna', stall(), [listing(), listing({ listingId: '901' })]);
  expect(ledger.unexplainedListings('anna')).toEqual([]);
  const later = stall();
  ledger.observeStall('anna', later, [listing({ listingId: '901' })]);
  // Absence from the stall alone does not end a listing. It stays OPEN with gone_obs naming the
  // read that missed it, and is queued as unexplained until its own state is read.
  expect(order()).toMatchObject({ state: 'OPEN', gone_obs: later });
  expect(ledger.inStall('anna', '900')).toBe(false);
  expect(ledger.unexplainedListings('anna')).toEqual(['900']);

  ledger.publishContract('anna', listing({ state: 'sold' }), stall());
  // The clock moves between two identical statements to show that repeating 'sold' does not push
  // the end time forward.
  record.clock.forward(minute);
  ledger.publishContract('anna', listing({ state: 'sold' }), stall());
  expect(order()).toMatchObject({ state: 'ENDED_FILLED', ended_at: noon });
  // Seeing the listing in the stall again reopens it and has to clear all traces of the end.
  ledger.observeStall('anna', stall(), [listing()]);
  expect(order()).toMatchObject({
    state: 'OPEN',
    ended_at: null,
    end_reason: null,
    gone_obs: null,
  });
});

test('a read begun before a price answer does not restate the listing; a contradiction is told', () => {
  const events = () => rowsOf(record, `SELECT payload_json FROM event`);
  ledger.observeStall('anna', stall(), [listing()]);
  const [hop] = putChain(record, 'c1', null, ['CSFLOAT_REPRICE']);
  record.clock.forward(20 * minute);
  const answered = record.now();
  const returned = { listingId: '900', priceCents: 800, state: 'listed' };
  const answer = ledger.recordAnswer('anna', returned, 1, answered, answered);
  updateStep(record, hop?.id ?? '', { target_id: '900', observation_id: answer }, answered);
  expect(order()).toMatchObject({ price_cents: 800 });

  // Gives a read that started so many milliseconds before the answer; a negative number puts its
  // start after the answer.
  const begun = (msBefore: number) =>
    stall({ started_at: new Date(Date.parse(answered) - msBefore).toISOString() });
  const seenBefore = order()?.last_seen_obs;
  // This read still shows 1000 because it began two minutes before the answer of 800. It must
  // neither restore the old price, nor count as a sighting, nor raise an event.
  ledger.observeStall('anna', begun(2 * minute), [listing()]);
  expect(order()).toMatchObject({ price_cents: 800, last_seen_obs: seenBefore, gone_obs: null });
  expect(events()).toEqual([]);

  // Begun a minute after the answer, the same price of 1000 is now a real contradiction: it
  // replaces 800 and leaves one event.
  ledger.observeStall('anna', begun(-minute), [listing()]);
  expect(order()).toMatchObject({ price_cents: 1000 });
  expect(events()).toHaveLength(1);
  // An answer about a listing the ledger does not hold is not recorded.
  expect(ledger.recordAnswer('anna', { ...returned, listingId: '7' }, 1, noon, noon)).toBeNull();
});

test('a price answered while a long walk is stored stands as the later statement', () => {
  const walked = putObservation(record, 'anna', 'csfloat-listing');
  const both = [listing(), listing({ listingId: '901' })];
  for (const one of both) ledger.publishContract('anna', one, walked);
  const returned = { listingId: '900', priceCents: 1200, state: 'listed' };
  const answer = ledger.recordAnswer('anna', returned, 1, noon, noon);
  const whole = stall();
  // Names the listings already stored one by one during the walk, and the observation they were
  // stored under. With it the ledger can tell that 900 was restated since, by the answer, while
  // 901 was not.
  const before = { ids: new Set(['900', '901']), observationId: walked };
  ledger.observeStall('anna', whole, both, before);
  const statedIn = (id: string) => ledger.contract('anna', id)?.observation_id;
  // The list passed in still has 900 at 1000, so the price of 1200 below can come only from the
  // answer. For 901 the whole read is the latest statement.
  expect([statedIn('900'), statedIn('901')]).toEqual([answer, whole]);
  expect(order()).toMatchObject({ price_cents: 1200, first_seen_obs: whole, gone_obs: null });
});

test('a price we sent since the answer explains what a read shows', () => {
  const [hop] = putChain(record, 'c1', null, ['CSFLOAT_REPRICE']);
  const watermark = stall();
  const reprice = putAction(record, hop, 'CSFLOAT_REPRICE');
  updateStep(record, hop?.id ?? '', { target_id: '900', params_json: '{"priceCents":700}' }, noon);
  // A planned price explains nothing until its action has gone out. Afterwards it explains only
  // that exact price, and only for a watermark no later than the action: one observation further
  // and it no longer counts.
  expect(repricedTo(record, 'anna', '900', 700, watermark)).toBe(false);
  sendAction(record, reprice);
  expect(repricedTo(record, 'anna', '900', 700, watermark)).toBe(true);
  expect(repricedTo(record, 'anna', '900', 701, watermark)).toBe(false);
  expect(repricedTo(record, 'anna', '900', 700, watermark + 1)).toBe(false);
});

const buyOrder = (values: Partial<CsfloatBuyOrder> = {}): CsfloatBuyOrder => ({
  orderId: '500',
  createdAt: '',
  marketHashName: 'AK',
  priceCents: 90,
  quantity: 3,
  bought: 1,
  properties: { max_float: 0.1 },
  raw: null,
  ...values,
});

// The looks are functions because the table is built before beforeEach has run; ledger is read
// only when a look is made. The number passed in stands for a price, for how many listings to
// leave out, or for a bought count.
test.each<[string, (told: number) => void]>([
  ['stall', (priceCents) => ledger.observeStall('anna', stall(), [listing({ priceCents })])],
  [
    'stall that then holds nothing',
    (left) => ledger.observeStall('anna', stall(), [listing()].slice(left)),
  ],
  [
    'buy orders',
    (bought) => ledger.observeBuyOrders('anna', stall(), [buyOrder({ bought })], noon),
  ],
])('a look at the %s makes sums and pages anew only if it shows something new', (_what, look) => {
  const revision = () =>
    revisionMarks(record, ['anna']).find(({ surface }) => surface === 'venue_order')?.revision;
  // Each state is told twice. Every look brings a new observation id, so the repeats show that a
  // new id alone does not move the revision; only changed content does.
  const isNews = [0, 0, 1, 1].map((told) => {
    const before = revision();
    look(told);
    return revision() !== before;
  });
  expect(isNews).toEqual([true, false, true, false]);
});

// A null count means that it was not told, not that it is zero, so the earlier 1 must survive.
test('what a buy order has bought stays known while a list leaves the count out', () => {
  for (const bought of [1, null])
    ledger.observeBuyOrders('anna', stall(), [buyOrder({ bought })], noon);
  expect(ledger.buyOrder('anna', '500')).toMatchObject({ bought: 1 });
});

// The order is for 3 units. A full count of 3 outweighs our own cancel, a cancel that was refused
// counts as none, and without either an outside cancellation is merely probable.
test.each([
  ['with units left', 1, null, 'ENDED_CANCELLED_EXTERNALLY', 'probable'],
  ['after a cancel of ours', 1, 'SUBMITTED', 'ENDED_CANCELLED_BY_US', 'proven'],
  [
    'after a cancel that CSFloat refused',
    1,
    'DEFINITIVELY_REJECTED',
    'ENDED_CANCELLED_EXTERNALLY',
    'probable',
  ],
  ['with every unit bought, though a cancel was asked', 3, 'SUBMITTED', 'ENDED_FILLED', 'proven'],
] as const)('a buy order gone from the book %s', (_how, bought, cancel, state, confidence) => {
  ledger.observeBuyOrders('anna', stall(), [buyOrder({ bought })], noon);
  expect(ledger.buyOrder('anna', '500')).toMatchObject({
    bought,
    price_cents: 90,
    properties_json: '{"max_float":0.1}',
  });
  if (cancel !== null) {
    const [hop] = putChain(record, 'c1', null, ['CSFLOAT_BUY_ORDER_CANCEL']);
    updateStep(record, hop?.id ?? '', { target_id: '500' }, noon);
    sendAction(record, putAction(record, hop, 'CSFLOAT_BUY_ORDER_CANCEL'), cancel);
  }
  ledger.observeBuyOrders('anna', stall(), [], noon);
  // Leaving the book sets the end at once, but the reason stays unknown until judgeEndedBuyOrders
  // has later reads of the book and of the purchases to go by.
  expect(order('500')).toMatchObject({ confidence: 'unknown', ended_at: noon });
  expect(ledger.buyOrder('anna', '500')).toBeUndefined();
  const later = new Date(Date.parse(noon) + 5 * minute).toISOString();
  lookOn(later);
  ledger.judgeEndedBuyOrders('anna', later);
  expect(order('500')).toMatchObject({ state, confidence });
  // An order that shows up in the book again is open, whatever had been judged about it.
  ledger.observeBuyOrders('anna', stall(), [buyOrder()], noon);
  expect(order('500')).toMatchObject({ state: 'OPEN', ended_at: null, gone_obs: null });
});

/**
 * The trade token here and the raw part of the listing are values that must not reach storage; a
 * later test searches the stored JSON for them.
 */
const trade = (values: Partial<CsfloatTrade> = {}): CsfloatTrade => ({
  tradeId: '40',
  listingId: '900',
  sellerSteamId: seller,
  buyerSteamId: buyer,
  listing: listing({ state: 'sold' }),
  state: 'pending',
  createdAt: noon,
  acceptedAt: null,
  offerId: '77',
  offerState: 2,
  deadlineAt: null,
  verificationMode: null,
  verifySaleAt: null,
  tradeToken: 'tOkEn_42',
  ...values,
});

/** The account's book and purchases, by the minute. */
function buying() {
  // Minutes count from noon and may be negative, which lets a test act out a clock that was set
  // back.
  const at = (minutes: number) => new Date(Date.parse(noon) + minutes * minute).toISOString();
  const look = (minutes: number) => stall({ started_at: at(minutes), finished_at: at(minutes) });
  return {
    look: (minutes: number, ...orders: CsfloatBuyOrder[]) =>
      ledger.observeBuyOrders('anna', look(minutes), orders, at(minutes)),
    buy(tradeId: string, priceCents: number, minutes: number) {
      // A seller other than the account makes this a purchase. Using the trade id as the listing
      // id keeps purchases apart from one another.
      const bought = { tradeId, listingId: tradeId, sellerSteamId: buyer, createdAt: at(minutes) };
      const of = listing({ listingId: tradeId, priceCents });
      ledger.publishTrade('anna', trade({ ...bought, listing: of }), look(minutes));
    },
    judge(minutes: number) {
      // Both reads have to be there before judging, as the judgement rests on a book and purchases
      // seen after the order left.
      lookOn(at(minutes));
      ledger.judgeEndedBuyOrders('anna', at(minutes));
    },
  };
}

// The purchase at 400 is already part of the count of 1 reported at minute 10. The two at 290,
// under the new limit of 300, come on top, so 1 + 2 = 3 fills the order; counting the first again
// would give 4.
test('a buy order whose price was lowered counts what it bought at the old one only once', () => {
  const { look, buy, judge } = buying();
  look(0, buyOrder({ priceCents: 400, bought: 0 }));
  buy('1', 400, 5);
  look(10, buyOrder({ priceCents: 300, bought: 1 }));
  buy('2', 290, 20);
  buy('3', 290, 20);
  look(30);
  judge(35);
  expect(order('500')).toMatchObject({ state: 'ENDED_FILLED', filled: 3 });
});

// The filled count may exceed the quantity: 2 bought against a quantity of 1 is kept as 2, not cut
// down.
test('a buy order lowered to fewer than it has bought is filled', () => {
  const { look, judge } = buying();
  look(0, buyOrder({ quantity: 1, bought: 2 }));
  look(20);
  judge(25);
  expect(order('500')).toMatchObject({ state: 'ENDED_FILLED', quantity: 1, filled: 2 });
});

test('the purchases read after the clock was set back tell of a buy order that left before', () => {
  const { look, buy, judge } = buying();
  look(0, buyOrder({ quantity: 1, bought: 0 }));
  buy('1', 90, 10);
  look(20);
  // By its time this read lies an hour before the order left at minute 20, yet it was made after
  // it. Going by times alone would leave the order waiting for a later read.
  judge(-40);
  expect(order('500')).toMatchObject({ state: 'ENDED_FILLED' });
});

// One purchase at 90 fits both orders, but may be counted once. With both gone, our cancel
// accounts for 500, so the purchase goes to 501. With 501 still standing, its own count of 1 has
// already claimed the purchase.
test.each([
  ['both have left', []],
  ['the one that bought still stands', [buyOrder({ orderId: '501', quantity: 2, bought: 1 })]],
])('a purchase counts for one of two buy orders at the same price (%s)', (_how, left) => {
  const { look, buy, judge } = buying();
  const [hop] = putChain(record, 'c1', null, ['CSFLOAT_BUY_ORDER_CANCEL']);
  updateStep(record, hop?.id ?? '', { target_id: '500' }, noon);
  sendAction(record, putAction(record, hop, 'CSFLOAT_BUY_ORDER_CANCEL'), 'SUBMITTED');
  const orders = ['500', '501'].map((orderId) => buyOrder({ orderId, quantity: 1, bought: 0 }));
  look(0, ...orders);
  buy('1', 90, 10);
  look(20, ...left);
  judge(25);
  expect(order('500')).toMatchObject({ state: 'ENDED_CANCELLED_BY_US', filled: 0 });
  expect(order('501')).toMatchObject({ state: left.length ? 'OPEN' : 'ENDED_FILLED', filled: 1 });
});

// Without an item name, a purchase cannot be tied to the order for certain. One at 80, under the
// limit of 90, makes a fill likely, and none makes a cancellation likely, so both verdicts remain
// 'probable'.
test.each([
  [1, 'ENDED_FILLED'],
  [0, 'ENDED_CANCELLED_EXTERNALLY'],
])('a buy order by expression that %i purchases may be of ends %s, probably', (bought, state) => {
  const { look, buy, judge } = buying();
  look(0, buyOrder({ marketHashName: null, quantity: 1, bought: 0 }));
  if (bought) buy('1', 80, 10);
  look(20);
  judge(25);
  expect(order('500')).toMatchObject({ state, confidence: 'probable', filled: bought });
});

// The row describes a transfer from the other account to this one, so this account's own hold is
// in their_seconds. The 90,000 seconds are 25 hours, told as 2 days, and a reading 25 hours old no
// longer counts.
test.each([
  ['anna', 1, true],
  ['ben', 1, false],
  ['anna', 25, false],
])("%s's own trade hold of %i hours ago is known: %s", (held, hours, isKnown) => {
  putAccount(record, 'ben');
  const startedAt = new Date(Date.parse(noon) - hours * 60 * minute).toISOString();
  putRow(record, 'transfer_hold', {
    account_id: 'ben',
    destination_account_id: 'anna',
    my_seconds: held === 'ben' ? 90_000 : 0,
    their_seconds: held === 'anna' ? 90_000 : 0,
    observation_id: stall({ started_at: startedAt }),
  });
  expect(ledger.ownHoldRefusal('anna', noon)?.includes('for 2 days') ?? false).toBe(isKnown);
});

// The hold of 1,296,000 seconds is 15 days. Hour 30 is more than a day after the first note but
// only 10 hours after the second, so the hold still stands; a note of 0 seconds ends it.
test('a trade hold that is met again is known for a day from then on', () => {
  const at = (hours: number) => new Date(Date.parse(noon) + hours * 60 * minute).toISOString();
  for (const hours of [0, 20]) ledger.noteOwnHold('anna', 1_296_000, at(hours));
  expect(ledger.ownHoldRefusal('anna', at(30))).toContain('for 15 days');
  ledger.noteOwnHold('anna', 0, at(31));
  expect(ledger.ownHoldRefusal('anna', at(32))).toBeNull();
});

// A note may lie somewhat ahead of the present: 5 hours ahead it still counts, 30 hours ahead it
// does not. The note of 0 at hour -4 wins over the one at hour 0 because it was made later, though
// its time is earlier.
test('a trade hold that Steam shows no more is over, also after the clock was set back', () => {
  const at = (hours: number) => new Date(Date.parse(noon) + hours * 60 * minute).toISOString();
  ledger.noteOwnHold('anna', 1_296_000, at(0));
  expect(ledger.ownHoldRefusal('anna', at(-30))).toBeNull();
  expect(ledger.ownHoldRefusal('anna', at(-5))).toContain('for 15 days');
  ledger.noteOwnHold('anna', 0, at(-4));
  expect(ledger.ownHoldRefusal('anna', at(-3))).toBeNull();
});

// The item is stored first so that the sale can be linked to it by asset id. Trade 41 has a
// foreign seller, so it must not create a listing under this account.
test("a sale ends its listing, a purchase leaves the seller's alone, and no token is kept", () => {
  putItem(record, 'anna', 'i1', { asset_id: 'a1', def_index: 7, paint_index: null });
  ledger.publishTrade('anna', trade(), stall());
  ledger.publishTrade(
    'anna',
    trade({
      tradeId: '41',
      listingId: '901',
      listing: listing({ listingId: '901' }),
      sellerSteamId: buyer,
    }),
    stall(),
  );
  expect(order()).toMatchObject({ state: 'ENDED_FILLED', local_id: 'i1' });
  expect(order('901')).toBeUndefined();
  const stored = ledger.trade('anna', '40');
  expect(stored).toMatchObject({ local_id: 'i1', offer_id: '77', state_word: 'pending' });
  expect(stored?.data_json).not.toMatch(/tOkEn|secret/);
  expect(JSON.parse(stored?.data_json ?? '')).toMatchObject({
    buyerSteamId: buyer,
    listing: { priceCents: 1000 },
  });
});

test('a sold listing binds its item until the sale is over', () => {
  // The last argument widens the search to sales whose item is not identified. No item is stored
  // in this test, so sale 900 turns up for a foreign asset id only with that flag set.
  const binding = (assetId: string, orUnidentified = false) =>
    ledger.unsettledContracts('anna', 'i1', assetId, orUnidentified).map((row) => row.listing_id);
  ledger.publishTrade('anna', trade(), stall());
  expect(binding('a1')).toEqual(['900']);
  expect(binding('other')).toEqual([]);
  expect(binding('other', true)).toEqual(['900']);
  // The item of the unidentified sale has left for good.
  ledger.publishTrade('anna', trade({ offerState: 3 }), stall());
  expect(binding('other', true)).toEqual([]);
  ledger.publishTrade('anna', trade({ state: 'verified' }), stall());
  expect(binding('a1')).toEqual([]);
});

// Among these cases only a failed sale that itself reports offer state 3 counts as reversed. A
// Steam offer stored as ACCEPTED does not make up for a sale that reports 2, and a pending sale
// has no ending yet.
test.each([
  ['pending', 3, 'ACCEPTED', null],
  ['failed', 3, null, 'reversed'],
  ['failed', 2, 'ACCEPTED', null],
  ['failed', 2, 'DECLINED', null],
  ['failed', 2, null, null],
])('a %s sale with offer state %s and a Steam offer %s ended %s', (state, code, status, ending) => {
  if (status !== null) {
    putRow(record, 'trade_offer', {
      account_id: 'anna',
      offer_id: '77',
      counterparty_steam_id64: buyer,
      direction: 'SENT',
      state_code: 2,
      status,
      created_at: noon,
      updated_at: noon,
      first_seen_obs: stall(),
      last_seen_obs: stall(),
    });
  }
  ledger.publishTrade('anna', trade({ state, offerState: code }), stall());
  expect(saleEnding(record, 'anna', ledger.trade('anna', '40')!)).toBe(ending);
});

test('a painted unit is known by float and seed, any other by its asset and kind', () => {
  const paint = { paint_index: 12, paint_wear: 0.05, paint_seed: 100, quality: 4 };
  const told = {
    assetId: 'new',
    defIndex: 7,
    marketHashName: 'AK',
    paintIndex: 12,
    floatValue: 0.05,
    paintSeed: 100,
    quality: 4,
  };
  putItem(record, 'anna', 'i1', { ...paint, asset_id: 'old' });
  // The asset ids differ, 'new' against 'old', so float and seed alone make this match.
  expect(ledger.associate('anna', told)).toBe('i1');
  putItem(record, 'anna', 'i2', { ...paint, asset_id: 'newer' });
  // Two stored items now share the same paint values and neither has the told asset id, so the
  // answer is null rather than a guess. Once the asset id fits one of them, it settles the choice.
  expect(ledger.associate('anna', told)).toBeNull();
  expect(ledger.associate('anna', { ...told, assetId: 'newer' })).toBe('i2');
  // CSFloat may leave out the quality.
  const { quality: _, ...untold } = { ...told, assetId: 'newer' };
  expect(ledger.associate('anna', untold)).toBe('i2');
  putItem(record, 'anna', 'case', { paint_index: null, def_index: 4001, asset_id: 'c1' });
  const crate = { assetId: 'c1', defIndex: 4001, marketHashName: 'Case' };
  expect(ledger.associate('anna', crate)).toBe('case');
  // A float told for an item stored without paint contradicts it, so even an equal asset id does
  // not match.
  expect(ledger.associate('anna', { ...crate, floatValue: 0.1 })).toBeNull();
});

// The first read carries generation 1 before a connection exists, and becomes usable once that
// generation is connected. Throttling leaves it usable, an invalid key does not, and connecting as
// generation 2 retires it for good.
test('a read counts only for the connection it was made under', () => {
  const connections = new VenueConnectionStore(record);
  const connect = (generation: number) =>
    connections.connect({
      accountId: 'anna',
      venue: 'csfloat',
      remoteSteamId: seller,
      credentialRef: 'csfloat-api-key:anna:1',
      credentialVersion: 1,
      generation,
      now: noon,
    });
  const isFresh = () => ledger.fresh('anna', 'csfloat-stall', record.now()) !== null;
  stall({ generation: 1 });
  expect(isFresh()).toBe(false);
  connect(1);
  record.clock.forward(4 * minute);
  expect(isFresh()).toBe(true);
  connections.markStatus('anna', 'csfloat', 'THROTTLED', 'csfloat-throttled', noon);
  expect(isFresh()).toBe(true);
  connections.markStatus('anna', 'csfloat', 'INVALID_KEY', 'csfloat-invalid-key', noon);
  expect(isFresh()).toBe(false);
  connect(2);
  expect(isFresh()).toBe(false);
  stall({ generation: 2 });
  // The newest read is incomplete, which makes fresh answer null; freshComplete looks past it to
  // the complete read just before.
  stall({ generation: 2, complete: 0 });
  expect(isFresh()).toBe(false);
  expect(ledger.freshComplete('anna', 'csfloat-stall', record.now(), minute)).not.toBeNull();
});

test('on a young record too, the listed items that have left are looked for among the listings alone', () => {
  const asked = vi.spyOn(record.raw, 'prepare');
  ledger.lastListedItemLeftAt('anna');
  // The statement has to be taken from the spy before the next line, because preparing the EXPLAIN
  // goes through the same spy and would become the last call.
  const text = asked.mock.lastCall?.[0] ?? '';
  const plan = record.raw.prepare(`EXPLAIN QUERY PLAN ${text}`).all('anna');
  // In SQLite's plan, SEARCH stands for a lookup and SCAN for walking a whole table. The array
  // must match in length and order: listings come first, then their items through the named index,
  // then the last lookup.
  expect(plan).toMatchObject([
    { detail: expect.stringContaining('SEARCH o ') },
    { detail: expect.stringContaining('SEARCH item USING INDEX item_account_local_id') },
    { detail: expect.stringContaining('SEARCH gone ') },
  ]);
});
