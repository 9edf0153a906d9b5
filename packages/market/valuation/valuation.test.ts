import { describe, expect, test } from 'vitest';
import type { Accessory } from '#shared/answers/accessories.ts';
import type { NameStatus, StoredCurve } from '#shared/answers/market-data.ts';
import type { AccountHoldings } from '#shared/answers/portfolio.ts';
import { DEFAULT_SETTINGS } from '#shared/answers/settings.ts';
import type { ValuationPosition } from '#shared/answers/valuation.ts';
import type { FxRates } from '#shared/money/amounts.ts';
import { walletStepsOf } from '#shared/money/wallet-steps.ts';
import type { OrderBook } from '#shared/venues/order-book.ts';
import type { PriceRow } from '../source/price-snapshot.ts';
import { bookOf, curveOf, priceRowOf } from '../testing.ts';
import { priceAccessories } from './applied-value.ts';
import { priceOrderKeys } from './price-order.ts';
import { type ValuationInputs, valuePositions } from './value-positions.ts';
import { accountValues, observedInBaseOf, walletsByCurrency } from './wallets.ts';

const [EUR, JPY, AUD, SEK] = [3, 8, 21, 33];
const fx: FxRates = {
  base: 'USD',
  asOf: '2026-12-01',
  stale: false,
  rates: { USD: 1, EUR: 0.9, AUD: 1.5 },
};
const observedAt = '2026-12-01T12:00:00.000Z';
const byName = <Row extends { name: string }>(rows: Row[]) =>
  new Map(rows.map((row) => [row.name, row]));
const snapshot = (...rows: PriceRow[]) => ({ rows: byName(rows), generatedAt: observedAt });

function held(
  name: string,
  quantity = 1,
  rest: Partial<ValuationPosition> = {},
): ValuationPosition {
  const places = { main: quantity, storage: 0, listed: 0 };
  const kind = {
    matchKey: name,
    wearBand: null,
    name,
    phase: null,
    category: 'Case',
    rarity: null,
    unpriced: null,
  };
  return { accountId: 'ada', ...kind, quantity, floats: [], ...places, ...rest };
}

function value(
  positions: ValuationPosition[],
  books: Record<string, OrderBook>,
  rest: Partial<ValuationInputs> = {},
) {
  const stored = byName(
    Object.entries(books).map(([name, book]) => ({ ...book, name, observedAt })),
  );
  return valuePositions({
    positions,
    books: stored,
    statuses: new Map(),
    snapshot: null,
    lastRows: null,
    fx,
    base: 'USD',
    ...rest,
  });
}

describe('positions', () => {
  test('two accounts sell into one book, though each would have it to itself', async () => {
    const valuation = await value([held('A', 2), held('A', 2, { accountId: 'bo' })], {
      A: bookOf(1001, [
        [950, 2],
        [200, 1],
      ]),
    });
    const alone = {
      unitCents: 976,
      liquidation: { value: { native: { cents: 1654 } }, absorbedUnits: 2 },
    };
    expect(valuation).toMatchObject({
      marketValue: { cents: 3904, complete: true },
      liquidation: { cents: 1829, subtotals: [{ currency: 'USD', units: 3 }] },
      kinds: { total: 1, priced: 1 },
      units: { total: 4, priced: 4 },
      positions: [alone, alone],
    });
  });

  test('one absurd price costs its book, and not the portfolio', async () => {
    const books = { A: bookOf(1001, [[950, 2]]), B: bookOf(null, [[Number.MAX_SAFE_INTEGER, 1]]) };
    expect(await value([held('A'), held('B')], books)).toMatchObject({
      marketValue: { cents: 976 },
      unpricedUnitsByReason: { 'read-failed': 1 },
    });
  });

  test('units with a phase keep the price of their whole name, and are counted', async () => {
    const book = bookOf(1001, [[950, 2]]);
    const valuation = await value([held('A', 2, { phase: 'Ruby' }), held('A')], { A: book });
    expect(valuation).toMatchObject({ units: { priced: 3 }, phaseUnits: 2 });
  });

  test('a sale pays the fees of its currency at the time of its book', async () => {
    const { liquidation } = await value([held('A')], { A: bookOf(9, [[3, 1]], AUD) });
    expect(liquidation.subtotals).toMatchObject([{ currency: 'AUD', cents: 0, units: 1 }]);
  });

  test('in a wallet without cents a sale pays whole units of fees', async () => {
    const wallet = { currency: JPY, walletMinimumCents: 100, walletIncrementCents: 100 };
    const books = { A: bookOf(900, [[500, 2]], JPY) };
    const walletSteps = walletStepsOf([wallet]);
    const { liquidation } = await value([held('A', 2)], books, { walletSteps });
    expect(liquidation.subtotals).toMatchObject([{ currency: 'JPY', cents: 600, units: 2 }]);
  });

  test('what has no price is named by its reason, and is no zero', async () => {
    const status = (name: string, kind: NameStatus['kind']) => ({ name, kind }) as NameStatus;
    const valuation = await value(
      [
        held('medal', 1, { unpriced: 'display-only', category: null }),
        held('gone', 2),
        held('delisted', 4),
        held('failed', 8),
        held('unread', 16),
        held('empty', 32),
        held('odd', 64),
      ],
      { delisted: bookOf(5), empty: bookOf(null), odd: bookOf(5, [], 99) },
      {
        statuses: byName([status('gone', 'absent'), status('failed', 'unknown')]),
        snapshot: snapshot({ ...priceRowOf('delisted', null), absent: true }),
      },
    );
    expect(valuation.unpricedUnitsByReason).toEqual({
      'display-only': 1,
      absent: 6,
      'read-failed': 8,
      'no-book': 16,
      'empty-book': 32,
      'no-rate': 64,
    });
    expect(valuation).toMatchObject({
      marketValue: { cents: null },
      kinds: { priced: 0, unpriced: 7 },
    });
    expect(valuation.byCategory).toEqual([
      { category: 'Case', cents: 0, units: 126, complete: true },
      { category: 'Other', cents: 0, units: 1, complete: true },
    ]);
  });

  test('the snapshot outranks a newer book', async () => {
    const valuation = await value(
      [held('A'), held('B')],
      { A: bookOf(900), B: bookOf(90, [], EUR) },
      { snapshot: snapshot(priceRowOf('A', 500)) },
    );
    expect(valuation).toMatchObject({
      marketValue: { cents: 600 },
      positions: [{ source: 'snapshot', basis: 'ask-only' }, { source: 'book' }],
      snapshot: { kinds: 1, bookKinds: 1 },
      oldestObservedAt: '2026-03-02T11:30:00.000Z',
      newestObservedAt: observedAt,
    });
  });

  test('more units than the hourly prices have bids for go to the book that Steam showed', async () => {
    const hourly = { ...priceRowOf('A', 110, [[100, 2]]), bidUnits: 50, asOf: observedAt };
    const soldOf = async (units: number, rest = {}, currency = 1) => {
      const depth = bookOf(
        110,
        [
          [100, 2],
          [90, 9],
        ],
        currency,
      );
      const { liquidation, marketValue } = await value(
        [held('A', units)],
        { A: depth },
        { snapshot: snapshot({ ...hourly, ...rest }) },
      );
      expect(marketValue.cents).toBe(105 * units);
      return [liquidation.cents, liquidation.subtotals[0]?.units];
    };
    expect(await soldOf(2)).toEqual([2 * 88, 2]);
    expect(await soldOf(5)).toEqual([2 * 88 + 3 * 79, 5]);
    expect(await soldOf(5, { asOf: '2026-12-03T12:00:00.000Z' })).toEqual([2 * 88, 2]);
    // Money without a rate would be missing from the sum.
    expect(await soldOf(5, {}, SEK)).toEqual([2 * 88, 2]);
  });

  test('a wallet without cents keeps its own fees, also of a bid in dollars', async () => {
    const rates = { ...fx, rates: { ...fx.rates, INR: 85 } };
    const rupees = { currency: 24, walletMinimumCents: 100, walletIncrementCents: 100 };
    const { liquidation } = await value(
      [held('A', 100), held('A', 10, { accountId: 'bo' })],
      { A: bookOf(5, [[4, 500]]) },
      {
        fx: rates,
        wallets: new Map([
          ['ada', 24],
          ['bo', 1],
        ]),
        walletSteps: walletStepsOf([rupees, { currency: 1 }]),
      },
    );
    expect(liquidation.subtotals).toMatchObject([
      { currency: 'INR', cents: 10_000, units: 100 },
      { currency: 'USD', cents: 20, units: 10 },
    ]);
  });

  test('what nobody offers stands at its bid, and is counted', async () => {
    const { marketValue, bidOnlyUnits } = await value([held('Howl', 2), held('A')], {
      Howl: bookOf(null, [[170_000, 1]]),
      A: bookOf(100),
    });
    expect([marketValue.cents, bidOnlyUnits]).toEqual([340_100, 2]);
  });

  test('what sellers ask far more for than anyone bids is counted apart', async () => {
    const { marketValue, farApart } = await value([held('fancy', 2), held('alone'), held('A')], {
      fancy: bookOf(170_000, [[3, 9]]),
      alone: bookOf(5000),
      A: bookOf(100, [[26, 1]]),
    });
    const cents = 2 * 85_002 + 5000;
    expect([farApart, marketValue.cents]).toEqual([{ units: 3, cents }, cents + 63]);
  });

  test('a price without a rate stays in its currency and leaves the totals incomplete', async () => {
    expect(
      await value([held('A', 3), held('B')], { A: bookOf(1000, [], SEK), B: bookOf(7) }),
    ).toMatchObject({
      marketValue: { cents: 7, complete: false, missingCurrencies: ['SEK'] },
      floatValue: { cents: 7, complete: false },
      positions: [{ priced: true, marketValue: { native: { cents: 3000, currency: 'SEK' } } }, {}],
      kinds: { priced: 1 },
      unpricedUnitsByReason: { 'no-rate': 3 },
      byCategory: [{ cents: 7, units: 4, complete: false }],
    });
  });

  test('each unit is valued at its float, and at the market where that cannot be done', async () => {
    const curve = (name: string, currency: string | null): StoredCurve => ({
      venue: 'steam',
      name,
      fetchedAt: observedAt,
      etag: null,
      doc:
        currency === null
          ? null
          : curveOf(
              name,
              [
                [0, 10],
                [1, 20],
              ],
              currency,
            ),
    });
    const positions = [
      held('A', 2, { floats: [0.25, 0.5] }),
      held('short', 3, { floats: [0.1, 0.2] }),
      held('none', 1, { floats: [0.1] }),
      held('unasked', 1, { floats: [0.1] }),
      held('rateless', 1, { floats: [0.1] }),
      held('case'),
    ];
    const books = Object.fromEntries(positions.map(({ matchKey }) => [matchKey, bookOf(100)]));
    const curves = byName([
      curve('A', 'USD'),
      curve('short', 'USD'),
      curve('none', null),
      curve('rateless', 'SEK'),
    ]);
    const valuation = await value(positions, books, { curves });
    expect(valuation.floatValue).toMatchObject({ cents: 2750 + 700, complete: true });
    expect(valuation.positions[0]).toMatchObject({ atFloat: { unitCents: 1375 } });
    expect(valuation.curves).toEqual({
      kinds: 1,
      units: 2,
      withoutCurve: { kinds: 2, units: 4 },
      notAsked: { kinds: 1, units: 1 },
      oldestComputedAt: '2026-03-01T00:00:00.000Z',
    });
  });

  test('kinds are ordered by one unit in the base currency, then by name', async () => {
    const { positions } = await value(
      [
        held('B'),
        held('z', 1, { name: 'A' }),
        held('A', 90, { wearBand: 2 }),
        held('C'),
        held('D'),
        held('a'),
      ],
      { A: bookOf(250), a: bookOf(100), B: bookOf(240, [], EUR), D: bookOf(1, [], SEK) },
    );
    expect(priceOrderKeys(positions, 'USD', fx)).toEqual(['a@', 'A@2', 'z@', 'B@']);
  });
});

describe('wallets', () => {
  const account = (
    accountId: string,
    currency: number | null,
    balanceCents: number,
    csfloatCents?: number,
  ) =>
    ({
      accountId,
      currency,
      wallet: { balanceCents, delayedBalanceCents: 10 },
      csfloatWallet:
        csfloatCents === undefined
          ? null
          : { currency: 1, availableCents: csfloatCents, pendingCents: 0 },
      reservedCents: 1,
      listedReceiveCents: 20,
      onHoldReceiveCents: 300,
      buyOrderOpenCents: 4000,
    }) as AccountHoldings;
  const rows = [
    account('ada', EUR, 8990, 500),
    account('bo', 1, 990, 200),
    account('new', null, 77, 30),
    account('sven', SEK, 30_000),
  ];

  test('lie by currency, and listings and buy orders beside them', () => {
    const entries = walletsByCurrency(rows, 'USD', fx);
    expect(entries).toMatchObject([
      {
        currency: 'EUR',
        accounts: 1,
        wallets: { cents: 9000, converted: { cents: 10_000 } },
        listings: { cents: 320 },
      },
      { currency: 'SEK', accounts: 1, wallets: { converted: null } },
      {
        currency: 'USD',
        accounts: 3,
        steam: { cents: 990 },
        csfloat: { cents: 730 },
        wallets: { cents: 1730 },
        buyOrders: { cents: 4000 },
      },
    ]);
    expect(observedInBaseOf(entries, 'USD')).toMatchObject({
      wallets: { cents: 11_730, complete: false, missingCurrencies: ['SEK'] },
      csfloat: { cents: 730, complete: true },
    });
  });

  test('take in what is still listed in the currency that a wallet had before', () => {
    const money = { listedReceiveCents: 90, onHoldReceiveCents: 0, buyOrderOpenCents: 0 };
    const moved = { ...account('ada', 1, 0), earlierMoney: [{ currency: EUR, ...money }] };
    const entries = walletsByCurrency([moved], 'USD', fx);
    expect(entries.map(({ listings }) => listings.cents)).toEqual([90, 320]);
    expect(observedInBaseOf(entries, 'USD').listings).toMatchObject({ cents: 420, complete: true });
  });

  test("an account's total is whole only when its items are known", async () => {
    const { positions } = await value([held('A', 2)], { A: bookOf(100) });
    expect(accountValues(rows.slice(0, 2), positions, 'USD', fx)).toMatchObject([
      { inventory: { cents: 200 }, total: { cents: 10_700, complete: true } },
      { inventory: { cents: 0 }, total: { cents: 1200, complete: true } },
    ]);
    expect(accountValues(rows, null, 'USD', fx)[0]).toMatchObject({
      inventory: null,
      total: { cents: 10_500, complete: false },
    });
  });
});

describe('what is applied to an item', () => {
  const rows = byName([
    priceRowOf('a', 110, [[100, 1]]),
    priceRowOf('b', 105),
    priceRowOf('tiny', 5),
    priceRowOf('bid', null, [[900, 1]]),
    priceRowOf('dear', 250),
  ]);
  const on = (
    family: Accessory['family'],
    marketHashName: string,
    kitId = marketHashName.charCodeAt(0),
  ) =>
    ({
      kind: family === 'charm' ? 'charm-slot' : 'sticker-slot',
      family,
      marketHashName,
      kitId,
    }) as Accessory;
  const a = on('sticker', 'a');
  const price = (accessories: Accessory[], base = 'USD') => {
    const settings = () => ({
      ...DEFAULT_SETTINGS,
      currency: { ...DEFAULT_SETTINGS.currency, base },
    });
    return priceAccessories({ rows: () => rows, fx: () => fx, settings }, [
      { localId: '1', accessories },
    ])[0]!;
  };

  test.each([
    ['four of one kit, and a charm with only a bid', [a, a, a, a, on('charm', 'bid')], 84 + 720, 0],
    ['three of one kit and another', [a, a, a, on('sticker', 'b')], 42, 0],
    ['four of one kit, one without a price', [a, a, a, on('sticker', 'nameless', a.kitId)], 63, 1],
    ['half a cent', [on('sticker', 'tiny')], 1, 0],
    ['a sticker and a charm', [a, on('charm', 'dear')], 11 + 200, 0],
    ['patches', [on('patch', 'a'), on('patch', 'b')], undefined, undefined],
  ])('%s', (_what, accessories, added, unpriced) => {
    const { appliedValue } = price(accessories);
    expect([appliedValue?.added.native.cents, appliedValue?.unpriced]).toEqual([added, unpriced]);
  });

  test('a price is told in the base currency too', () => {
    expect(price([on('charm', 'bid')], 'EUR')).toMatchObject({
      accessories: [
        {
          referencePrice: {
            basis: 'bid-only',
            figure: { native: { cents: 900 }, converted: { cents: 810 } },
          },
        },
      ],
      appliedValue: { added: { native: { cents: 720 }, converted: { cents: 648 } } },
    });
  });
});
