import { beforeEach, expect, test } from 'vitest';
import { account } from '#engine/db/accounts.ts';
import { later } from '#engine/db/instants.ts';
import { advanceCheckpoint } from '#engine/db/reads/checkpoints.ts';
import {
  noon,
  openTestRecord,
  putAccount,
  putItem,
  putObservation,
  putRow,
  rowsOf,
} from '../testing.ts';
import { AssetEvidenceStore } from './evidence.ts';
import type { ObservedTrade } from './executed.ts';
import type { TradeLineRow } from './lines.ts';
import type { ObservedOffer } from './offers.ts';
import { seenLine, seenOffer, seenTrade } from './testing.ts';
import { TradeStore } from './trade-store.ts';

let record: ReturnType<typeof openTestRecord>;
let store: TradeStore;
let walk: number;

beforeEach(() => {
  record = openTestRecord();
  store = new TradeStore(record);
  putAccount(record);
  walk = putObservation(record, 'anna', 'steam-trade-offers');
});

const offer = (values: Partial<ObservedOffer> = {}): ObservedOffer =>
  seenOffer({ observation_id: walk, ...values });

const trade = (values: Partial<ObservedTrade> = {}): ObservedTrade =>
  seenTrade({ observation_id: walk, ...values });

const line = (values: Partial<TradeLineRow> = {}): TradeLineRow =>
  seenLine({ observation_id: walk, ...values });

const timeline = () =>
  rowsOf(record, 'SELECT event_key, status FROM trade_status_event ORDER BY rowid');

test('an offer tells its story once, and never forgets the trade it became', () => {
  const later = '2026-03-02T12:05:00.000Z';
  expect(store.upsertTradeOffer(offer())).toEqual({ changed: true });
  expect(store.upsertTradeOffer(offer())).toEqual({ changed: false });
  expect(store.upsertTradeOffer(offer({ updated_at: later }))).toEqual({ changed: true });
  store.upsertTradeOffer(offer({ state_code: 3, updated_at: later, trade_id: 't1' }));
  store.upsertTradeOffer(offer({ state_code: 3, updated_at: later }));
  expect(store.tradeOffer('anna', '77')).toMatchObject({ status: 'ACCEPTED', trade_id: 't1' });
  expect(timeline()).toEqual([
    { event_key: `offer:77:2:${noon}`, status: 'ACTIVE' },
    { event_key: `offer:77:2:${later}`, status: 'ACTIVE' },
    { event_key: `offer:77:3:${later}`, status: 'ACCEPTED' },
  ]);
});

test('a trade is news only when its status moves', () => {
  store.upsertExecutedTrade(trade({ status_code: 10, offer_id: '77' }));
  expect(store.upsertExecutedTrade(trade())).toEqual({ changed: true });
  expect(store.upsertExecutedTrade(trade({ updated_at: noon }))).toEqual({ changed: false });
  expect(store.executedTrade('anna', 't1')).toMatchObject({ status: 'COMPLETE', offer_id: '77' });
  expect(timeline()).toEqual([
    { event_key: 'trade:t1:10', status: 'ESCROW' },
    { event_key: 'trade:t1:3', status: 'COMPLETE' },
  ]);
});

test('a trade that stays committed is complete once its items have gone and nobody can take it back', () => {
  const status = (initiatedAt: string) => {
    const tradeId = `t ${initiatedAt}`;
    const given = [
      { appId: 730, contextId: '2', assetId: 'a1', classId: 'c', instanceId: '0', quantity: 1 },
    ];
    const told = { tradeId, counterpartySteamId64: '76561198000000099', status: 2, initiatedAt };
    store.storeExecutedTrade('anna', { ...told, given, received: [], raw: {} }, walk, false);
    return store.executedTrade('anna', tradeId)?.status;
  };
  expect(status(later(noon, -8 * 86_400_000))).toBe('PENDING');
  putObservation(record, 'anna', 'gc-inventory');
  expect(status(later(noon, -6 * 86_400_000))).toBe('PENDING');
  expect(status(later(noon, -8 * 86_400_000))).toBe('COMPLETE');
  putItem(record, 'anna', 'i1', { asset_id: 'a1' });
  expect(status(later(noon, -8 * 86_400_000))).toBe('PENDING');
});

test.each([
  ['sale', true],
  ['purchase', false],
])('a reversed trade of a CSFloat %s names that sale: %s', (_kind, isSale) => {
  store.upsertTradeOffer(offer({ state_code: 3, trade_id: 't1' }));
  putRow(record, 'csfloat_trade', {
    account_id: 'anna',
    trade_id: 'on CSFloat',
    listing_id: '1',
    asset_id: 'a1',
    state_word: 'pending',
    seller_steam_id: isSale ? (account(record, 'anna')?.steam_id64 ?? '') : '1',
    data_json: '{}',
    observation_id: walk,
    offer_id: '77',
  });
  const told = { tradeId: 't1', counterpartySteamId64: '2', initiatedAt: noon, raw: {} };
  const moved = { given: [], received: [] };
  for (const status of [3, 12]) {
    store.storeExecutedTrade('anna', { ...told, ...moved, status }, walk, false);
  }
  const [event] = rowsOf<{ payload_json: string }>(
    record,
    "SELECT payload_json FROM event WHERE kind = 'trade-reversed'",
  );
  expect(JSON.parse(event?.payload_json ?? '')).toMatchObject({
    csfloatTradeId: isSale ? 'on CSFloat' : null,
  });
});

test('a later walk tells that an item of an open offer has left its giver', () => {
  const asset = { appId: 730, contextId: '2', assetId: 'a1', classId: 'c', instanceId: '0' };
  const about = { offerId: '77', counterpartyId: '99', direction: 'received' as const, state: 2 };
  const walked = (missing?: true) => {
    const receive = [{ ...asset, quantity: 1, missing }];
    const seen = { ...about, createdAt: noon, updatedAt: noon, give: [], receive, raw: {} };
    return store.storeOffer('anna', seen, walk);
  };
  expect([walked(), walked(true)]).toEqual([true, false]);
  const [line] = store.tradeLines('anna', { offerId: '77' });
  expect(JSON.parse(line?.attributes_json ?? '')).toMatchObject({ missing: true });
});

test('an offer that one look shows without its items keeps those it had, and gets them with the next', () => {
  const asset = { appId: 730, contextId: '2', assetId: 'a1', classId: 'c', instanceId: '0' };
  const walked = (offerId: string, state: number, isWhole: boolean) => {
    const about = { offerId, counterpartyId: '99', direction: 'sent' as const, state };
    const give = isWhole ? [{ ...asset, quantity: 1 }] : [];
    const seen = { ...about, createdAt: noon, updatedAt: noon, give, receive: [], raw: {} };
    store.storeOffer('anna', seen, walk);
    return store.tradeLines('anna', { offerId }).length;
  };
  expect([walked('77', 2, true), walked('77', 3, false)]).toEqual([1, 1]);
  expect([walked('78', 3, false), walked('78', 3, true)]).toEqual([0, 1]);
});

test('a line keeps what a later read no longer says', () => {
  store.upsertTradeLine(line({ market_hash_name: 'AK', new_asset_id: 'n1', quantity: 2 }));
  store.upsertTradeLine(line({ attributes_json: '{"missing":true}', quantity: 5 }));
  expect(store.tradeLines('anna', { offerId: '77' })).toMatchObject([
    {
      line_key: 'offer:77:GIVE:a1',
      market_hash_name: 'AK',
      new_asset_id: 'n1',
      quantity: 2,
      attributes_json: '{"missing":true}',
    },
  ]);
});

test('the coverage of the history is read from its cursor, old and new', () => {
  const keep = (cursor: object) =>
    advanceCheckpoint(record, {
      accountId: 'anna',
      surface: 'steam-trade-history',
      cursor,
      coveredThrough: null,
      observationId: walk,
      now: noon,
    });
  expect(store.historyCoverage('anna')).toBeNull();
  store.upsertExecutedTrade(trade({ trade_id: 't2' }));
  store.upsertExecutedTrade(trade({ trade_id: 't1', initiated_at: '2026-03-01T00:00:00.900Z' }));
  keep({ afterTimeSeconds: 5, afterTradeId: 't2' });
  expect(store.historyCoverage('anna')).toEqual({
    afterTimeSeconds: 5,
    afterTradeId: 't2',
    boundaryTimeSeconds: Date.parse('2026-03-01T00:00:00Z') / 1000,
    boundaryTradeId: 't1',
    coveredCount: 2,
    total: 2,
    reachedEnd: true,
  });
  const current = {
    afterTimeSeconds: 5,
    afterTradeId: 't2',
    boundaryTimeSeconds: 1,
    boundaryTradeId: 't1',
    coveredCount: 40,
    total: null,
    reachedEnd: false,
    stopped: 'history-cursor-did-not-advance',
    reread: { startedAtSeconds: 9, afterTimeSeconds: 4, afterTradeId: 't9' },
  };
  keep(current);
  expect(store.historyCoverage('anna')).toEqual(current);
  keep({ afterTradeId: 't2' });
  expect(store.historyCoverage('anna')).toBeNull();
});

test('evidence mirrors the last whole walk of its own source', () => {
  const evidence = new AssetEvidenceStore(record);
  const asset = (assetId: string) => ({
    appId: 730,
    contextId: '2',
    assetId,
    quantity: 1,
    classId: 'c',
    instanceId: '0',
    tradable: true,
    name: 'AK',
  });
  const item = { assetId: 'a1', defIndex: 7, marketHashName: 'AK', tradable: 0 };
  evidence.observeCommunity('anna', [asset('a1'), asset('a2')], walk);
  evidence.observeCsfloat('anna', [item, { ...item, assetId: 'a3', tradable: undefined }], walk);
  const next = putObservation(record, 'anna', 'steam-trade-inventory');
  evidence.observeCommunity('anna', [{ ...asset('a2'), marketable: false }], next);
  expect(evidence.community('anna', 'a1')).toBeUndefined();
  expect(evidence.community('anna', 'a2')).toMatchObject({
    marketable: 0,
    tradable: 1,
    first_seen_obs: walk,
    last_seen_obs: next,
  });
  expect(evidence.csfloat('anna', 'a1')).toMatchObject({ eligible: 0, item });
  expect(evidence.csfloatHeld('anna').map((row) => row.eligible)).toEqual([0, null]);
});
