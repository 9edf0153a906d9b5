import { beforeEach, describe, expect, test } from 'vitest';
import { VenueConnectionStore } from '#engine/db/csfloat/connections.ts';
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
import { currentDesiredState, suspendGoal, upsertDesired } from '#engine/db/work/goals.ts';
import { putAction, putChain } from '#engine/db/work/testing.ts';
import { accountHoldings } from './holdings.ts';
import { dryRunPlan, goalConflicts, marketView } from './rows.ts';

let record: TestRecord;
let walk: number;

beforeEach(() => {
  record = openTestRecord();
  putAccount(record, 'anna');
  walk = putObservation(record, 'anna', 'steam-market');
});

const holdings = () => accountHoldings(record, 'anna');

function putWallet(values = {}) {
  putRow(record, 'wallet_snapshot', {
    account_id: 'anna',
    observation_id: walk,
    observed_at: noon,
    balance_cents: 10_000,
    delayed_balance_cents: 500,
    currency: 3,
    market_minimum_cents: 2,
    ...values,
  });
}

function order(id: string, values: Record<string, string | number | null> = {}) {
  putRow(record, 'venue_order', {
    account_id: 'anna',
    order_id: id,
    venue: 'steam',
    side: 'BUY',
    venue_order_id: id,
    price_cents: 100,
    quantity: 5,
    filled: 2,
    state: 'OPEN',
    opened_at: noon,
    first_seen_obs: walk,
    last_seen_obs: walk,
    ...values,
  });
}

function list(id: string, bucket: string, values = {}) {
  order(id, { side: 'SELL', price_cents: 87, quantity: 1, filled: null, ...values });
  const told = { account_id: 'anna', order_id: id, buyer_price_cents: 100, raw_bucket: bucket };
  putRow(record, 'steam_order', told);
  touch(record, 'anna', 'venue_order');
}

describe('the holdings of an account', () => {
  test('an account that was never read has its name and its zeros', () => {
    record.raw.exec('DELETE FROM observation');
    expect(accountHoldings(record, 'nobody')).toMatchObject({
      accountName: 'nobody',
      steamId64: '',
      wallet: null,
      inventory: { observedAt: null, settled: false },
    });
    expect(holdings()).toMatchObject({
      accountName: 'anna',
      currency: null,
      reservedCents: 0,
      availableToCommitCents: null,
      commitmentCapCents: null,
      commitmentHeadroomCents: null,
      openOrderCap: null,
      counts: { itemsMain: 0, listingsActive: 0, storedItems: 0 },
    });
  });

  test('an account that was read once stays so when a later read fails', () => {
    putObservation(record, 'anna', 'steam-market', { complete: 0, error: 'Steam is silent' });
    expect(holdings().market).toMatchObject({ settled: false, everSettled: true });
  });

  test('standing buy orders and reservations leave less of the wallet to commit', () => {
    putWallet({ balance_cents: 1 });
    putWallet();
    order('1');
    order('asked', { first_seen_obs: null, price_cents: 900 });
    order('over', { state: 'ENDED_FILLED' });
    order('elsewhere', { venue: 'csfloat' });
    order('in yen', { currency: 8, price_cents: 90_000 });
    order('ours in yen', { currency: 8, price_cents: 90_000 });
    const reserve = (ref_kind: string, ref_id: string, amount_cents: number) =>
      putRow(record, 'reservation', {
        ...{ account_id: 'anna', state: 'ACTIVE' },
        ...{ ref_kind, ref_id, amount_cents },
      });
    reserve('BUY_ORDER_ACTION', 'asked', 4500);
    reserve('BUY_ORDER', 'ours in yen', 270_000);
    expect(holdings()).toMatchObject({
      currency: 3,
      walletMinimumCents: 2,
      wallet: { balanceCents: 10_000, delayedBalanceCents: 500, observedAt: noon },
      reservedCents: 4500,
      externalCommitmentCents: 300,
      availableToCommitCents: 5200,
      commitmentHeadroomCents: 5200,
      openOrderCount: 4,
      buyOrderOpenCents: 300,
      counts: { buyOrdersActive: 3, csfloatBuyOrdersActive: 1 },
    });
    const careful = { multiple: 10, safety: 0.5, reserveCents: 20_000, maxOpenOrders: 7 };
    expect(accountHoldings(record, 'anna', () => careful)).toMatchObject({
      commitmentCapCents: 0,
      commitmentHeadroomCents: -4800,
      openOrderCap: 7,
    });
  });

  test('units are counted by place, and apart from them those that are listed', () => {
    const cases = { unit_kind: 'fungible', quantity: 4 };
    putItem(record, 'anna', 'i1');
    putItem(record, 'anna', 'i2', { location: 'CASKET', casket_id: '5' });
    putItem(record, 'anna', 'gone', { location: 'MISSING' });
    putItem(record, 'anna', 's1', cases);
    putItem(record, 'anna', 's2', { ...cases, location: 'CASKET', casket_id: '5' });
    list('1', 'ACTIVE', { local_id: 'i1' });
    list('2', 'ON_HOLD', { asset_id: 'asset:s1' });
    list('3', 'PENDING_CONFIRMATION');
    list('sold', 'ACTIVE', { local_id: 'i2', gone_obs: walk });
    const unit = { account_id: 'anna', state: 'ACTIVE', contains_count: 12 };
    putRow(record, 'storage_unit', { ...unit, casket_id: '5' });
    putRow(record, 'storage_unit', { ...unit, casket_id: '6' });
    expect(holdings()).toMatchObject({
      listedReceiveCents: 87,
      onHoldReceiveCents: 87,
      awaitingConfirmationReceiveCents: 87,
      counts: {
        itemsMain: 1,
        itemsCrated: 1,
        itemsListed: 1,
        commodityMain: 4,
        commodityCrated: 4,
        commodityListed: 4,
        fungibleUnits: 8,
        listingsActive: 1,
        listingsOnHold: 1,
        listingsAwaitingConfirmation: 1,
        storageUnits: 2,
        storedItems: 24,
      },
    });
  });

  test('what is listed in the currency from before the wallet got another is told beside the rest', () => {
    putWallet();
    list('1', 'ACTIVE', { currency: 3 });
    list('2', 'ACTIVE', { currency: 37, price_cents: 90_000 });
    list('3', 'ON_HOLD', { currency: 37, price_cents: 5000 });
    order('4', { currency: 37, price_cents: 1000 });
    expect(holdings()).toMatchObject({
      listedReceiveCents: 87,
      onHoldReceiveCents: 0,
      buyOrderOpenCents: 0,
      earlierMoney: [
        {
          currency: 37,
          listedReceiveCents: 90_000,
          onHoldReceiveCents: 5000,
          buyOrderOpenCents: 3000,
        },
      ],
      counts: { listingsActive: 2, listingsOnHold: 1, buyOrdersActive: 1 },
    });
  });

  test('a CSFloat balance counts only as long as its connection stands', () => {
    const connections = new VenueConnectionStore(record);
    const connect = (generation: number) =>
      connections.connect({
        accountId: 'anna',
        venue: 'csfloat',
        remoteSteamId: '1',
        credentialRef: 'key',
        credentialVersion: 1,
        generation,
        now: noon,
      });
    connect(1);
    connections.publishStatus({
      account_id: 'anna',
      observation_id: putObservation(record, 'anna', 'csfloat-account-status', { generation: 1 }),
      observed_at: noon,
      remote_steam_id: '1',
      available_cents: 700,
      pending_cents: null,
      flags_json: '{}',
    });
    const told = { currency: 1, availableCents: 700, pendingCents: 0, observedAt: noon };
    expect(holdings().csfloatWallet).toEqual(told);
    connect(2);
    expect(holdings().csfloatWallet).toBeNull();
  });
});

test('the market view keeps what ended, and says so', () => {
  list('1', 'PENDING_CONFIRMATION');
  list('2', 'PENDING_CONFIRMATION', { gone_obs: walk });
  order('3', { state: 'ENDED_FILLED', filled: 5 });
  expect(marketView(record, 'anna')).toMatchObject({
    listings: [
      { listing_id: '1', status: 'PENDING_CONFIRMATION', awaiting_confirmation: 1 },
      { listing_id: '2', status: 'ABSENT', awaiting_confirmation: 0 },
    ],
    buyOrders: [{ buy_order_id: '3', quantity_remaining: 0, purchased: 5, active: 0 }],
    wallet: null,
    latestObservation: { id: walk },
  });
});

test('the plan is what is ready to be sent, and a conflict is a goal that waits for a person', () => {
  const [hop] = putChain(record, 'c1', 'i1', ['LIST']);
  const action = putAction(record, hop, 'CREATE_SELL_LISTING', {
    params: { priceReceiveCents: 5 },
  });
  expect(dryRunPlan(record, 'anna')).toEqual([
    {
      actionId: action.id,
      kind: 'CREATE_SELL_LISTING',
      targetId: 'i1',
      desiredVersion: 0,
      resourceKey: 'item:i1',
      params: { priceReceiveCents: 5 },
    },
  ]);

  const goal = { accountId: 'anna', targetKind: 'sell-listing', targetId: 'i1' } as const;
  upsertDesired(record, { ...goal, intent: 'LISTED_AT', params: {}, commandId: null, now: noon });
  expect(goalConflicts(record, 'anna')).toEqual([]);
  const id = currentDesiredState(record, 'anna', 'sell-listing', 'i1')?.id ?? '';
  suspendGoal(record, 'anna', id, 'Two listings', noon);
  expect(goalConflicts(record, 'anna')).toMatchObject([
    { id, targetId: 'i1', reason: 'Two listings', resolutions: ['resume', 'adopt'] },
  ]);
});
