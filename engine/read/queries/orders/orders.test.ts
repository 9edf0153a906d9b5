import { beforeEach, expect, test } from 'vitest';
import { VenueConnectionStore } from '#engine/db/csfloat/connections.ts';
import { CsfloatLedger } from '#engine/db/csfloat/csfloat-ledger.ts';
import type { StepKind } from '#engine/db/schema/alphabets.ts';
import {
  noon,
  openTestRecord,
  putAccount,
  putObservation,
  putRow,
  type TestRecord,
} from '#engine/db/testing.ts';
import { setActionState } from '#engine/db/work/actions.ts';
import { adoptCommand } from '#engine/db/work/commands.ts';
import { resolveAction } from '#engine/db/work/resolution.ts';
import { insertStep, type StepRow, settleStep } from '#engine/db/work/steps.ts';
import { putAction, sendAction } from '#engine/db/work/testing.ts';
import { buyOrdersBook } from './book.ts';

let record: TestRecord;

beforeEach(() => {
  record = openTestRecord();
  putAccount(record, 'anna');
});

function order(id: string, values: Record<string, string | number | null> = {}) {
  const seen = putObservation(record, 'anna', 'steam-market');
  putRow(record, 'venue_order', {
    account_id: 'anna',
    order_id: id,
    venue: 'steam',
    side: 'BUY',
    venue_order_id: id,
    hash_name: `Item ${id}`,
    price_cents: 200,
    quantity: 5,
    filled: 2,
    state: 'OPEN',
    opened_at: noon,
    first_seen_obs: seen,
    last_seen_obs: seen,
    ...values,
  });
}

/** CSFloat's whole book: one order that asks for a low float and whatever else is given. */
function csfloatOrder(properties: object | null = { max_float: 0.1 }) {
  new CsfloatLedger(record).observeBuyOrders(
    'anna',
    putObservation(record, 'anna', 'csfloat-buy-orders'),
    [
      {
        orderId: '900',
        marketHashName: 'AK-47 | Slate',
        priceCents: 300,
        quantity: 4,
        bought: null,
        properties: properties as Record<string, unknown>,
        createdAt: noon,
        raw: null,
      },
    ],
    noon,
  );
}

let hops = 0;
function hop(kind: StepKind, targetId: string, params = {}): StepRow {
  hops += 1;
  adoptCommand(record, `c${hops}`, kind, noon);
  const input = { commandId: `c${hops}`, accountId: 'anna', ordinal: 0, now: record.now() };
  return insertStep(record, { ...input, kind, targetId, params });
}

const book = (endedSince?: string) => buyOrdersBook(record, { accountIds: ['anna'], endedSince });
const row = () => book().rows[0];

test('the book holds what stands, and adds up what it may still cost', () => {
  order('2');
  order('10', { filled: null });
  order('unseen', { first_seen_obs: null });
  csfloatOrder();
  const { rows, total, money } = book();
  expect(rows.map(({ buyOrderId }) => buyOrderId)).toEqual(['900', '10', '2']);
  expect(rows[0]).toMatchObject({ quantityRemaining: 4, openCents: 1200, currency: 1 });
  expect(rows[1]).toMatchObject({ quantityRemaining: null, openCents: null });
  expect(rows[2]).toMatchObject({ purchased: 2, filled: 2, quantityRemaining: 3, openCents: 600 });
  expect(total).toBe(3);
  expect(money).toEqual([
    { venue: 'CSFLOAT', currency: 1, orders: 1, openCents: 1200 },
    { venue: 'STEAM', currency: null, orders: 2, openCents: 600 },
  ]);
});

test('an order that ended is told to who asks since when, and holds no money', () => {
  order('1', { state: 'ENDED_FILLED', ended_at: '2026-03-01T12:00:00.000Z' });
  csfloatOrder();
  new CsfloatLedger(record).observeBuyOrders(
    'anna',
    putObservation(record, 'anna', 'csfloat-buy-orders'),
    [],
    '2026-03-01T13:00:00.000Z',
  );
  expect(book().rows).toEqual([]);
  expect(book('2026-03-01T12:00:01Z').rows).toHaveLength(1);
  const { rows, total, money } = book('2026-03-01T12:00:00Z');
  const ended = { quantityRemaining: 0, openCents: 0 };
  expect(rows).toMatchObject([
    { ...ended, endedAt: '2026-03-01T13:00:00.000Z' },
    { ...ended, state: 'ENDED_FILLED' },
  ]);
  expect([total, money]).toEqual([0, []]);
});

test('a cancel shows from its sending until its failure', () => {
  order('1');
  const cancel = putAction(record, hop('BUY_ORDER_CANCEL', '1'), 'CANCEL_BUY_ORDER');
  expect(row()).toMatchObject({ cancelSentAt: null, cancelFailure: null });
  sendAction(record, cancel);
  expect(row()).toMatchObject({ cancelSentAt: noon, cancelFailure: null });
  const walk = putObservation(record, 'anna', 'steam-market');
  resolveAction(record, cancel, walk, false, noon);
  expect(row()).toMatchObject({ cancelSentAt: noon, cancelFailure: null });
  setActionState(record, cancel.id, 'FAILED', noon, null);
  expect(row()).toMatchObject({ cancelSentAt: null, cancelFailure: 'refused' });
});

test('an order on CSFloat tells what it asks for, and what an edit would make of it', () => {
  csfloatOrder();
  expect(row()).toMatchObject({
    constraints: 'float 0–0.1',
    filters: [{ kind: 'float', min: null, max: 0.1 }],
    editable: true,
    editPending: null,
  });

  const terms = { maxPriceCents: 310, quantity: 3 };
  const none = {
    minFloat: null,
    paintSeeds: null,
    minKeychainPattern: null,
    maxKeychainPattern: null,
    appliedStickers: null,
    appliedKeychains: null,
  };
  const same = hop('CSFLOAT_BUY_ORDER_EDIT', '900', terms);
  putAction(record, same, 'CSFLOAT_BUY_ORDER_EDIT', {
    params: { ...terms, constraints: { ...none, maxFloat: 0.1 } },
  });
  const asked = { sentAt: noon, priceCents: 310, quantity: 3 };
  expect(row()?.editPending).toEqual({ ...asked, filters: null });

  settleStep(record, same.id, 'FAILED', null, noon, 'CSFloat said no');
  expect(row()).toMatchObject({ editPending: null, editFailure: 'CSFloat said no' });
  record.clock.forward(1000);
  const other = hop('CSFLOAT_BUY_ORDER_EDIT', '900', terms);
  putAction(record, other, 'CSFLOAT_BUY_ORDER_EDIT', {
    params: { ...terms, constraints: { ...none, maxFloat: 0.2 } },
  });
  expect(row()).toMatchObject({
    editPending: { filters: [{ kind: 'float', min: null, max: 0.2 }] },
    editFailure: null,
  });
});

test('an order that asks for something unknown cannot be edited here, one that asks for nothing can', () => {
  csfloatOrder(null);
  expect(row()).toMatchObject({ editable: true });
  csfloatOrder({ max_float: 0.1, moon_phase: 'full' });
  expect(row()).toMatchObject({ editable: false, constraints: 'float 0–0.1 · also moon_phase' });
});

test('a thousand rows are told, and all are counted', () => {
  record.transaction(() => {
    for (let index = 0; index < 1200; index += 1) order(String(index));
  });
  const { rows, total } = book();
  expect([rows.length, total]).toEqual([1000, 1200]);
  expect(rows.slice(0, 3).map(({ buyOrderId }) => buyOrderId)).toEqual(['0', '1', '10']);
});

test('only an account that has to do with CSFloat has a balance there', () => {
  const steam = { accountId: 'anna', venue: 'STEAM', observedAt: null, complete: 0 };
  expect(book()).toMatchObject({ coverage: [steam], balances: [] });
  new VenueConnectionStore(record).connect({
    accountId: 'anna',
    venue: 'csfloat',
    remoteSteamId: '1',
    credentialRef: 'key',
    credentialVersion: 1,
    generation: 1,
    now: noon,
  });
  expect(book()).toMatchObject({
    coverage: [steam, { ...steam, venue: 'CSFLOAT' }],
    balances: [{ accountId: 'anna', venue: 'CSFLOAT', availableCents: null, observedAt: null }],
  });
});
