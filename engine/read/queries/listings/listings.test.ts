import { beforeEach, expect, test } from 'vitest';
import { CsfloatLedger } from '#engine/db/csfloat/csfloat-ledger.ts';
import { ItemAuthority } from '#engine/db/holdings/authority.ts';
import { touch } from '#engine/db/reads/revisions.ts';
import {
  noon,
  openTestRecord,
  putAccount,
  putItem,
  putObservation,
  putRow,
  type TestRecord,
} from '#engine/db/testing.ts';
import { finishAttempt, startAttempt } from '#engine/db/work/attempts.ts';
import { insertCommand } from '#engine/db/work/commands.ts';
import { awaitConfirmationOf, markDiscardSent } from '#engine/db/work/resolution.ts';
import { insertStep, settleStep, updateStep } from '#engine/db/work/steps.ts';
import { putAction, putChain } from '#engine/db/work/testing.ts';
import type { Page } from '#shared/answers/page.ts';
import type { ListingFilter } from '#shared/commands/types.ts';
import { type ListingsRequest, pageListings } from './pages.ts';
import { listingsSummary } from './summary.ts';

let record: TestRecord;

beforeEach(() => {
  record = openTestRecord();
  putAccount(record, 'anna');
  putAccount(record, 'ben');
});

/** A listing that a walk of Steam showed, of an item that the record need not hold. */
function list(listingId: string, order: Record<string, string | number | null> = {}, steam = {}) {
  const accountId = String(order.account_id ?? 'anna');
  const seen = putObservation(record, accountId, 'steam-market');
  const orderId = `order-${listingId}`;
  putRow(record, 'venue_order', {
    account_id: accountId,
    order_id: orderId,
    venue: 'steam',
    side: 'SELL',
    venue_order_id: listingId,
    hash_name: `Item ${listingId}`,
    price_cents: 87,
    state: 'OPEN',
    opened_at: noon,
    first_seen_obs: seen,
    last_seen_obs: seen,
    ...order,
  });
  putRow(record, 'steam_order', {
    account_id: accountId,
    order_id: orderId,
    buyer_price_cents: 100,
    raw_bucket: 'ACTIVE',
    ...steam,
  });
  touch(record, accountId, 'venue_order');
}

/** A stall that shows one listing of an asset that nobody else knows. */
function stall(listingId: string, floatValue?: number) {
  const item = { assetId: 'x', defIndex: 7, quality: 4, marketHashName: 'AK-47 | Slate' };
  new CsfloatLedger(record).observeStall('anna', putObservation(record, 'anna', 'csfloat-stall'), [
    {
      listingId,
      createdAt: noon,
      type: 'buy_now',
      state: 'listed',
      priceCents: 500,
      item: { ...item, ...(floatValue !== undefined && { floatValue, paintIndex: 3 }) },
    },
  ]);
}

const page = (request: Partial<ListingsRequest> = {}) =>
  pageListings(record, { accountIds: ['anna', 'ben'], ...request });
const rows = (request: Partial<ListingsRequest> = {}) => {
  const answer = page(request);
  if (answer.kind !== 'page') throw new Error(answer.reason);
  return answer.rows;
};
const ids = (request: Partial<ListingsRequest> = {}) => rows(request).map((row) => row.listingId);

test('a listing of which the market alone tells is found by its name, and by its own number', () => {
  for (const id of ['1', '2', '3']) list(id, { asset_id: `a${id}` });
  const found = (filter: ListingFilter) => ids({ filter });
  expect(found({ matchKeys: [''] })).toEqual(['1', '2', '3']);
  expect(found({ matchKeys: ['7:3:4:', 'Item 2'] })).toEqual(['2']);
  expect(found({ holdings: [{ accountId: 'anna', localId: '3' }] })).toEqual(['3']);
});

test('a listing of either venue tells its item, its prices and when it was seen', () => {
  putItem(record, 'anna', 'i1', { paint_wear: 0.2 });
  putRow(record, 'wallet_snapshot', {
    account_id: 'anna',
    observation_id: putObservation(record, 'anna', 'steam-wallet'),
    observed_at: noon,
    balance_cents: 0,
    delayed_balance_cents: 0,
    currency: 3,
  });
  list('1', { local_id: 'i1' }, { raw_bucket: 'PENDING_CONFIRMATION' });
  stall('2', 0.31);
  new ItemAuthority(record).set('anna', ['i1'], 'STRATEGY', noon);
  expect(rows()).toMatchObject([
    {
      venue: 'CSFLOAT',
      listingId: '2',
      state: 'listed',
      buyerPriceCents: 500,
      receiveCents: null,
      currency: 1,
      matchKey: '7:3:4:',
      paintWear: 0.31,
      createdAt: noon,
      authority: null,
    },
    {
      venue: 'STEAM',
      listingId: '1',
      state: 'PENDING_CONFIRMATION',
      buyerPriceCents: 100,
      receiveCents: 87,
      currency: 3,
      matchKey: '7:12:4:',
      awaitingConfirmation: 1,
      firstSeenAt: noon,
      observationComplete: 1,
      nextPriceChangeAt: null,
      authority: 'STRATEGY',
    },
  ]);
});

test('what no walk has shown yet, and what one no longer showed, is not listed', () => {
  list('seen');
  list('unseen', { first_seen_obs: null });
  list('gone', { gone_obs: putObservation(record, 'anna', 'steam-market') });
  list('wanted', { side: 'BUY' });
  expect(ids()).toEqual(['seen']);
});

test.each<[string, ListingFilter, string[]]>([
  ['a percent sign as it stands', { search: [' 50% ', ''] }, ['percent']],
  ['words that stand apart in the name', { search: ['a b'] }, ['percent', 'digits']],
  ['an id, whatever the name', { search: ['nothing', 'digits'] }, ['digits']],
  ['no words', { search: [' '] }, ['percent', 'digits', 'held', '9']],
  ['a state of both venues', { state: 'listed' }, ['9']],
  ['a venue and a state', { venue: 'STEAM', state: 'ON_HOLD' }, ['held']],
  ['no kinds', { matchKeys: [] }, []],
  ['a kind that only CSFloat knows', { matchKeys: ['7::4:'] }, ['9']],
  ['a least wear of 0', { minWear: 0 }, ['held']],
  ['a band', { wearBands: [{ matchKeys: ['7:12:4:'], minWear: 0.05, maxWear: 0.07 }] }, ['held']],
  ['a band beside', { wearBands: [{ matchKeys: ['7:12:4:'], minWear: 0.1, maxWear: 1 }] }, []],
  ['what is applied', { applied: [{ slot: 'sticker-slot' }] }, ['held']],
  [
    'a holding by its asset',
    { holdings: [{ accountId: 'ben', localId: '', assetId: 'a' }] },
    ['held'],
  ],
  ['a holding of another', { holdings: [{ accountId: 'anna', localId: 'i1' }] }, []],
])('a filter can ask for %s', (_what, filter, found) => {
  list('percent', { hash_name: 'A 50% B' });
  list('digits', { hash_name: 'A 500 B' });
  putItem(record, 'ben', 'i1');
  const sticker = { account_id: 'ben', local_id: 'i1', kind: 'sticker-slot', slot: 0, kit_id: 5 };
  putRow(record, 'item_accessory', { ...sticker, observation_id: 1 });
  list('held', { account_id: 'ben', local_id: 'i1', asset_id: 'a' }, { raw_bucket: 'ON_HOLD' });
  stall('9');
  expect(ids({ filter }).sort()).toEqual([...found].sort());
});

test('what has no price comes first among prices, what has no wear last among floats', () => {
  putItem(record, 'anna', 'new', { paint_wear: 0.01 });
  putItem(record, 'anna', 'old', { paint_wear: 0.9 });
  list('1', { local_id: 'old' });
  list('2', { local_id: 'new' }, { buyer_price_cents: 90 });
  list('3', {}, { buyer_price_cents: null });
  expect(ids({ sort: 'price' })).toEqual(['3', '2', '1']);
  expect(ids({ sort: 'float' })).toEqual(['2', '1', '3']);
  expect(ids({ sort: 'float', direction: 'desc' })).toEqual(['1', '2', '3']);

  const first = page({ sort: 'price', pageSize: 1 }) as Page<unknown>;
  const cursor = first.nextCursor;
  expect(first.total.rows).toBe(3);
  expect(ids({ sort: 'price', pageSize: 1, cursor })).toEqual(['2']);
  expect(page({ sort: 'float', pageSize: 1, cursor }).kind).toBe('stale-page');
  record.clock.forward(1);
  putItem(record, 'ben', 'other');
  expect(ids({ sort: 'price', pageSize: 1, cursor })).toEqual(['2']);
});

test('prices in several currencies are put in order by what they are worth', () => {
  list('dollars', { currency: 1 }, { buyer_price_cents: 20_000 });
  list('yen', { currency: 8 }, { buyer_price_cents: 30_000 });
  list('euros', { currency: 3 }, { buyer_price_cents: 19_000 });
  list('cheaper euros', { currency: 3 }, { buyer_price_cents: 18_999 });
  const rates = { USD: 1, JPY: 150, EUR: 0.9 };
  const dearest = (request: Partial<ListingsRequest>) =>
    ids({ sort: 'price', direction: 'desc', ...request });
  expect(dearest({ rates })).toEqual(['euros', 'cheaper euros', 'dollars', 'yen']);
  expect(dearest({}).filter((id) => id.includes('euros'))).toEqual(['euros', 'cheaper euros']);
  const first = page({ sort: 'price', direction: 'desc', rates, pageSize: 3 }) as Page<unknown>;
  expect(dearest({ rates, cursor: first.nextCursor })).toEqual(['yen']);
});

test('a listing keeps its price for a day, counted from its last change of any sort', () => {
  const command = (id: string, kind: string) =>
    insertCommand(record, {
      id,
      correlation_id: id,
      kind,
      state: 'RUNNING',
      reject_reason: null,
      created_at: noon,
    });
  command('again', 'RELIST');
  const relist = insertStep(record, {
    commandId: 'again',
    accountId: 'anna',
    ordinal: 0,
    kind: 'LIST',
    now: noon,
  });
  const { id: action_id } = putAction(record, relist, 'CREATE_SELL_LISTING');
  list('1', { action_id });
  const next = () => rows()[0]?.nextPriceChangeAt;
  expect(next()).toBe('2026-03-03T12:00:00.000Z');

  command('reprice', 'REPRICE');
  const edit = insertStep(record, {
    commandId: 'reprice',
    accountId: 'anna',
    targetId: '1',
    ordinal: 0,
    kind: 'EDIT_PRICE',
    now: noon,
  });
  expect(next()).toBe('2026-03-03T12:00:00.000Z');
  settleStep(record, edit.id, 'DONE', null, '2026-03-02T22:00:00.000Z');
  expect(next()).toBe('2026-03-03T22:00:00.000Z');
});

test.each([
  [2, 'phone'],
  [1, 'email'],
])('a price change that waits for confirmation method %i waits for the %s', (method, confirmBy) => {
  list('1');
  insertCommand(record, {
    id: 'c',
    correlation_id: 'c',
    kind: 'REPRICE',
    state: 'RUNNING',
    reject_reason: null,
    created_at: noon,
  });
  const edit = insertStep(record, {
    commandId: 'c',
    accountId: 'anna',
    targetId: '1',
    ordinal: 0,
    kind: 'EDIT_PRICE',
    params: { priceReceiveCents: 1000, currency: 1 },
    now: noon,
  });
  const change = putAction(record, edit, 'UPDATE_SELL_LISTING_PRICE');
  const answer = { body: { data: { bRequiresConfirmation: true, eConfirmationMethod: method } } };
  const attempt = startAttempt(record, change.id, noon);
  finishAttempt(record, change.id, attempt, 'SUBMITTED', answer, noon);
  expect(rows()[0]?.pendingPriceChange).toBeNull();
  awaitConfirmationOf(record, change.id, noon);
  expect(rows()[0]?.pendingPriceChange).toEqual({
    receiveCents: 1000,
    buyerCents: 1150,
    askedAt: noon,
    confirmBy,
  });
  markDiscardSent(record, change.id, noon);
  expect(rows()[0]?.pendingPriceChange).toMatchObject({ confirmBy, isTakenBack: true });
});

test('a listing that waits for the phone and that nobody wants any more is told apart', () => {
  for (const [id, currency] of Object.entries({ dollars: 1, yen: 8 })) {
    putItem(record, 'anna', id);
    const [hop] = putChain(record, id, id, ['LIST']);
    const change = { resourceKey: `item:${id}`, params: { currency: 1 } };
    const request = putAction(record, hop, 'CREATE_SELL_LISTING', change);
    list(
      id,
      { currency, local_id: id, action_id: request.id },
      { raw_bucket: 'PENDING_CONFIRMATION' },
    );
  }
  expect(ids({ filter: { state: 'TO_DECLINE' } })).toEqual(['yen']);
  const [delist] = putChain(record, 'off', 'dollars', ['DELIST']);
  updateStep(record, delist?.id ?? '', { params_json: '{"listingId":"dollars"}' }, noon);
  expect(ids({ filter: { state: 'TO_DECLINE' } }).sort()).toEqual(['dollars', 'yen']);
  updateStep(record, delist?.id ?? '', { state: 'STOPPED' }, noon);
  expect(ids({ filter: { state: 'PENDING_CONFIRMATION' } })).toEqual(['dollars']);
  expect(rows().map((row) => row.awaitingConfirmation)).toEqual([1, 1]);
});

test('the summary adds up each currency, and counts states whatever venue is asked for', () => {
  list('1', { currency: 1 });
  list('2', { currency: 1 }, { buyer_price_cents: null });
  list('3', { currency: 3 }, { raw_bucket: 'ON_HOLD' });
  stall('9');
  const summary = listingsSummary(record, {
    accountIds: ['ben', 'anna'],
    filter: { venue: 'STEAM', state: 'ACTIVE' },
  });
  const anna = { accountId: 'anna', observedAt: noon, complete: 1 };
  expect(summary).toEqual({
    accountIds: ['anna', 'ben'],
    money: [{ venue: 'STEAM', currency: 1, listings: 2, buyerPriceCents: 100, receiveCents: 174 }],
    states: [
      { venue: 'CSFLOAT', state: 'listed', listings: 1 },
      { venue: 'STEAM', state: 'ACTIVE', listings: 2 },
      { venue: 'STEAM', state: 'ON_HOLD', listings: 1 },
    ],
    coverage: [
      { ...anna, venue: 'STEAM' },
      { ...anna, venue: 'CSFLOAT' },
      { accountId: 'ben', venue: 'STEAM', observedAt: null, complete: 0 },
    ],
  });
  const csfloat = listingsSummary(record, { accountIds: ['anna'], filter: { venue: 'CSFLOAT' } });
  expect(csfloat.money).toEqual([
    { venue: 'CSFLOAT', currency: 1, listings: 1, buyerPriceCents: 500, receiveCents: null },
  ]);
});
