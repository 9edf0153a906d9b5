import { beforeEach, expect, test } from 'vitest';
import { VenueConnectionStore } from '../csfloat/connections.ts';
import { CsfloatLedger } from '../csfloat/csfloat-ledger.ts';
import { closeOrder } from '../orders/endings.ts';
import { order } from '../orders/orders.ts';
import { noon, openTestRecord, putAccount, putItem, putObservation, putRow } from '../testing.ts';
import { AssetEvidenceStore } from '../trades/evidence.ts';
import { adoptCommand } from '../work/commands.ts';
import { insertStep } from '../work/steps.ts';
import { type Consent, type ItemUse, itemUseRefusal } from './use-guards.ts';

const seller = '76561198000000001';

let record: ReturnType<typeof openTestRecord>;
let csfloat: CsfloatLedger;

beforeEach(() => {
  record = openTestRecord();
  csfloat = new CsfloatLedger(record);
  putAccount(record, 'anna', { steam_id64: seller });
  putItem(record, 'anna', 'i1', { asset_id: 'a1', def_index: 7, quality: 4, paint_wear: 0.25 });
});

const refusal = (use: ItemUse, askedBy = '', consent: Consent[] = []) =>
  itemUseRefusal(record, 'anna', 'i1', use, record.now(), { askedBy, consent });

const item = { assetId: 'a1', defIndex: 7, quality: 4, marketHashName: 'AK' };

const list = (state: string, known = item, listingId = '900') =>
  csfloat.publishContract(
    'anna',
    { listingId, createdAt: noon, type: 'buy_now', state, priceCents: 1, item: known },
    putObservation(record, 'anna', 'csfloat-stall'),
  );

const sell = (known = item, offerState = 2, tradeId = '40', listingId = '900', state = 'pending') =>
  csfloat.publishTrade(
    'anna',
    {
      tradeId,
      listingId,
      sellerSteamId: seller,
      buyerSteamId: '76561198000000002',
      listing: {
        listingId,
        createdAt: noon,
        type: 'buy_now',
        state: 'sold',
        priceCents: 1,
        item: known,
        raw: null,
      },
      state,
      createdAt: noon,
      acceptedAt: null,
      offerId: '77',
      offerState,
      deadlineAt: null,
      verificationMode: null,
      verifySaleAt: null,
      tradeToken: null,
    },
    putObservation(record, 'anna', 'csfloat-trades'),
  );

const connect = () =>
  new VenueConnectionStore(record).connect({
    accountId: 'anna',
    venue: 'csfloat',
    remoteSteamId: seller,
    credentialRef: 'k',
    credentialVersion: 1,
    generation: 1,
    now: noon,
  });

test('a Steam sell order keeps its item in place', () => {
  const order = {
    account_id: 'anna',
    order_id: 'o1',
    venue: 'steam',
    side: 'SELL',
    opened_at: noon,
  };
  putRow(record, 'venue_order', { ...order, asset_id: 'a1', state: 'SUBMITTED' });
  expect(refusal('storage')).toBe(
    'Item has a Steam sell order no walk has explained yet; refresh the market first',
  );
  record.raw
    .prepare(`UPDATE venue_order SET venue_order_id = '5', state = 'OPEN', first_seen_obs = ?`)
    .run(putObservation(record, 'anna', 'steam-market'));
  expect(refusal('account-transfer')).toBe(
    'Item is listed on the Steam market (listing 5); delist it first',
  );
  expect(refusal('delist-to-store')).toBeNull();
  expect(refusal('steam-relist')).toBeNull();
});

test('a trader may store a listed item knowingly, yet not one that is owed by the same word', () => {
  list('listed');
  const listed = 'Item is committed to CSFloat listing 900 (listed); delist it first';
  expect(refusal('storage')).toBe(listed);
  expect(refusal('storage', '', ['csfloat-listed'])).toBeNull();
  expect(refusal('account-transfer', '', ['csfloat-listed'])).toBe(listed);
  sell();
  expect(refusal('storage', '', ['csfloat-listed'])).toBe(
    'Item is owed to a CSFloat buyer (trade 40); send it on CSFloat first',
  );
  expect(refusal('storage', '', ['csfloat-owed'])).toBeNull();
});

test('a sale of an item we could not tell stands in the way of promises only', () => {
  const unknown = { ...item, assetId: 'elsewhere' };
  sell(unknown);
  expect(refusal('csfloat-list')).toBe(
    'Item may be the one owed to a CSFloat buyer (trade 40); send that one first, or end that sale on CSFloat',
  );
  expect(refusal('account-transfer')).toBeNull();
  expect(refusal('storage')).toBeNull();
  // Steam holds it for its buyer.
  sell(unknown, 11);
  expect(refusal('csfloat-list')).toBeNull();
  sell(unknown, 3);
  expect(refusal('csfloat-list')).toBeNull();
  list('listed', unknown, '901');
  expect(refusal('csfloat-list')).toBe(
    'Item may be the one for sale on CSFloat in listing 901; take that listing off first',
  );
});

test.each<[string, object, object, 'free' | 'barred']>([
  ['of another kind', {}, { defIndex: 8 }, 'free'],
  ['alike, neither with a wear', { paint_wear: null }, {}, 'free'],
  ['of another wear', { paint_wear: 0.25 }, { floatValue: 0.251 }, 'free'],
  [
    'of the same wear, told with fewer digits',
    { paint_wear: 0.25 },
    { floatValue: 0.2500001 },
    'barred',
  ],
  ['whose wear CSFloat does not tell', { paint_wear: 0.25 }, {}, 'barred'],
  ['whose wear the game does not tell', { paint_wear: null }, { floatValue: 0.25 }, 'barred'],
  ['that CSFloat calls by another name', { paint_wear: 0.25 }, { marketHashName: 'M4' }, 'free'],
])(
  'what CSFloat offers or has sold may be any item it fits: one %s',
  (_which, held, told, verdict) => {
    putItem(record, 'anna', 'i2', { asset_id: 'a2', def_index: 7, quality: 4, ...held });
    const stated = { ...item, assetId: 'a2' };
    const look = putObservation(record, 'anna', 'csfloat-inventory');
    new AssetEvidenceStore(record).observeCsfloat('anna', [stated], look);
    const isFree = () =>
      itemUseRefusal(record, 'anna', 'i2', 'steam-list', record.now()) === null ? 'free' : 'barred';
    const unknown = { ...stated, assetId: 'elsewhere', ...told };
    list('listed', unknown);
    expect(isFree()).toBe(verdict);
    list('delisted', unknown);
    expect(isFree()).toBe('free');
    sell(unknown);
    expect(isFree()).toBe(verdict);
  },
);

test('once the item of an unknown listing shows, it alone is kept back', () => {
  const stored = { ...item, assetId: 'stored' };
  list('listed', stored);
  expect(refusal('steam-list')).toMatch(/^Item may be the one for sale on CSFloat/);
  putItem(record, 'anna', 'i2', { asset_id: 'stored', def_index: 7, quality: 4 });
  list('listed', stored);
  expect(refusal('steam-list')).toBeNull();
  expect(itemUseRefusal(record, 'anna', 'i2', 'steam-list', record.now())).toMatch(
    /^Item is committed to CSFloat listing 900/,
  );
});

test('a listing closed by hand lets go of its item until CSFloat says something new', () => {
  list('frozen');
  expect(refusal('storage')).toBe('Item is committed to CSFloat listing 900 (frozen)');
  const closed = closeOrder(record, 'anna', '900', 'cancelled', record.now());
  record.clock.forward(1000);
  list('frozen');
  expect(order(record, 'anna', '900')).toEqual(closed);
  expect(refusal('storage')).toBeNull();
  expect(csfloat.unexplainedListings('anna')).toEqual([]);

  list('listed');
  expect(order(record, 'anna', '900')).toMatchObject({ state: 'OPEN', ended_at: null });
  expect(refusal('storage')).toBe(
    'Item is committed to CSFloat listing 900 (listed); delist it first',
  );
});

test('a sold listing of an item we could not tell stands in the way until its sale is over', () => {
  const unknown = { ...item, assetId: 'elsewhere' };
  list('sold', unknown);
  const isSold =
    'Item may be the one sold on CSFloat in listing 900; refresh the CSFloat sales first';
  expect(refusal('csfloat-list')).toBe(isSold);
  sell(unknown, 3, '40', '900', 'queued');
  expect(refusal('csfloat-list')).toBe(isSold);
  sell(unknown, 3, '40', '900', 'verified');
  expect(refusal('csfloat-list')).toBeNull();
});

test('sales that are over cost nothing when an item is asked about', () => {
  // The quickest of many tries is what the work costs, however busy the machine is.
  const costAfter = (from: number, to: number) => {
    record.transaction(() => {
      for (let n = from; n < to; n += 1) {
        sell({ ...item, assetId: `gone${n}` }, 3, `t${n}`, `l${n}`, 'verified');
      }
    });
    const tries = Array.from({ length: 200 }, () => {
      const start = performance.now();
      refusal('csfloat-list');
      return performance.now() - start;
    });
    return Math.min(...tries);
  };
  const few = costAfter(0, 30);
  expect(costAfter(30, 3000) / few).toBeLessThan(5);
});

test('a delivery is not stopped by the sale it delivers', () => {
  sell();
  adoptCommand(record, 'd1', 'CSFLOAT_DELIVER', noon);
  insertStep(record, {
    commandId: 'd1',
    accountId: 'anna',
    localId: 'i1',
    targetId: '40',
    ordinal: 0,
    kind: 'CSFLOAT_SEND',
    params: { tradeId: '40', listingId: '900', assetId: 'a1' },
    now: noon,
  });
  expect(refusal('transfer', 'd1')).toBeNull();
  expect(refusal('transfer', 'd2')).toBe(
    'Item has an unresolved CSFloat operation; stop it first, or wait for its end',
  );
  expect(refusal('storage', '', ['csfloat-owed'])).toBeNull();
});

test('duplicate protection decides whether Steam may list what CSFloat lists', () => {
  connect();
  adoptCommand(record, 'c1', 'CSFLOAT_CREATE', noon);
  insertStep(record, {
    commandId: 'c1',
    accountId: 'anna',
    localId: 'i1',
    ordinal: 0,
    kind: 'CSFLOAT_CREATE',
    now: noon,
  });
  list('listed');
  expect(refusal('steam-list')).toBe(
    'Item has an unresolved CSFloat operation; stop it first, or wait for its end',
  );
  csfloat.setPolicy(false);
  expect(refusal('steam-list')).toBeNull();
  // What CSFloat has not heard of makes way for another listing there, and a listing does not.
  expect(refusal('csfloat-list')).toBe(
    'Item is committed to CSFloat listing 900 (listed); delist it first',
  );
});

test('promises wait for fresh reads of CSFloat', () => {
  const look = (surface: string) => putObservation(record, 'anna', surface, { generation: 1 });
  expect(refusal('steam-list')).toBeNull();
  connect();
  expect(refusal('steam-list')).toBe('Refresh CSFloat listings before using this item');
  look('csfloat-stall');
  expect(refusal('steam-list')).toBe('Refresh CSFloat sales before using this item');
  look('csfloat-trades');
  expect(refusal('steam-list')).toBeNull();
  record.clock.forward(300_001);
  expect(refusal('csfloat-list')).toBe('Refresh CSFloat listings before using this item');
  // What CSFloat has sold it promises nobody else.
  expect(refusal('transfer')).toBeNull();
  expect(refusal('account-transfer')).toBeNull();
});

test('an item that was sold when its key was disconnected can be freed by connecting it', () => {
  connect();
  sell(item);
  expect(refusal('steam-list')).toMatch(/send it on CSFloat first$/);
  new VenueConnectionStore(record).disconnect('anna', 'csfloat', 'disconnect', record.now());
  expect(refusal('steam-list')).toMatch(/send it on CSFloat first, or connect CSFloat/);
});

test.each<[string, () => unknown, 'free' | 'refused']>([
  ['empty', () => {}, 'free'],
  ['with a listing', () => list('listed', { ...item, assetId: 'another' }), 'refused'],
  ['with a sale to deliver', () => sell({ ...item, assetId: 'another' }), 'refused'],
  ['with a sale that was delivered', () => sell({ ...item, assetId: 'another' }, 3), 'free'],
])('once its key is forgotten, a CSFloat %s counts so', (_how, trade, verdict) => {
  putItem(record, 'anna', 'i2', { asset_id: 'another', def_index: 7, quality: 4 });
  const connections = new VenueConnectionStore(record);
  const forget = () => connections.disconnect('anna', 'csfloat', 'forget', record.now());
  const notConnected = expect.stringMatching(/^CSFloat is not connected for this account.*Connect/);
  connect();
  forget();
  expect(refusal('steam-relist')).toEqual(notConnected);
  connect();
  putObservation(record, 'anna', 'csfloat-stall', { generation: 1 });
  putObservation(record, 'anna', 'csfloat-trades', { generation: 1 });
  trade();
  connections.disconnect('anna', 'csfloat', 'disconnect', record.now());
  expect(refusal('steam-relist')).toEqual(notConnected);
  forget();
  expect(refusal('steam-relist')).toEqual(verdict === 'free' ? null : notConnected);
  csfloat.setPolicy(false);
  expect(refusal('steam-relist')).toBeNull();
});
