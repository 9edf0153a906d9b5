import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { itemsNamed } from '#catalogue/testing.ts';
import { HOUR_MS, MINUTE_MS } from '#market/clock.ts';
import { bookOf, priceRowOf, snapshotOf } from '#market/testing.ts';
import { inCurrency } from '#sandbox/prices/prices.ts';
import { startMarketIn } from '#sandbox/prices/shell.ts';
import { steamAccount } from '#sandbox/steam/accounts.ts';
import { type SteamItem, steamItem, uint32 } from '#sandbox/steam/items.ts';
import { itemNamed } from '#sandbox/steam/market/names.ts';
import { openRig } from '#sandbox/testing.ts';
import { json, page } from '#sandbox/web/simulated-web.ts';
import type { AnswerTo, AskEngine } from '#shared/answers/table.ts';
import type { DesktopCommand } from '#shared/commands/types.ts';
import { currencyById } from '#shared/money/currencies.ts';
import { HoldingsCounts } from '../holdings/counts.ts';
import { answering } from '../router/answers.ts';
import { inventoryAnswers } from '../router/inventory.ts';
import { marketAnswers } from '../router/market.ts';
import type { ShellServices } from '../router/services.ts';
import { SettingsStore } from '../settings/store.ts';

const FIELD_TESTED = 'AK-47 | Redline (Field-Tested)';
const MINIMAL_WEAR = 'AK-47 | Redline (Minimal Wear)';
const [A, B, C] = ['Chroma Case', 'Clutch Case', 'Operation Bravo Case'];
const STICKER = 'Sticker | Crown (Foil)';
const OTHER_STICKER = 'Sticker | Flammable (Foil)';
const MEDAL = '5 Year Veteran Coin';
const [EUR, INR, SEK] = [3, 24, 33];
const KNIFE = '★ Karambit | Doppler';
const catalogue = itemsNamed(
  'AK-47 | Redline',
  KNIFE,
  A,
  B,
  C,
  STICKER,
  OTHER_STICKER,
  MEDAL,
  'Storage Unit',
);

/** The shell's answers over the real engine and the simulated world, where the maker has no snapshot. */
async function openShell(
  holdings: Record<string, (string | SteamItem)[]>,
  rates: Record<string, number> | null = { USD: 1, EUR: 0.9 },
) {
  let lastId = 1000;
  const itemOf = (item: string | SteamItem) =>
    typeof item === 'string' ? itemNamed(String(++lastId), item) : item;
  const accountIds = Object.keys(holdings);
  const rig = openRig(
    ...Object.entries(holdings).map(([name, items], n) =>
      steamAccount(name, n + 1, { items: items.map(itemOf) }),
    ),
  );
  const { world, clock } = rig;
  world.web.arrange('price-snapshot', page('', 404));
  const day = json({ base: 'USD', as_of: '2026-03-02', rates });
  world.web.arrange('fx-rates', rates ? day : 'down', rates ? 1 : 99);
  vi.spyOn(console, 'warn').mockImplementation(() => {});

  const userData = mkdtempSync(join(tmpdir(), 'kestrova-answers-'));
  const invoke = vi.fn((command) => rig.send(command)) as AskEngine;
  const announce = vi.fn();
  const market = startMarketIn(world, { userData, invoke, announce });
  onTestFinished(async () => {
    await Promise.all([market.stop(), clock.forward(1000)]);
    vi.restoreAllMocks();
    rmSync(userData, { recursive: true });
  });
  const settings = new SettingsStore(join(userData, 'settings.json'), () => clock.now());
  const services = {
    engineHost: { invoke },
    catalogue,
    market,
    settings,
    holdingsCounts: new HoldingsCounts(invoke),
    hasMaker: true,
    lookUpMisses() {},
  };
  const step = answering({
    ...marketAnswers(services),
    ...inventoryAnswers(services as unknown as ShellServices),
  });
  const ask = <Command extends DesktopCommand>(command: Command) =>
    rig.during(Promise.resolve(step(command)?.())) as Promise<AnswerTo<Command['type']>>;
  await rig.connect();
  for (const accountId of accountIds) await rig.ask({ type: 'inventory.sync', accountId });

  return {
    rig,
    world,
    clock,
    ask,
    accountIds,
    announce,
    settings,
    ...market,
    valuation: () => ask({ type: 'portfolio.valuation', accountIds }),
    async setWallets(wallets: Record<string, [currency: number, balanceCents: number]>) {
      for (const [accountId, [currency, balanceCents]] of Object.entries(wallets)) {
        Object.assign(world.market.account(accountId).wallet, { currency, balanceCents });
        await rig.ask({ type: 'wallet.sync', accountId });
        await rig.ask({ type: 'market.sync', accountId });
      }
    },
    setPrice(name: string, askCents: number, bidCents = askCents) {
      world.prices.state.books[name] = { asks: [[askCents, 1]], bids: [[bidCents, 1]] };
    },
  };
}

/** As many kinds as the engine lists at once, of which the catalogue knows none. */
const tooManyKinds = () =>
  Array.from({ length: 5000 }, (_, n) =>
    steamItem(String(900_000 + n), 1209, { attributes: { 113: uint32(50_000 + n) } }),
  );

describe('the portfolio', () => {
  test('is wallets and items, is recorded once all is read, and then rests', async () => {
    const shell = await openShell({
      ada: [A, FIELD_TESTED, MEDAL, steamItem('7', 1201)],
      bo: [A],
      sven: [],
    });
    const { valuation, ask, accountIds, clock, world, announce } = shell;
    await shell.setWallets({ ada: [1, 5000], bo: [EUR, 10_000], sven: [SEK, 30_000] });
    shell.setPrice(A, 1100, 900);
    shell.setPrice(FIELD_TESTED, 8000);
    world.market.placeBuyOrder('ada', { hashName: B, priceCents: 700, quantity: 1 });
    await shell.rig.ask({ type: 'market.sync', accountId: 'ada' });
    const history = () => ask({ type: 'portfolio.history', accountIds });

    expect(await valuation()).toMatchObject({
      fill: 'filling',
      valued: false,
      floatValued: false,
      total: { cents: 16_111 },
      valuation: { unpricedUnitsByReason: { 'no-book': 3, 'display-only': 1, 'storage-unit': 1 } },
    });
    expect(await history()).toEqual([]);

    await clock.forward(5000);
    expect(await valuation()).toMatchObject({
      fill: 'complete',
      valued: true,
      floatValued: true,
      observedIn: 'USD',
      prices: null,
      total: { cents: 26_111, complete: false, missingCurrencies: ['SEK'] },
      observedInBase: { buyOrders: { cents: 700 } },
      accounts: [
        { total: { cents: 14_000 } },
        { total: { cents: 12_111 } },
        { total: { complete: false } },
      ],
      curves: { skins: 1, units: 1, fill: { state: 'complete' } },
    });
    expect(
      (await history()).map(({ accountId, basis, cents }) => [accountId, basis, cents]),
    ).toEqual([
      ['ada', 'liquidation', 783 + 6958],
      ['ada', 'mid', 9000],
      ['bo', 'liquidation', 783],
      ['bo', 'mid', 1000],
    ]);

    announce.mockClear();
    expect((await valuation()).lastSnapshotDay).toBe('2026-03-02');
    await clock.forward(60_000);
    expect(announce).not.toHaveBeenCalled();
  });

  test('reads no book that the snapshot covers, and records no day while a walk is unfinished', async () => {
    const { valuation, host, world, clock, rig, ask, accountIds } = await openShell({ ada: [A] });
    const books = world.web.watch('order-book');
    host.store.putPriceSnapshot(snapshotOf([priceRowOf(A, 500)]), clock.text(), null);
    world.web.arrange('market-listings', 'down', 20);
    await rig.ask({ type: 'market.sync', accountId: 'ada' }).catch(() => {});
    expect(await valuation()).toMatchObject({
      valued: true,
      prices: { coveredKinds: 1, bookKinds: 0 },
      observedIn: null,
    });
    await clock.forward(5000);
    expect([books, await ask({ type: 'portfolio.history', accountIds })]).toEqual([[], []]);
  });

  test('stands at the next start while its prices are read anew, and has the dear kinds read first', async () => {
    const knife = `${KNIFE} (Factory New)`;
    const shell = await openShell({ ada: [FIELD_TESTED, A, B, knife] });
    const { valuation, host, clock, world } = shell;
    shell.setPrice(A, 100);
    const ago = (ms: number) => new Date(clock.now().getTime() - ms).toISOString();
    host.store.putBook(A, bookOf(90), ago(20 * HOUR_MS));
    const books = world.web.watch('order-book');
    expect(await valuation()).toMatchObject({ fill: 'filling', valued: false });
    await clock.forward(600);
    await valuation();
    await clock.forward(5000);
    const names = books.map(({ url }) => JSON.parse(url.searchParams.get('qp')!)[1]);
    expect([names[0], names.at(-1)]).toEqual([knife, A]);

    await clock.forward(10 * MINUTE_MS);
    for (const name of [FIELD_TESTED, A, B, knife])
      host.store.putBook(name, bookOf(90), ago(HOUR_MS));
    await host.hold([], new Set());
    expect(await valuation()).toMatchObject({ valued: true });
  });

  test("has Steam's own book read where more is held than the hourly prices have bids for", async () => {
    const { valuation, host, world, clock } = await openShell({ ada: [A, A, A, B] });
    const rows = [priceRowOf(A, 110, [[100, 1]]), priceRowOf(B, 110, [[100, 1]])];
    const more = rows.map((row) => ({ ...row, bidUnits: 50, asOf: clock.text() }));
    host.store.putPriceSnapshot(snapshotOf(more), clock.text(), null);
    world.prices.state.books[A] = { asks: [[110, 1]], bids: [[100, 50]] };
    const books = world.web.watch('order-book');
    expect(await valuation()).toMatchObject({
      valued: true,
      valuation: { liquidation: { cents: 2 * 88, subtotals: [{ units: 2 }] } },
    });
    await clock.forward(5000);
    expect(books).toHaveLength(1);
    expect(await valuation()).toMatchObject({
      prices: { coveredKinds: 2, bookKinds: 0 },
      valuation: { liquidation: { cents: 4 * 88, subtotals: [{ units: 4 }] } },
    });
  });

  test('reckons the fees of a wallet without cents also from hourly prices', async () => {
    const { valuation, host, clock, setWallets } = await openShell({ ada: Array(100).fill(A) });
    await setWallets({ ada: [INR, 0] });
    const rates = { USD: 1, INR: 83 };
    host.store.putFx({ base: 'USD', asOf: '2026-03-02', stale: false, rates }, clock.text());
    host.store.putPriceSnapshot(snapshotOf([priceRowOf(A, 5, [[4, 100]])]), clock.text(), null);
    // The buyer pays 3.32 rupees, of which Steam and the game take one each.
    expect(await valuation()).toMatchObject({
      valuation: { liquidation: { subtotals: [{ currency: 'INR', cents: 10_000, units: 100 }] } },
    });
  });

  test('does not fall back on old books when no snapshot has come for hours', async () => {
    const { valuation, host, clock, world } = await openShell({ ada: [A] });
    const hours = (count: number) =>
      new Date(clock.now().getTime() - count * HOUR_MS).toISOString();
    host.store.putBook(A, bookOf(1235), hours(700));
    const row = { ...priceRowOf(A, 700), asOf: hours(5) };
    host.store.putPriceSnapshot(snapshotOf([row], hours(5)), hours(5), null);
    world.web.arrange('order-book', 'down', 99);
    expect(await valuation()).toMatchObject({
      valued: true,
      prices: null,
      valuation: { marketValue: { cents: 700 }, oldestObservedAt: row.asOf },
    });
    host.store.putBook(A, bookOf(690), hours(4));
    expect(await valuation()).toMatchObject({ valuation: { marketValue: { cents: 690 } } });
  });

  test('leaves out what can never be sold, such as a case that was bought in the game', async () => {
    const tied = itemNamed('900', A);
    tied.attributes[2] = uint32(1);
    const { valuation, clock, setPrice } = await openShell({ ada: [A, tied] });
    setPrice(A, 1100, 900);
    await valuation();
    await clock.forward(5000);
    expect(await valuation()).toMatchObject({
      valuation: {
        marketValue: { cents: 1000 },
        liquidation: { cents: 783 },
        unpricedUnitsByReason: { 'display-only': 1 },
      },
    });
  });

  test('has the stickers on what can be sold read behind it, for whoever prices such an item', async () => {
    const crafted = (id: string, sticker: string, attributes = {}) => {
      const rifle = itemNamed(id, FIELD_TESTED);
      Object.assign(rifle.attributes, itemNamed('1', sticker).attributes, attributes);
      return rifle;
    };
    const tied = crafted('901', OTHER_STICKER, { 2: uint32(1) });
    const { ask, valuation, clock, world, setPrice } = await openShell({
      ada: [crafted('900', STICKER), tied, A],
    });
    const books = world.web.watch('order-book');
    const read = () => books.map(({ url }) => JSON.parse(url.searchParams.get('qp')!)[1]);
    setPrice(STICKER, 64_000);
    // What is worth more than Steam's highest price has buy orders alone.
    world.prices.state.books[OTHER_STICKER] = { asks: [], bids: [[180_000, 1]] };
    await valuation();
    await clock.forward(5000);
    expect(read()).toEqual([expect.anything(), expect.anything(), STICKER]);

    const prices = () => ask({ type: 'item.prices', names: [STICKER, OTHER_STICKER, MEDAL] });
    const first = { [STICKER]: { cents: 64_000, currency: 1, basis: 'mid' } };
    expect(await prices()).toMatchObject(first);
    await clock.forward(5000);
    const other = { cents: 180_000, currency: 1, basis: 'bid-only' };
    expect(await prices()).toMatchObject({ ...first, [OTHER_STICKER]: other, [MEDAL]: null });

    await clock.forward(HOUR_MS);
    setPrice(STICKER, 90_000);
    await prices();
    await clock.forward(5000);
    expect(await prices()).toMatchObject({ [STICKER]: { cents: 90_000 } });
  });

  test('counts what Steam sells for the account without ever showing it in the inventory', async () => {
    const { rig, world, valuation, clock, setPrice } = await openShell({ ada: [A] });
    rig.restart();
    world.steam.give('ada', itemNamed('900', FIELD_TESTED));
    const account = world.market.account('ada');
    Object.assign(account, {
      keepsItems: true,
      confirms: { ...account.confirms, listings: false },
    });
    world.market.list('ada', { assetId: '900', priceCents: 7000 });
    await rig.connect();
    await rig.ask({ type: 'inventory.sync', accountId: 'ada' });
    await rig.ask({ type: 'market.sync', accountId: 'ada' });
    setPrice(A, 1000);
    setPrice(FIELD_TESTED, 5000);
    await valuation();
    await clock.forward(5000);
    const { valuation: worth } = await valuation();
    expect(worth).toMatchObject({
      marketValue: { cents: 6000, complete: true },
      units: { total: 2, priced: 2 },
    });
    expect(worth?.byCategory.map(({ category }) => category)).toEqual(['Rifle', 'Container']);
  });

  test('is told also where its day cannot be kept', async () => {
    const { valuation, host, clock, setPrice } = await openShell({ ada: [A] });
    setPrice(A, 1100);
    await valuation();
    await clock.forward(5000);
    const full = Object.assign(new Error('database or disk is full'), { code: 'SQLITE_FULL' });
    vi.spyOn(host.store, 'write').mockRejectedValue(full);
    expect(await valuation()).toMatchObject({ valued: true, valuation: { kinds: { priced: 1 } } });
  });

  test('is not taken for read whole because another view holds less meanwhile', async () => {
    const { valuation, host, ask, accountIds } = await openShell({ ada: [A] });
    const hold = host.hold.bind(host);
    vi.spyOn(host, 'hold').mockImplementationOnce(async (...held) => {
      await hold(...held);
      setImmediate(() => hold([], new Set()));
    });
    expect(await valuation()).toMatchObject({ valued: false });
    expect(await ask({ type: 'portfolio.history', accountIds })).toEqual([]);
  });
});

test('"Price" orders kinds in the base currency, keeps its order from page to page, and reads nothing', async () => {
  const { ask, accountIds, world, host, clock, setPrice } = await openShell({ ada: [C, B, A] });
  const read = async (name: string, usCents: number, currency: number) => {
    world.prices.state.visitorCurrency = currency;
    setPrice(name, usCents);
    await clock.forward(5000);
    await ask({ type: 'item.watch', name });
  };
  const pageOf = async (sort: 'name' | 'price', more = {}) => {
    const answer = await ask({ type: 'inventory.page', accountIds, sort, ...more });
    if (answer.kind !== 'page') throw new Error(answer.reason);
    const { rows, nextCursor: cursor, unpricedKinds } = answer;
    return { names: rows.map(({ name }) => name), cursor, unpricedKinds };
  };
  await read(A, 250, 1);
  await read(B, 267, EUR);
  expect(host.store.book(B)?.highestBidCents).toBe(240);
  expect((await pageOf('price', { direction: 'desc' })).names).toEqual([B, A, C]);
  expect(await pageOf('price')).toMatchObject({ names: [A, B, C], unpricedKinds: 1 });

  const { cursor } = await pageOf('price', { pageSize: 1 });
  await read(A, 900, 1);
  expect((await pageOf('price', { cursor, pageSize: 1 })).names).toEqual([B]);
  const byName = await pageOf('name', { pageSize: 1 });
  expect((await pageOf('price')).names).toEqual([B, A, C]);
  expect((await pageOf('name', { cursor: byName.cursor, pageSize: 1 })).names).toEqual([B]);
  expect(host.status()).toMatchObject({ reads: 3, fillTotal: 0 });
});

test.each([
  ['dollars', 1, EUR],
  ['euros', EUR, 5],
  ['yen', 8, 1],
  ['tenge', 37, 5],
])(
  'without exchange rates, a wallet in %s has its items in true order and a total',
  async (_money, wallet, place) => {
    const shell = await openShell({ ada: [C, B, A, FIELD_TESTED] }, null);
    const { ask, accountIds, world, clock, valuation, setPrice } = shell;
    Object.assign(world.prices.state, { visitorCurrency: place, followsEgress: true });
    await shell.setWallets({ ada: [wallet, 5000] });
    const { code } = currencyById(wallet)!;
    shell.settings.writeCurrency({
      base: code,
      baseSource: 'first-account',
      showAccountPagesInBase: false,
    });
    const names = [A, B, C, FIELD_TESTED];
    for (const [at, name] of names.entries()) setPrice(name, 1000 * (at + 1));
    await valuation();
    await clock.forward(5000);

    const told = currencyById(place)!.code;
    const cents = inCurrency(10_000, place);
    expect(await valuation()).toMatchObject({
      base: told,
      settings: { base: code },
      valuation: { base: told, marketValue: { cents, complete: true }, kinds: { priced: 4 } },
      total: { cents, missingCurrencies: [code] },
      accounts: [{ total: { cents } }],
    });
    expect(await ask({ type: 'inventory.page', accountIds, sort: 'price' })).toMatchObject({
      rows: names.map((name) => ({ marketHashName: name })),
    });
  },
);

test('"Price" tells the wears of one skin apart', async () => {
  const { ask, accountIds, host, clock } = await openShell({
    ada: [FIELD_TESTED, A, MINIMAL_WEAR],
  });
  const prices = [priceRowOf(MINIMAL_WEAR, 900), priceRowOf(A, 700), priceRowOf(FIELD_TESTED, 500)];
  host.store.putPriceSnapshot(snapshotOf(prices), clock.text(), null);
  expect(await ask({ type: 'inventory.page', accountIds, sort: 'price' })).toMatchObject({
    rows: [{ name: FIELD_TESTED }, { name: A }, { name: MINIMAL_WEAR }],
  });
});

test('"Price" waits for no wear that nobody holds', async () => {
  const wellWorn = 'AK-47 | Redline (Well-Worn)';
  const { ask, accountIds, host, clock } = await openShell({ ada: [MINIMAL_WEAR, wellWorn] });
  const unpriced = async (...names: string[]) => {
    const rows = names.map((name) => priceRowOf(name, 900));
    host.store.putPriceSnapshot(snapshotOf(rows), clock.text(), null);
    return ask({ type: 'inventory.page', accountIds, sort: 'price' });
  };
  expect(await unpriced(MINIMAL_WEAR)).toMatchObject({ unpricedKinds: 1 });
  expect(await unpriced(MINIMAL_WEAR, wellWorn)).toMatchObject({ unpricedKinds: 0 });
});

test('a tile tells what its stickers add', async () => {
  const rifle = itemNamed('5', FIELD_TESTED);
  for (const slot of [0, 1, 2, 3]) rifle.attributes[113 + 4 * slot] = uint32(37);
  const { ask, accountIds, host, clock } = await openShell({ ada: [rifle] });
  host.store.putPriceSnapshot(snapshotOf([priceRowOf(STICKER, 105)]), clock.text(), null);
  expect(await ask({ type: 'inventory.page', accountIds })).toMatchObject({
    rows: [{ appliedValue: { added: { native: { cents: 84 } }, stickers: { same: true } } }],
  });
});

describe('an item', () => {
  test("is watched in the account's own currency where that is another", async () => {
    const { ask, world, setWallets, setPrice } = await openShell({ ada: [], bo: [] });
    await setWallets({ ada: [1, 0], bo: [EUR, 0] });
    setPrice(A, 1100, 900);
    const none = { mid: null, ask: null, bid: null };
    expect(await ask({ type: 'item.page', name: A, accountIds: ['ada'] })).toMatchObject({
      book: null,
      daily: [],
      converted: none,
    });
    expect(await ask({ type: 'item.watch', name: A, accountId: 'ada' })).toMatchObject({
      own: false,
      book: { currency: 1, lowestAskCents: 1100 },
      status: { kind: 'ok' },
      converted: none,
    });
    expect(await ask({ type: 'item.watch', name: A, accountId: 'bo' })).toMatchObject({
      own: true,
      book: { name: A, currency: EUR, lowestAskCents: 990 },
      converted: { mid: { cents: 1000 }, ask: { cents: 1100 }, bid: { cents: 900 } },
    });
    expect((await ask({ type: 'item.page', name: A, accountIds: ['ada'] })).daily).toHaveLength(1);

    world.prices.state.followsEgress = true;
    expect(await ask({ type: 'item.watch', name: B, accountId: 'bo' })).toMatchObject({
      own: false,
      book: { currency: 1 },
    });
    expect(await ask({ type: 'item.curve', name: FIELD_TESTED })).toMatchObject({ venue: 'steam' });
  });

  test('that nobody bids on has no middle, and is converted at no rate from the future', async () => {
    const { ask, world, host, clock } = await openShell({ ada: [] });
    world.prices.state.visitorCurrency = EUR;
    world.prices.state.books[A] = { asks: [[1100, 1]], bids: [] };
    const ahead = {
      base: 'USD',
      asOf: '2027-03-02',
      stale: false,
      rates: { USD: 1, EUR: 9 },
    } as const;
    host.store.putFx(ahead, '2026-03-01T12:00:00.000Z');
    await clock.forward(1000);
    expect(await ask({ type: 'item.watch', name: A })).toMatchObject({
      book: { currency: EUR, lowestAskCents: 990 },
      converted: { mid: null, ask: { cents: 1100, rateAsOf: '2026-03-02' }, bid: null },
    });
  });

  test('is counted in a scope of more kinds than can be valued or ordered', async () => {
    const holdings = { ada: [FIELD_TESTED, FIELD_TESTED, MINIMAL_WEAR, MEDAL], bo: tooManyKinds() };
    const { ask, accountIds, valuation, setWallets } = await openShell(holdings);
    await setWallets({ ada: [1, 5000] });
    const holdingsOf = async (name: string) =>
      (await ask({ type: 'item.page', name, accountIds })).holdings;
    expect(await holdingsOf(FIELD_TESTED)).toMatchObject([
      { accountId: 'ada', quantity: 2, main: 2 },
    ]);
    expect(await holdingsOf(MEDAL)).toMatchObject([{ quantity: 1 }]);
    const heldOf = async (name: string) =>
      (await ask({ type: 'item.variants', name, accountIds })).variants.map(
        ({ tier, held }) => `${tier} ${held}`,
      );
    expect(await heldOf(FIELD_TESTED)).toEqual(['MW 1', 'FT 2', 'WW 0', 'BS 0']);
    expect(await heldOf('No such thing')).toEqual(['null 0']);

    expect(await valuation()).toMatchObject({
      valuation: null,
      needsFilter: { groups: 5002, cap: 5000 },
      valued: true,
      total: { cents: null, complete: false },
      accounts: [{ wallets: { cents: 5000 }, inventory: null, total: { complete: false } }, {}],
    });
    await expect(ask({ type: 'inventory.page', accountIds, sort: 'price' })).rejects.toThrow(
      /^5\D?002 item types in this view, above the 5\D?000 that can be put in price order at once\./,
    );
  });
});
