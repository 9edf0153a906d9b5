import { beforeEach, describe, expect, test } from 'vitest';
import { postEconomicEvent } from '#engine/db/ledger/postings.ts';
import { noteReversal } from '#engine/db/orders/endings.ts';
import { advanceCheckpoint } from '#engine/db/reads/checkpoints.ts';
import { addEvent } from '#engine/db/reads/events.ts';
import {
  noon,
  openTestRecord,
  putAccount,
  putItem,
  putObservation,
  putRow,
  type TestRecord,
} from '#engine/db/testing.ts';
import { upsertExecutedTrade } from '#engine/db/trades/executed.ts';
import { upsertTradeLine } from '#engine/db/trades/lines.ts';
import { upsertTradeOffer } from '#engine/db/trades/offers.ts';
import { seenLine, seenOffer, seenTrade } from '#engine/db/trades/testing.ts';
import { updateStep } from '#engine/db/work/steps.ts';
import { putChain, putTransferDetail } from '#engine/db/work/testing.ts';
import type { Page, StalePage } from '#shared/answers/page.ts';
import { historyCoverage, recordDetail } from './details.ts';
import { pageActivity, pageHistory, pageLedger, pageOrders, pageTrades } from './pages.ts';
import { pageHistoryTimes } from './times.ts';
import { pageTransfers } from './transfers.ts';

let record: TestRecord;
let walk: number;

beforeEach(() => {
  record = openTestRecord();
  for (const id of ['anna', 'ben', 'cleo']) putAccount(record, id);
  walk = putObservation(record, 'anna', 'steam-market-history');
});

const mine = { accountIds: ['anna'] };
const rowsOf = <Row>(page: Page<Row> | StalePage) => (page as Page<Row>).rows;

function putEvent(eventId: string, values = {}): void {
  putRow(record, 'market_history', {
    account_id: 'anna',
    event_id: eventId,
    listing_id: `l${eventId}`,
    event_type: 3,
    occurred_at: noon,
    observation_id: walk,
    ...values,
  });
}

const putOrder = (orderId: string, values = {}) =>
  putRow(record, 'venue_order', {
    account_id: 'anna',
    order_id: orderId,
    venue: 'steam',
    side: 'SELL',
    state: 'OPEN',
    opened_at: noon,
    ...values,
  });

test('a market event is named by its order and priced only by evidence', () => {
  putEvent('1');
  putEvent('2', { hash_name: 'AWP', event_type: 4 });
  putOrder('o1', { venue_order_id: 'l1', hash_name: 'AK' });
  const posting = {
    accountId: 'anna',
    kind: 'MARKET_SALE' as const,
    occurredAt: noon,
    quantity: 1,
    currency: 3,
    observationId: walk,
  };
  postEconomicEvent(record, { ...posting, sourceKey: 'market-history:1' }, noon);
  postEconomicEvent(record, { ...posting, sourceKey: 'market-history:2', amountCents: 9 }, noon);
  expect(rowsOf(pageHistory(record, mine))).toMatchObject([
    { sourceKey: '1', hashName: 'AK', amountCents: null, currency: 3 },
    { sourceKey: '2', hashName: 'AWP', amountCents: 9, currency: 3 },
  ]);
  const keys = (filter: object) =>
    rowsOf(pageHistory(record, { ...mine, filter })).map((row) => row.sourceKey);
  expect([keys({ eventType: 4 }), keys({ search: 'l1' }), keys({ search: '' })]).toEqual([
    ['2'],
    ['1'],
    ['1', '2'],
  ]);
});

test('what was bought cost its fee as well', () => {
  const money = { amountCents: 100, feeCents: 15, currency: 1 };
  const posting = { accountId: 'anna', occurredAt: noon, quantity: 1, observationId: walk };
  for (const [id, kind] of [
    ['1', 'EXTERNAL_PURCHASE'],
    ['2', 'MARKET_SALE'],
  ] as const) {
    putEvent(id);
    const sourceKey = `market-history:${id}`;
    postEconomicEvent(record, { ...posting, ...money, kind, sourceKey }, noon);
  }
  expect(rowsOf(pageHistory(record, mine)).map((row) => row.amountCents)).toEqual([115, 100]);
});

test('an offer and the trade it became are told side by side', () => {
  const common = {
    offer_id: '77',
    trade_id: 't1',
    counterparty_steam_id64: '7',
    updated_at: noon,
    observation_id: walk,
  };
  upsertTradeOffer(record, seenOffer({ ...common, state_code: 3 }));
  upsertExecutedTrade(record, seenTrade(common));
  putRow(record, 'trade_line', {
    account_id: 'anna',
    line_key: 'trade:t1:GIVE:a1',
    trade_id: 't1',
    side: 'GIVE',
    app_id: 730,
    context_id: '2',
    asset_id: 'a1',
    class_id: 'c',
    instance_id: '0',
    quantity: 1,
    observation_id: walk,
  });
  const kinds = (filter: object) =>
    rowsOf(pageTrades(record, { ...mine, filter })).map((row) => [row.kind, row.lines]);
  expect(kinds({})).toEqual([
    ['offer', 0],
    ['trade', 1],
  ]);
  expect(kinds({ state: 'COMPLETE' })).toEqual([['trade', 1]]);
  expect(kinds({ search: '77' })).toEqual([['offer', 0]]);
  expect(kinds({ search: '7' })).toHaveLength(2);
  expect(recordDetail(record, 'trades', 'anna', 't1')).toMatchObject({
    kind: 'trade',
    lines: [{ side: 'GIVE', assetId: 'a1' }],
  });
  expect(recordDetail(record, 'trades', 'anna', '77')).toMatchObject({ kind: 'offer', lines: [] });
});

test('an offer that became a trade tells of each of its items once', () => {
  const common = { counterparty_steam_id64: '7', updated_at: noon, observation_id: walk };
  upsertTradeOffer(record, seenOffer({ ...common, offer_id: '77', state_code: 3 }));
  upsertTradeLine(record, seenLine({ observation_id: walk }));
  upsertTradeLine(record, seenLine({ observation_id: walk, asset_id: 'a2' }));
  const traded = { observation_id: walk, trade_id: 't1', new_asset_id: 'b1' };
  upsertTradeLine(record, seenLine(traded));
  expect(rowsOf(pageTrades(record, mine))).toMatchObject([{ kind: 'offer', lines: 2 }]);
  const detail = recordDetail(record, 'trades', 'anna', '77');
  expect(detail?.lines.map((line) => [line.assetId, line.newAssetId])).toEqual([
    ['a2', null],
    ['a1', 'b1'],
  ]);
});

test("a Steam listing that names no currency is in that of the account's wallet", () => {
  putOrder('o1', { currency: null });
  putRow(record, 'wallet_snapshot', {
    account_id: 'anna',
    observation_id: walk,
    observed_at: noon,
    balance_cents: 0,
    delayed_balance_cents: 0,
    currency: 3,
  });
  expect(rowsOf(pageOrders(record, mine))).toMatchObject([{ currency: 3 }]);
  expect(recordDetail(record, 'orders', 'anna', 'o1')).toMatchObject({ currency: 3 });
});

test('a listing that sold before its new price was seen is told at what it brought', () => {
  putOrder('o1', { venue_order_id: '4710', price_cents: 436, currency: 1, state: 'ENDED_FILLED' });
  // The wallet got another currency meanwhile.
  const money = { accountId: 'anna', kind: 'MARKET_SALE', quantity: 1, currency: 3 } as const;
  const event = { ...money, occurredAt: noon, observationId: walk };
  // Of another listing, whose number begins alike.
  for (const [listingId, amountCents] of [
    ['47101', 999],
    ['4710', 140],
  ] as const) {
    const sourceKey = `market-history:${listingId}:1`;
    postEconomicEvent(record, { ...event, sourceKey, listingId, amountCents }, noon);
  }
  expect(rowsOf(pageOrders(record, mine))).toMatchObject([{ priceCents: 140, currency: 3 }]);
  const detail = recordDetail(record, 'orders', 'anna', 'o1');
  expect(detail).toMatchObject({ price_cents: 140, currency: 3 });
});

test('the other books find their rows by state and by number', () => {
  putOrder('o1', { venue_order_id: '4710' });
  const sold = { state: 'ENDED_FILLED', venue_order_id: '4711' };
  putOrder('o2', { ...sold, opened_at: '2026-03-01T00:00:00.000Z' });
  const orders = (filter: object) =>
    rowsOf(pageOrders(record, { ...mine, filter })).map((row) => row.orderId);
  expect(rowsOf(pageOrders(record, mine)).map((row) => row.venueOrderId)).toEqual(['4711', '4710']);
  const searches = [{}, { state: 'OPEN' }, { search: 'o2' }, { search: '4710' }];
  expect(searches.map(orders)).toEqual([['o2', 'o1'], ['o1'], ['o2'], ['o1']]);
  noteReversal(record, 'anna', '4711');
  const sales = [{ state: 'ENDED_FILLED' }, { state: 'ENDED_VOIDED_BY_VENUE' }];
  expect(sales.map(orders)).toEqual([[], ['o2']]);
  const posting = {
    accountId: 'anna',
    kind: 'TRADE_RECEIPT' as const,
    occurredAt: noon,
    quantity: 1,
    tradeId: 't1',
    observationId: walk,
  };
  postEconomicEvent(record, { ...posting, sourceKey: 'trade:t1:RECEIVE:a1' }, noon);
  const ledger = (filter: object) => rowsOf(pageLedger(record, { ...mine, filter })).length;
  expect([
    ledger({ search: 't1' }),
    ledger({ search: 't' }),
    ledger({ state: 'CORRECTION' }),
  ]).toEqual([1, 0, 0]);
  addEvent(record, 'anna', 'retention-swept', { deleted: 1 }, noon);
  const [event] = rowsOf(pageActivity(record, mine));
  expect(event).toEqual({ accountId: 'anna', id: event?.id, kind: 'retention-swept', at: noon });
});

test('whoever wants the newest first gets those of all accounts together', () => {
  const hours = { anna: [9, 12], ben: [10, 11] };
  for (const [account_id, opened] of Object.entries(hours)) {
    for (const hour of opened) {
      const opened_at = noon.replace('T12', `T${String(hour).padStart(2, '0')}`);
      putOrder(`at ${hour}`, { account_id, opened_at });
    }
  }
  const request = { accountIds: ['anna', 'ben'], pageSize: 3 };
  const idsOf = (page: ReturnType<typeof pageOrders>) => rowsOf(page).map(({ orderId }) => orderId);
  expect(idsOf(pageOrders(record, request))).toEqual(['at 9', 'at 12', 'at 10']);
  const newest = pageOrders(record, { ...request, direction: 'desc' });
  expect(idsOf(newest)).toEqual(['at 12', 'at 11', 'at 10']);
  const cursor = newest.kind === 'page' ? newest.nextCursor : null;
  expect(idsOf(pageOrders(record, { ...request, direction: 'desc', cursor }))).toEqual(['at 9']);
});

describe('a transfer between own accounts', () => {
  let send: string;

  beforeEach(() => {
    const [retrieve, hop] = putChain(record, 'c1', null, ['RETRIEVE', 'SEND']);
    send = hop?.id ?? '';
    putTransferDetail(record, send);
    updateStep(record, retrieve?.id ?? '', { state: 'DONE' }, noon);
  });

  const told = (accountIds = ['anna', 'ben']) =>
    rowsOf(pageTransfers(record, { accountIds })).map(({ state, reason }) => [state, reason]);

  const putOffer = (state_code: number, status: string) =>
    putRow(record, 'trade_offer', {
      account_id: 'anna',
      offer_id: '77',
      counterparty_steam_id64: '7',
      direction: 'SENT',
      state_code,
      status,
      created_at: noon,
      updated_at: noon,
      first_seen_obs: walk,
      last_seen_obs: walk,
    });

  test('is one row, for whichever side asks', () => {
    expect([told(), told(['ben']), told(['cleo'])]).toEqual([
      [['READY', null]],
      [['READY', null]],
      [],
    ]);
  });

  test('waits for what it must retrieve, and fails with it', () => {
    const retrieve = 'c1:anna:0';
    updateStep(record, retrieve, { state: 'SENT' }, noon);
    expect(told()).toEqual([['RETRIEVING', null]]);
    updateStep(record, retrieve, { state: 'FAILED', reason: 'gone' }, noon);
    expect(told()).toEqual([['FAILED', 'gone']]);
  });

  test('tells a refused send from a declined offer', () => {
    updateStep(record, send, { state: 'FAILED', reason: 'no', offer_id: '77' }, noon);
    expect(told()).toEqual([['FAILED', 'no']]);
    putOffer(7, 'DECLINED');
    expect(told()).toEqual([['ENDED', 'no']]);
  });

  test('asks for the phone', () => {
    updateStep(record, send, { state: 'AWAITING_OBSERVATION', offer_id: '77' }, noon);
    expect(told()).toEqual([['AWAITING_OBSERVATION', null]]);
    putOffer(9, 'PENDING_CONFIRMATION');
    expect(rowsOf(pageTransfers(record, mine))).toMatchObject([
      { state: 'NEEDS_CONFIRMATION', needsConfirmation: 1, complete: 0, quantity: 0 },
    ]);
  });
});

test('listing times say where the two histories disagree, and what is new since', () => {
  const at = (hour: number) => `2026-03-02T${hour}:00:00.000Z`;
  const read = (hour: number) =>
    putObservation(record, 'anna', 'steam-market-listing-times', { finished_at: at(hour) });
  const [first, second] = [read(10), read(11)];
  const putTime = (listing: string, observation: number, values = {}) =>
    putRow(record, 'market_history_time', {
      account_id: 'anna',
      listing_id: listing,
      event_type: 3,
      occurred_at: noon,
      observation_id: observation,
      ...values,
    });
  putTime('l1', first);
  putTime('l2', first);
  putTime('l3', first, { conflict_obs: second });
  putTime('l4', second);
  putEvent('1');
  putEvent('2', { occurred_at: at(10) });
  const times = (since?: string) =>
    rowsOf(pageHistoryTimes(record, { ...mine, filter: { since } })).map((row) => [
      row.sourceKey,
      row.historyTime,
      row.quarantined,
    ]);
  expect(times()).toEqual([
    ['l1:3', 'agrees', 0],
    ['l2:3', 'differs', 1],
    ['l3:3', 'absent', 1],
    ['l4:3', 'absent', 0],
  ]);
  const news = [
    ['l3:3', 'absent', 1],
    ['l4:3', 'absent', 0],
  ];
  expect(times('2026-03-02T10:30:00Z')).toEqual(news);
  expect(times('2026-03-02T12:30:00+02:00')).toEqual(news);
  expect(times('2026-03-01T00:00:00Z')).toHaveLength(4);
  expect(() => times('soon')).toThrow('filter.since must be an ISO-8601 time');
});

test('the coverage of each history is told as far as it is known', () => {
  const keep = (surface: string, cursor: object) =>
    advanceCheckpoint(record, {
      accountId: 'anna',
      surface,
      cursor,
      coveredThrough: null,
      observationId: walk,
      now: noon,
    });
  const unknown = { covered: 0, total: null, remaining: null, stopped: null };
  expect(historyCoverage(record, 'anna')).toMatchObject([
    // It was read whole, and has no event.
    { surface: 'steam-market-history', observedAt: noon, complete: 1, total: 0, remaining: 0 },
    { surface: 'steam-trade-history', observedAt: null, complete: 0, ...unknown },
  ]);
  keep('steam-market-history', { coveredCount: 40, remaining: 2, stopped: 'x' });
  const trades = {
    afterTimeSeconds: 5,
    afterTradeId: 't2',
    boundaryTimeSeconds: 1,
    boundaryTradeId: 't1',
    coveredCount: 40,
    total: null,
  };
  keep('steam-trade-history', { ...trades, reachedEnd: true });
  expect(historyCoverage(record, 'anna')).toMatchObject([
    { covered: 40, total: 42, remaining: 2, stopped: 'x' },
    { covered: 40, total: null, remaining: 0, stopped: null },
  ]);
  keep('steam-trade-history', { ...trades, total: 100, reachedEnd: false });
  expect(historyCoverage(record, 'anna')[1]).toMatchObject({ remaining: 60 });
});

test('a detail is found only on its own account', () => {
  putItem(record, 'anna', 'i1');
  putOrder('o1');
  putEvent('1');
  expect(recordDetail(record, 'inventory', 'anna', 'i1')?.local_id).toBe('i1');
  expect(recordDetail(record, 'orders', 'anna', 'o1')?.state).toBe('OPEN');
  expect(recordDetail(record, 'history', 'anna', '1')?.event_type).toBe(3);
  expect(recordDetail(record, 'orders', 'ben', 'o1')).toBeNull();
  expect(recordDetail(record, 'ledger', 'anna', 'none')).toBeNull();
  expect(() => recordDetail(record, 'orders', 'nobody', 'o1')).toThrow('Unknown account in scope');
});
