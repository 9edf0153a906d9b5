import { beforeEach, expect, test } from 'vitest';
import { noon, openTestRecord, putAccount, putObservation, putRow, rowsOf } from '../testing.ts';
import { Ledger } from './ledger.ts';

let record: ReturnType<typeof openTestRecord>;
let ledger: Ledger;
let walk: number;

beforeEach(() => {
  record = openTestRecord();
  ledger = new Ledger(record);
  putAccount(record);
  walk = putObservation(record, 'anna', 'steam-market-history');
});

const sale = (amountCents: number | null, sourceKey = 'market-history:1') => ({
  accountId: 'anna',
  sourceKey,
  kind: 'MARKET_SALE' as const,
  occurredAt: noon,
  quantity: 1,
  amountCents,
  observationId: walk,
});

const reserve = (refKind: string, refId: string, amount: number, state = 'ACTIVE') =>
  putRow(record, 'reservation', {
    account_id: 'anna',
    ref_kind: refKind,
    ref_id: refId,
    amount_cents: amount,
    state,
  });

const reservation = (refId: string) =>
  rowsOf(record, `SELECT amount_cents, state FROM reservation WHERE ref_id = '${refId}'`)[0];

const revisions = () =>
  rowsOf(record, `SELECT revision FROM surface_state WHERE surface = 'economic_event'`);

test('a fact is posted once, and the first posting stands', () => {
  expect(ledger.postEconomicEvent(sale(500), noon)).toBe(true);
  expect(ledger.postEconomicEvent(sale(700), noon)).toBe(false);
  expect(ledger.economicEvent('anna', 'market-history:1')).toMatchObject({
    amount_cents: 500,
    amount_basis: 'EVIDENCED',
  });
  expect(revisions()).toEqual([{ revision: 1 }]);
});

test('an amount that nobody gave stays absent until evidence gives it, and then stands', () => {
  const evidence = { accountId: 'anna', sourceKey: 'market-history:1', observationId: walk };
  ledger.postEconomicEvent(sale(null), noon);
  expect(ledger.economicEvent('anna', 'market-history:1')).toMatchObject({
    amount_cents: null,
    amount_basis: 'UNKNOWN',
  });
  expect(ledger.evidenceEconomicAmount({ ...evidence, amountCents: 0, feeCents: 2 })).toBe(true);
  expect(ledger.evidenceEconomicAmount({ ...evidence, amountCents: 900 })).toBe(false);
  expect(ledger.economicEvent('anna', 'market-history:1')).toMatchObject({
    amount_cents: 0,
    fee_cents: 2,
    amount_basis: 'EVIDENCED',
  });
});

test('half cents, no units and unknown kinds are refused whole', () => {
  const halfCents = 'Ledger amount must be integer minor units';
  expect(() => ledger.postEconomicEvent(sale(12.5), noon)).toThrow(halfCents);
  expect(() =>
    ledger.evidenceEconomicAmount({
      accountId: 'anna',
      sourceKey: 'market-history:1',
      amountCents: 12.5,
      observationId: walk,
    }),
  ).toThrow(halfCents);
  expect(() => ledger.postEconomicEvent({ ...sale(1), quantity: 0 }, noon)).toThrow(
    'Ledger quantity must be a positive integer',
  );
  expect(() => ledger.postEconomicEvent({ ...sale(1), kind: 'GIFT' as never }, noon)).toThrow(
    /CHECK/,
  );
  expect(ledger.economicEvents('anna')).toEqual([]);
});

test('a buy order that fills spends its reservation once for each unit', () => {
  reserve('BUY_ORDER', 'B1', 1000);
  const fill = (purchasedTotal: number, delta: number) =>
    ledger.recordBuyOrderFill({
      accountId: 'anna',
      buyOrderId: 'B1',
      purchasedTotal,
      delta,
      unitPriceCents: 100,
      observationId: walk,
      now: noon,
    });
  expect([fill(3, 3), fill(3, 3), fill(5, 2)]).toEqual([true, false, true]);
  expect(ledger.economicEvents('anna').map((row) => [row.quantity, row.amount_cents])).toEqual([
    [3, null],
    [2, null],
  ]);
  expect(reservation('B1')).toEqual({ amount_cents: 500, state: 'ACTIVE' });
  expect(rowsOf(record, `SELECT kind FROM event`)).toHaveLength(2);

  fill(12, 7);
  ledger.settleBuyOrderReservation('anna', 'B1');
  expect(reservation('B1')).toEqual({ amount_cents: 0, state: 'CONSUMED' });
});

test('a fill names the command that placed its order', () => {
  putRow(record, 'command', {
    id: 'c1',
    correlation_id: 'x',
    kind: 'BUY_ORDER_CREATE',
    state: 'RUNNING',
    created_at: noon,
  });
  record.transaction(() => {
    putRow(record, 'work_step', {
      id: 'c1:0',
      command_id: 'c1',
      account_id: 'anna',
      ordinal: 0,
      kind: 'BUY_ORDER_CREATE',
      state: 'SENT',
      action_id: 'a1',
      created_at: noon,
      updated_at: noon,
    });
    putRow(record, 'action', {
      id: 'a1',
      account_id: 'anna',
      kind: 'CREATE_BUY_ORDER',
      target_id: 'x',
      state: 'DONE',
      resource_key: 'x',
      created_at: noon,
      updated_at: noon,
      step_id: 'c1:0',
    });
  });
  standingOrder('B1', { action_id: 'a1' });
  ledger.recordBuyOrderFill({
    accountId: 'anna',
    buyOrderId: 'B1',
    hashName: 'Fracture Case',
    purchasedTotal: 1,
    delta: 1,
    unitPriceCents: 40,
    observationId: walk,
    now: noon,
  });
  const [event] = rowsOf<{ payload_json: string }>(record, `SELECT payload_json FROM event`);
  expect(JSON.parse(event?.payload_json ?? '')).toEqual({
    buyOrderId: 'B1',
    hashName: 'Fracture Case',
    purchasedTotal: 1,
    delta: 1,
    unitPriceCents: 40,
    commandId: 'c1',
    sourceKey: 'buy-order:B1:purchased:1',
  });
});

test('money is held by reservations, and by standing orders that have none', () => {
  reserve('MAIN_SLOT', 'a9', 1);
  reserve('BUY_ORDER_ACTION', 'a2', 500, 'SUBMITTED_UNOBSERVED');
  reserve('BUY_ORDER', 'B0', 300, 'RELEASED');
  standingOrder('B1', { price_cents: 100, quantity: 10, filled: 3 });
  standingOrder('B2', { price_cents: 100, quantity: 10, state: 'ENDED_FILLED' });
  standingOrder('B3', { price_cents: 100, quantity: 10, first_seen_obs: null });
  expect(ledger.reservedWalletCents('anna')).toBe(500);
  expect(ledger.externalOrderCommitmentCents('anna')).toBe(700);
  reserve('BUY_ORDER', 'B1', 700);
  expect(ledger.externalOrderCommitmentCents('anna')).toBe(0);
});

function standingOrder(id: string, values: Parameters<typeof putRow>[2]): void {
  putRow(record, 'venue_order', {
    account_id: 'anna',
    order_id: id,
    venue: 'steam',
    side: 'BUY',
    venue_order_id: id,
    state: 'OPEN',
    opened_at: noon,
    first_seen_obs: walk,
    ...values,
  });
}
