import { beforeEach, expect, test } from 'vitest';
import { revisionMarks } from '../reads/revisions.ts';
import type { OrderState, SteamBucket } from '../schema/alphabets.ts';
import {
  openTestRecord,
  putAccount,
  putItem,
  putObservation,
  putRow,
  rowsOf,
  type TestRecord,
} from '../testing.ts';
import { setActionState } from '../work/actions.ts';
import { currentDesiredState, upsertDesired } from '../work/goals.ts';
import { putAction, putChain, sendAction } from '../work/testing.ts';
import type { BucketedListing } from './listings.ts';
import { commitment, type SteamListingRow } from './orders.ts';
import { VenueOrders } from './venue-orders.ts';

const MINUTE = 60_000;

let record: TestRecord;
let orders: VenueOrders;

beforeEach(() => {
  record = openTestRecord();
  orders = new VenueOrders(record);
  putAccount(record);
  for (const localId of ['ak', 'awp']) putItem(record, 'anna', localId);
});

function seen(
  listingId: string,
  localId = 'ak',
  priceReceiveCents = 100,
  bucket: SteamBucket = 'ACTIVE',
): BucketedListing {
  const asset = { appId: 730, assetId: `asset:${localId}`, marketHashName: `Name of ${localId}` };
  const fee = { feeCents: 15, buyerPriceCents: priceReceiveCents + 15, currency: 3, active: true };
  return { listing: { listingId, asset, priceReceiveCents, ...fee }, bucket };
}

/** A walk that began a minute ago and ends now. */
function walk(...listings: BucketedListing[]) {
  const startedAt = new Date(Date.parse(record.now()) - MINUTE).toISOString();
  const id = putObservation(record, 'anna', 'steam-market', { started_at: startedAt });
  return orders.observeSteamListings('anna', id, listings, record.now());
}

const listing = (id: string) => orders.steamListing('anna', id) as SteamListingRow;

/** Our own request to list an item, sent and not yet seen. */
function request(
  localId = 'ak',
  outcome?: 'AMBIGUOUS' | 'DEFINITIVELY_REJECTED',
  commandId = `list-${localId}`,
) {
  const hop = putChain(record, commandId, localId, ['LIST'])[0];
  const params = { priceReceiveCents: 100 };
  return sendAction(record, putAction(record, hop, 'CREATE_SELL_LISTING', { params }), outcome);
}

test('a walk binds our request to the listing that it became', () => {
  const { id } = request();
  expect(orders.byAction('anna', id)).toMatchObject({
    state: 'SUBMITTED',
    price_cents: 100,
    asset_id: 'asset:ak',
    venue_order_id: null,
  });
  walk(seen('L1'), seen('L2', 'awp', 200, 'ON_HOLD'));
  expect(orders.byAction('anna', id)).toMatchObject({
    order_id: id,
    venue_order_id: 'L1',
    state: 'OPEN',
    confidence: 'proven',
    hash_name: 'Name of ak',
  });
  expect(listing('L2')).toMatchObject({
    order_id: 'L2',
    local_id: 'awp',
    state: 'OPEN_UNTRANSACTABLE',
    buyer_price_cents: 215,
    action_id: null,
  });
  expect(commitment(record, 'anna', 'ak', 'asset:ak')?.order_id).toBe(id);
  expect(orders.committedAssets('anna')).toEqual(new Set(['asset:ak', 'asset:awp']));
});

test('a request sent again takes up its own row, and nothing about it is proven any more', () => {
  const ours = request();
  orders.endNotApplied(ours, putObservation(record, 'anna', 'steam-market'), record.now());
  expect(commitment(record, 'anna', 'ak', 'asset:ak')).toBeUndefined();
  orders.open(ours, 'steam', record.now());
  expect(rowsOf(record, 'SELECT state, confidence, end_evidence FROM venue_order')).toEqual([
    { state: 'SUBMITTED', confidence: 'unknown', end_evidence: null },
  ]);
});

test('a request given up as absent holds its item again once the history shows its sale', () => {
  const ours = request();
  request('awp');
  walk(seen('L2', 'awp'));
  orders.endNotApplied(ours, putObservation(record, 'anna', 'steam-market'), record.now());
  const sale = { assetId: 'asset:ak', priceCents: 100, at: record.now() };
  expect(orders.requestBehind('anna', sale)?.order_id).toBe(ours.id);
  orders.bindUnseenListing('anna', ours.id, 'L1', 'AK');
  expect(commitment(record, 'anna', 'ak', 'asset:ak')).toMatchObject({
    venue_order_id: 'L1',
    hash_name: 'AK',
    state: 'SUBMITTED',
    ended_at: null,
  });
});

test('only a listing that still stands is an open one', () => {
  walk(seen('L1', 'ak', 100), seen('L2', 'awp', 120));
  expect(orders.openSteamListingFor('anna', 'ak')?.venue_order_id).toBe('L1');
  walk(seen('L2', 'awp', 120));
  expect(orders.openSteamListingFor('anna', 'ak')).toBeUndefined();
  expect(orders.openSteamListings('anna').map((row) => row.venue_order_id)).toEqual(['L2']);
});

function putRequest(orderId: string, state: OrderState): void {
  putRow(record, 'venue_order', {
    account_id: 'anna',
    order_id: orderId,
    venue: 'steam',
    side: 'SELL',
    local_id: 'ak',
    asset_id: 'asset:ak',
    state,
    opened_at: record.now(),
  });
}

test.each([
  ['the standing request before ended ones', ['ENDED_NOT_APPLIED', 'SUBMITTED'], 'r1'],
  ['a single ended one that was given up too early', ['ENDED_NOT_APPLIED'], 'r0'],
  ['none when several ended ones could be it', ['ENDED_NOT_APPLIED', 'ENDED_NOT_APPLIED'], 'L1'],
] as const)('a listing takes up %s', (_case, states, own) => {
  const ids = states.map((state, index) => {
    const asked = request('ak', undefined, `list ${index}`);
    if (state !== 'SUBMITTED') {
      orders.endNotApplied(asked, putObservation(record, 'anna', 'steam-market'), record.now());
      setActionState(record, asked.id, 'FAILED', record.now());
    }
    return asked.id;
  });
  walk(seen('L1'));
  const orderId = own === 'L1' ? own : ids[Number(own.slice(1))];
  expect(listing('L1')).toMatchObject({ order_id: orderId, state: 'OPEN', ended_at: null });
});

test.each([
  ['ours if Steam said yes to the request', undefined, true],
  ["somebody else's if it did not", 'AMBIGUOUS', false],
  ["somebody else's if it refused", 'DEFINITIVELY_REJECTED', false],
] as const)('a listing at another price is %s', (_whose, outcome, isOurs) => {
  const { id } = request('ak', outcome);
  walk(seen('L1', 'ak', 9));
  expect(listing('L1').order_id).toBe(isOurs ? id : 'L1');
});

test('a listing whose sale the history named first may still be on the page', () => {
  const { id } = request();
  orders.bindUnseenListing('anna', id, 'L1', null);
  walk(seen('L1'), seen('L2', 'awp'));
  expect(listing('L1').order_id).toBe(id);

  // A listing that the book knows by itself is not bound to a request as well.
  putRequest('r1', 'ENDED_NOT_APPLIED');
  orders.bindUnseenListing('anna', 'r1', 'L2', null);
  expect(orders.order('anna', 'r1')?.venue_order_id).toBeNull();
});

test('a listing that is no longer shown is gone, and back when it is shown again', () => {
  walk(seen('L1'), seen('L2', 'awp'));
  walk(seen('L2', 'awp'));
  expect(listing('L1')).toMatchObject({ state: 'OPEN', gone_obs: expect.any(Number) });
  expect(orders.goneUngraded('anna', 'steam').map((row) => row.order_id)).toEqual(['L1']);
  expect(orders.openSteamListingFor('anna', 'ak')).toBeUndefined();
  // Nothing has explained it yet, so it still holds its item.
  expect(commitment(record, 'anna', 'ak', 'asset:ak')?.order_id).toBe('L1');
  walk(seen('L1'));
  expect(listing('L1').gone_obs).toBeNull();
});

test('an item in two listings waits for a person, and so does its goal', () => {
  upsertDesired(record, {
    accountId: 'anna',
    targetKind: 'sell-listing',
    targetId: 'ak',
    intent: 'LISTED_AT',
    params: {},
    commandId: null,
    now: record.now(),
  });
  walk(seen('L1'), seen('L2'), seen('L3', 'awp'));
  expect(['L1', 'L2', 'L3'].map((id) => listing(id).state)).toEqual([
    'QUARANTINED',
    'QUARANTINED',
    'OPEN',
  ]);
  expect(currentDesiredState(record, 'anna', 'sell-listing', 'ak')?.suspended_reason).toBe(
    'Conflicting open listings require review',
  );
  walk(seen('L1'));
  expect([listing('L1').state, listing('L2').state]).toEqual(['OPEN', 'QUARANTINED']);
});

test('a listing that waits for the phone is told once', () => {
  walk(seen('L1', 'ak', 100, 'PENDING_CONFIRMATION'));
  walk(seen('L1', 'ak', 100, 'PENDING_CONFIRMATION'));
  expect(rowsOf(record, 'SELECT kind, payload_json FROM event')).toEqual([
    {
      kind: 'listing-awaiting-phone-confirmation',
      payload_json: JSON.stringify({ listingId: 'L1', localId: 'ak', hashName: 'Name of ak' }),
    },
  ]);
});

test('a walk that was under way when Steam stated a price leaves that price alone', () => {
  walk(seen('L1'));
  record.clock.forward(MINUTE);
  const statedAt = record.now();
  orders.stateSteamPrice('anna', 'L1', { receiveCents: 90, buyerCents: 104 }, statedAt, null);

  record.clock.forward(MINUTE / 2);
  expect(walk(seen('L1', 'ak', 100))).toEqual([]);
  expect(listing('L1')).toMatchObject({ price_cents: 90, buyer_price_cents: 104 });

  record.clock.forward(2 * MINUTE);
  expect(walk(seen('L1', 'ak', 100))).toEqual([
    { listingId: 'L1', statedCents: 90, observedCents: 100, statedAt },
  ]);
  expect(listing('L1')).toMatchObject({ price_cents: 100, price_stated_cents: null });
  expect(walk(seen('L1', 'ak', 100))).toEqual([]);
});

test.each([
  [4, true],
  [6, false],
])('walks %i minutes apart tell when a new price may change again: %s', (apart, tells) => {
  walk(seen('L1'));
  record.clock.forward(apart * MINUTE);
  walk(seen('L1', 'ak', 110));
  const end = new Date(Date.parse(record.now()) + 5 * MINUTE).toISOString();
  expect(listing('L1').reprice_ready_at).toBe(tells ? end : null);
  record.clock.forward(MINUTE);
  walk(seen('L1', 'ak', 110));
  expect(listing('L1').reprice_ready_at).toBe(tells ? end : null);
});

test('a later price change of ours explains another price than Steam stated', () => {
  const statedAt = record.now();
  record.clock.forward(MINUTE);
  const hop = putChain(record, 'c1', 'ak', ['EDIT_PRICE'])[0];
  record.raw
    .prepare(`UPDATE work_step SET target_id = 'L1', params_json = '{"priceReceiveCents":80}'`)
    .run();
  const sent = (cents: number, since = statedAt) =>
    orders.priceChangeSentSince('anna', 'L1', since, cents);
  const change = putAction(record, hop, 'UPDATE_SELL_LISTING_PRICE');
  expect(sent(80)).toBe(false);
  sendAction(record, change, 'AMBIGUOUS');
  expect([sent(80), sent(81), sent(80, record.now())]).toEqual([true, false, false]);
});

test('only a walk that shows something new makes sums and pages anew', () => {
  const marks = [
    [seen('1')],
    [seen('1')],
    [seen('1', 'ak', 200)],
    [seen('1', 'ak', 200, 'ON_HOLD')],
    [seen('1', 'ak', 200, 'ON_HOLD')],
    [],
    [],
  ].map((listings) => {
    record.clock.forward(10 * MINUTE);
    walk(...listings);
    return revisionMarks(record, ['anna']).find(({ surface }) => surface === 'venue_order');
  });
  expect(marks.map((mark) => mark?.revision)).toEqual([1, 1, 2, 3, 3, 4, 4]);
});
