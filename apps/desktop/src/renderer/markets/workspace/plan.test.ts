import { expect, test } from 'vitest';
import { type CurrentStrategy, NO_STRATEGY_VIEW, type StrategyOption } from './hand-over.ts';
import { chipOfPlan, type PlanInput, planOf, planRow, type RowPlan } from './plan.ts';
import { strategyChoices } from './strategy-controls.tsx';
import { entry, staged } from './testing.ts';

const options: StrategyOption[] = [
  { id: 'ladder', label: 'Ladder', title: '', venues: ['steam'], takesPrice: false },
  { id: 'floor', label: 'Floor', title: '', venues: ['steam', 'csfloat'], takesPrice: true },
];

const under = (id: string, changes: Partial<CurrentStrategy> = {}): CurrentStrategy => ({
  id,
  label: id,
  title: '',
  assigned: true,
  fallback: { id: 'house', label: 'House' },
  venue: null,
  buyerCents: 1150,
  ...changes,
});

const blocked = (why: string): RowPlan => ({ kind: 'blocked', why });
const floor: RowPlan = { kind: 'assign', strategy: 'floor' };
const unchanged: RowPlan = { kind: 'unchanged' };

test.each<[Partial<PlanInput>, RowPlan]>([
  [{ changed: true }, { kind: 'price', release: false }],
  [{}, unchanged],
  [{ priced: false }, { kind: 'unpriced' }],
  [
    { chosen: null, current: under('ladder'), changed: true },
    { kind: 'price', release: true },
  ],
  [
    { chosen: null, current: under('ladder') },
    { kind: 'release', to: 'none' },
  ],
  [{ chosen: null, current: under('house', { assigned: false }) }, unchanged],
  [{ current: under('house', { assigned: false }), changed: true }, unchanged],
  [
    { chosen: 'house', current: under('ladder') },
    { kind: 'release', to: 'fallback' },
  ],
  [{ current: under('retired') }, unchanged],
  [{ chosen: 'retired' }, blocked('Not a listing strategy on offer.')],
  [{ chosen: 'ladder', venue: 'csfloat' }, blocked('Ladder does not list on CSFloat.')],
  [{ chosen: 'floor', priced: false, buyerCents: null }, { kind: 'unpriced' }],
  [
    { chosen: 'ladder', priced: false },
    { kind: 'assign', strategy: 'ladder' },
  ],
  [{ current: under('ladder'), buyerCents: 5 }, unchanged],
  [{ current: under('floor') }, unchanged],
  [{ current: under('floor'), buyerCents: 1200 }, floor],
  [{ current: under('floor', { venue: 'csfloat' }) }, floor],
])('case %#: %j', (changes, plan) => {
  const row = { chosen: undefined, current: undefined, options, venue: 'steam' } as const;
  expect(planRow({ ...row, priced: true, changed: false, buyerCents: 1150, ...changes })).toEqual(
    plan,
  );
});

test.each([
  [undefined, { short: 'Wallet not read yet' }],
  [true, { short: 'No Steam wallet', text: expect.stringContaining('Add funds to it on Steam') }],
])('a price in no known money says why it waits, lacking a wallet: %s', (lacksWallet, chip) => {
  const { rows } = staged([entry('a')], { kind: 'price', key: 'a', price: '5', basis: 'buyer' });
  const wallets = [{ accountId: 'anna', currency: null, lacksWallet }];
  const [plan] = rows.map((row) => planOf({ ...row, money: 'anna' }, wallets, NO_STRATEGY_VIEW));
  expect(plan && chipOfPlan(plan.plan, undefined, 'List', '')).toMatchObject(chip);
  const untyped = rows.map((row) =>
    planOf({ ...row, money: 'anna', price: '' }, wallets, NO_STRATEGY_VIEW),
  );
  expect(untyped).toMatchObject([{ plan: { kind: lacksWallet ? 'blocked' : 'unpriced' } }]);
  // What goes to CSFloat is in dollars.
  const there = rows.map((row) => planOf({ ...row, venue: 'csfloat' }, wallets, NO_STRATEGY_VIEW));
  expect(there).toMatchObject([{ plan: { kind: 'price' } }]);
});

test.each([
  [under('floor'), ['House', 'Ladder (Steam only)', 'Floor (now)']],
  [under('retired'), ['House', 'retired (now)', 'Ladder (Steam only)', 'Floor']],
  [under('floor', { assigned: false }), ['floor (now)', 'Ladder (Steam only)']],
])('a row on CSFloat is offered each strategy once, case %#', (current, labels) => {
  const [, ...choices] = strategyChoices({ options, current, venue: 'csfloat' });
  expect(choices.map(({ label }) => label)).toEqual(labels);
  expect(choices.filter(({ disabled }) => disabled)).toMatchObject([{ value: 'ladder' }]);
});
