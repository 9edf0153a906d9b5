import { expect, test } from 'vitest';
import type { OrderRow } from '#shared/answers/records.ts';
import { ledgerEvent, order } from '../../testing/trades.ts';
import {
  describeLedgerEvent,
  describeMarketEvent,
  describeOrder,
  describeTradeRecord,
} from './describe.ts';

test.each<[Partial<OrderRow>, string, string, boolean]>([
  [{ venue: 'csfloat' }, 'Open', '$9.80 USD to receive', false],
  [{ state: 'ENDED_FILLED' }, 'Sold', '$10.00 USD to receive', false],
  [{ state: 'ENDED_FILLED', side: 'BUY', priceCents: 250 }, 'Filled', '$2.50 USD each', false],
  [{ state: 'ENDED_VOIDED_BY_VENUE', side: 'BUY' }, 'A purchase failed', '$10.00 USD each', false],
  [{ state: 'UNEXPLAINED', priceCents: null }, 'Unexplained', 'Amount unknown', true],
  [{ state: 'QUARANTINED' }, 'Quarantined', '$10.00 USD to receive', true],
  [{ state: 'QUARANTINED', side: 'BUY' }, 'Quarantined', '$10.00 USD each', false],
])('an order %j reads "%s", "%s"; closable: %s', (changes, label, amount, closable) => {
  const reference = 'Fracture Case · Order #1';
  const told = { state: { label }, reference, amount, closable };
  expect(describeOrder(order('1', changes))).toMatchObject(told);
});

test.each([
  ['4711', 'Fracture Case · Order #4711'],
  [null, 'Fracture Case'],
])('an order of the desk itself goes by the number %s of its venue', (venueOrderId, reference) => {
  expect(describeOrder(order('an inner id', { venueOrderId })).reference).toBe(reference);
});

test('an amount without evidence is not shown, and unknown codes stay readable', () => {
  const guessed = ledgerEvent('1', { amountBasis: 'UNKNOWN', kind: 'STORE_PURCHASE' });
  expect(describeLedgerEvent(guessed)).toMatchObject({
    title: 'Store purchase',
    icon: 'book',
    amount: 'Amount unknown',
  });
  const filled = { ...guessed, kind: 'BUY_ORDER_FILL', amountCents: null } as const;
  expect(describeLedgerEvent(filled).amount).toBe('priced as purchases');
  const money = { amountBasis: 'EVIDENCED', amountCents: 100, feeCents: 15 } as const;
  const amounts = (['EXTERNAL_PURCHASE', 'MARKET_SALE'] as const).map(
    (kind) => describeLedgerEvent(ledgerEvent('2', { ...money, kind })).amount,
  );
  expect(amounts).toEqual(['$1.15 USD', '$1.00 USD']);
  const event = { ...guessed, eventType: 5, hashName: null, listingId: '77', amountCents: null };
  expect(describeMarketEvent(event)).toMatchObject({
    title: 'Event 5',
    reference: 'Listing #77',
    amount: undefined,
  });
});

test('what an engine host leaves out keeps no record from being shown', () => {
  const bare = { accountId: 'ada', occurredAt: '2026-06-01T12:00:00Z' };
  const told = (describe: (row: never) => { title: string; amount?: string }, fields: object) => {
    const { title, amount } = describe({ ...bare, ...fields } as never);
    return [title, amount];
  };
  expect(told(describeOrder, {})).toEqual(['Order', 'Amount unknown']);
  expect(told(describeOrder, { side: 'SHORT_SALE' })).toEqual(['Short sale', 'Amount unknown']);
  expect(told(describeMarketEvent, {})).toEqual(['Market event', undefined]);
  expect(told(describeLedgerEvent, { kind: 'BUY_ORDER_FILL' })[1]).toBe('priced as purchases');
  expect(describeTradeRecord({ ...bare, kind: 'offer' } as never).sub).toMatch(/^0 items · /);
});
