/*
 * Puts rows into tables of the older schema, runs the whole upgrade on them, and reads the new
 * tables to see what each row became. The first tests follow sell listings, buy orders and CSFloat
 * listings into `venue_order`, with the fields of one venue joined from a table of its own. The
 * later ones cover evidence about assets, the state of surfaces, and the rollback when row counts
 * differ. Old rows must be put before `old.upgrade()`, since the upgrade drops the tables that
 * held them.
 */
import { beforeEach, expect, test } from 'vitest';
import { longAgo, OldRecord } from './testing.ts';

let old: OldRecord;
// A fresh record for each test, because several tests put rows under the same ids, such as listing
// 900, and must not see each other's.
beforeEach(() => {
  old = new OldRecord();
  old.put('observation', {
    id: 2,
    account_id: 'anna',
    surface: 'steam-market',
    started_at: longAgo,
    finished_at: '2025-11-03T08:00:00.000Z',
    complete: 1,
  });
});

/**
 * The first and last observations differ (1 and 2), and so do the two prices (100 and 115), so a
 * value copied from the wrong column shows up in the result.
 */
const listing = (status: string) =>
  old.put('market_listing', {
    account_id: 'anna',
    listing_id: '900',
    status,
    asset_id: 'a1',
    hash_name: 'AK',
    price_receive_cents: 100,
    buyer_price_cents: 115,
    hold_until: '2025-11-09T08:00:00.000Z',
    first_seen_obs: 1,
    last_seen_obs: 2,
  });

// An unknown status is kept but quarantined, without a raw bucket. For an ABSENT listing the old
// `last_seen_obs` is the observation that found it missing. So 1 and 2 become last seen in 1 and
// gone in 2, while the other cases stay last seen in 2.
test.each([
  ['ACTIVE', 'OPEN', 'proven', 'ACTIVE', 2, null],
  ['ON_HOLD', 'OPEN_UNTRANSACTABLE', 'proven', 'ON_HOLD', 2, null],
  ['SOMETHING', 'QUARANTINED', 'proven', null, 2, null],
  ['ABSENT', 'UNEXPLAINED', 'unknown', null, 1, 2],
])('a Steam listing that was %s is %s', (status, state, confidence, bucket, seen, gone) => {
  listing(status);
  old.upgrade();
  // The inner join also proves that a `steam_order` row was written under the same order id, as
  // `raw_bucket` and `buyer_price_cents` come from there.
  expect(old.rows('SELECT * FROM venue_order JOIN steam_order USING (order_id)')).toMatchObject([
    {
      order_id: '900',
      side: 'SELL',
      state,
      confidence,
      raw_bucket: bucket,
      price_cents: 100,
      buyer_price_cents: 115,
      opened_at: longAgo,
      first_seen_obs: 1,
      last_seen_obs: seen,
      gone_obs: gone,
    },
  ]);
});

// What the order already knows wins: asset a9 and price 90 stay, though the listing says a1 and
// 100. Only the missing name is taken over. The order stays OPEN even though the listing is
// ABSENT.
test('a listing fills the gaps of the order that stands for it, and leaves its state', () => {
  listing('ABSENT');
  // The venue 'bazaar' must have become 'steam' before listings are matched to orders. Otherwise
  // listing 900 would find no order and would be added as a second row.
  old.put('venue_order', {
    account_id: 'anna',
    order_id: 'ours',
    venue: 'bazaar',
    side: 'SELL',
    venue_detail_json: '{"assetId":"a9"}',
    venue_order_id: '900',
    price_receive_cents: 90,
    state: 'OPEN',
    confidence: 'proven',
    opened_at: longAgo,
  });
  old.upgrade();
  // The order had no last sighting, so it takes the listing's first one, 1. The listing's last
  // one, 2, becomes `gone_obs`.
  expect(old.rows('SELECT * FROM venue_order')).toMatchObject([
    {
      order_id: 'ours',
      venue: 'steam',
      asset_id: 'a9',
      hash_name: 'AK',
      price_cents: 90,
      state: 'OPEN',
      last_seen_obs: 1,
      gone_obs: 2,
    },
  ]);
});

// The second case has both a full purchase, 5 of 5, and a cancel that was tried, and the purchase
// wins. The last case differs from the third only in the missing attempt, which makes the ending
// external and merely probable.
test.each([
  ['stands', 1, 3, false, 'OPEN', 'proven'],
  ['bought everything', 0, 5, true, 'ENDED_FILLED', 'proven'],
  ['was cancelled by us', 0, 3, true, 'ENDED_CANCELLED_BY_US', 'proven'],
  ['was cancelled elsewhere', 0, 3, false, 'ENDED_CANCELLED_EXTERNALLY', 'probable'],
])('a Steam buy order that %s', (_case, active, purchased, cancelled, state, confidence) => {
  old.put('buy_order', {
    account_id: 'anna',
    buy_order_id: '5',
    hash_name: 'Case',
    price_cents: 40,
    quantity: 5,
    purchased,
    active,
    first_seen_obs: 1,
    last_seen_obs: 2,
  });
  // The cancel action is there in all four cases. It counts as ours only once an attempt belongs
  // to it.
  old.putAction('cancel', 'CANCEL_BUY_ORDER', { params_json: '{"buyOrderId":"5"}' });
  if (cancelled) old.put('attempt', { id: 't', action_id: 'cancel', started_at: longAgo });
  old.upgrade();
  expect(old.rows('SELECT * FROM venue_order')).toMatchObject([
    { order_id: '5', side: 'BUY', filled: purchased, state, confidence, opened_at: longAgo },
  ]);
});

// The contract's own word decides the state. A listing that is still 'listed' stays OPEN although
// a cancel of it is DONE, and an unknown word such as 'frozen' gives UNEXPLAINED.
test.each([
  ['listed', 'OPEN', null],
  ['sold', 'ENDED_FILLED', 'CSFloat reports the listing sold'],
  ['delisted', 'ENDED_CANCELLED_BY_US', 'CSFloat reports the listing delisted'],
  ['frozen', 'UNEXPLAINED', null],
])('a CSFloat listing that was %s is %s', (word, state, reason) => {
  old.putAction('cancel', 'CSFLOAT_CANCEL', { goal: 'csfloat-operation' });
  old.put('csfloat_operation', {
    id: 'o1',
    command_id: 'c1',
    account_id: 'anna',
    kind: 'CANCEL',
    state: 'DONE',
    action_id: 'cancel',
    listing_id: '900',
    created_at: longAgo,
    updated_at: longAgo,
  });
  old.put('csfloat_contract', {
    account_id: 'anna',
    listing_id: '900',
    asset_id: 'a1',
    type: 'buy_now',
    state: word,
    price_cents: 700,
    item_json: '{"marketHashName":"AK"}',
    observation_id: 1,
  });
  // The time is put without milliseconds and expected with them, so the upgrade has to bring it
  // into the longer form.
  old.put('csfloat_listing', {
    account_id: 'anna',
    listing_id: '900',
    created_at: '2025-10-01T08:00:00Z',
    first_seen_obs: 1,
    last_seen_obs: 1,
  });
  old.upgrade();
  // `reason && longAgo` is null when there is no reason, so an order that has not ended must have
  // no end time either.
  expect(old.rows('SELECT * FROM venue_order JOIN csfloat_order USING (order_id)')).toMatchObject([
    {
      venue: 'csfloat',
      hash_name: 'AK',
      currency: 1,
      state,
      state_word: word,
      opened_at: '2025-10-01T08:00:00.000Z',
      end_reason: reason,
      ended_at: reason && longAgo,
    },
  ]);
});

test('what others said of an asset, and how far walks had come, find their new places', () => {
  old.put('trade_inventory_item', {
    account_id: 'anna',
    asset_id: 'a1',
    tradable: 1,
    quantity: 1,
    name: 'AK',
    class_id: '1',
    instance_id: '0',
    observation_id: 1,
  });
  // The three items cover the three outcomes of `eligible`: 1 for yes, 0 for a JSON false, and
  // null where the item says nothing.
  for (const [asset_id, item_json] of [
    ['a1', '{"tradable":1}'],
    ['a2', '{"tradable":false}'],
    ['a3', '{}'],
  ] as const) {
    old.put('csfloat_inventory', { account_id: 'anna', asset_id, item_json, observation_id: 1 });
  }
  old.put('observation_checkpoint', {
    account_id: 'anna',
    surface: 'event',
    scope_id: '',
    cursor_json: '{}',
  });
  // Only the 'event' counter should survive: 'item' stands at zero, and 'market_listing' is not
  // among the surfaces that are carried over. The survivor joins the checkpoint above in a single
  // row.
  for (const [surface, revision] of [
    ['event', 4],
    ['item', 0],
    ['market_listing', 9],
  ] as const) {
    old.put('read_revision', { account_id: 'anna', surface, revision });
  }
  old.upgrade();
  expect(
    old.rows('SELECT asset_id, source, marketable, eligible FROM asset_evidence ORDER BY 2, 1'),
  ).toEqual([
    { asset_id: 'a1', source: 'community', marketable: null, eligible: null },
    { asset_id: 'a1', source: 'csfloat', marketable: null, eligible: 1 },
    { asset_id: 'a2', source: 'csfloat', marketable: null, eligible: 0 },
    { asset_id: 'a3', source: 'csfloat', marketable: null, eligible: null },
  ]);
  expect(old.rows('SELECT surface, revision, cursor_json FROM surface_state')).toEqual([
    { surface: 'event', revision: 4, cursor_json: '{}' },
  ]);
});

test('rows that do not come out as many as went in take the whole step back', () => {
  // Two counters for one account and surface fall together into one new row, which makes the count
  // 1 against 2.
  for (const revision of [4, 5]) {
    old.put('read_revision', { account_id: 'anna', surface: 'item', revision });
  }
  expect(() => old.upgrade()).toThrow(/Error: Migration 29: 1 revision rows for 2 counters$/);
  // The version and both old rows must be as before, which shows that the changes made ahead of
  // the error were undone as well.
  expect(old.rows('SELECT version FROM schema_migration')).toEqual([{ version: 28 }]);
  expect(old.rows('SELECT * FROM read_revision')).toHaveLength(2);
});
