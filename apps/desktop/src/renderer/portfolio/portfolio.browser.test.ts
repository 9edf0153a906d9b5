import type { Page } from 'puppeteer-core';
import { expect, test } from 'vitest';
import type { PortfolioValuation } from '#shared/answers/valuation.ts';
import { THEME_IDS } from '#shared/themes/theme.ts';
import { accountEntry, deskOf, holdings } from '../testing/fixtures.ts';
import { engineHolding, manyHoldings } from '../testing/holdings.ts';
import { click, seriousFaults, setStage, textsOf } from '../testing/stage.ts';
import { StandIn } from '../testing/stand-in.ts';
import { category, valuationOf } from '../testing/valuation.ts';

const stage = setStage();
const observedAt = new Date().toISOString();
const wallet = (balanceCents: number, delayedBalanceCents = 0) => ({
  wallet: { balanceCents, delayedBalanceCents, observedAt },
});

const rows = [
  holdings('north_desk', {
    ...wallet(431_807, 21_240),
    csfloatWallet: { currency: 1, availableCents: 902_308, pendingCents: 126_500, observedAt },
    reservedCents: 1250,
    listedReceiveCents: 1_184_020,
    onHoldReceiveCents: 4000,
    buyOrderOpenCents: 184_250,
    counts: { itemsMain: 842, listingsActive: 41, listingsOnHold: 2, buyOrdersActive: 19 },
  }),
  holdings('pier_nine', { currency: 3, ...wallet(90_000), counts: { itemsMain: 319 } }),
  holdings('reserve_01', { currency: 33, ...wallet(30_000), counts: { itemsMain: 123 } }),
];
const categories = 'Knives Gloves Rifles Snipers Pistols Containers Stickers Charms Agents'
  .split(' ')
  .map((name, index) => category(name, 6_400_000 / 2 ** index, 100));

const none = { kinds: 0, units: 0 };
const valued: PortfolioValuation = {
  ...valuationOf(rows, categories),
  curves: {
    skins: 50,
    kinds: 40,
    units: 600,
    withoutCurve: none,
    notAsked: { kinds: 10, units: 12 },
    oldestComputedAt: null,
    fill: { state: 'deferred', done: 40, total: 50, resumesAt: null, deferredBy: 'sign-in' },
  },
};

function shellOf(answer: PortfolioValuation): StandIn {
  const accounts = rows.map(({ accountId }) => accountEntry(accountId));
  return new StandIn({
    ...deskOf(accounts, rows),
    ...engineHolding(manyHoldings(5), []),
    'portfolio.valuation': () => answer,
  });
}

const linesOf = (page: Page, card: string) =>
  page.$$eval(`[aria-label="${card}"] .value-line`, (lines) =>
    lines.map(({ firstElementChild: label, lastElementChild: value }) =>
      [label?.firstChild?.textContent, value?.textContent].join(': '),
    ),
  );

test('pricing gives way to the total, which outlasts a failed read', async () => {
  const status = { ...valued.status, fillDone: 3, fillTotal: 9 };
  const shell = shellOf({ ...valued, valued: false, fill: 'filling', status });
  const page = await stage.openWindow(shell);
  await page.waitForSelector('.holdings ::-p-text(Pricing 3 of 9 kinds)');
  expect(await textsOf(page, '.figure-hero, .inventory-value .money')).toEqual(['']);
  expect(await seriousFaults(page)).toEqual([]);

  shell.answer({ 'portfolio.valuation': () => valued });
  shell.notify('market', 'market');
  await page.waitForSelector('.figure-hero .money');
  expect(await linesOf(page, 'Listed')).toEqual([
    'Live · 41: $11,840.20 USD',
    'On hold · 2: $40.00 USD',
  ]);
  expect(await linesOf(page, 'Steam wallet')).toEqual(["Held for this app's orders: $12.50 USD"]);
  expect(await linesOf(page, 'Float value')).toEqual([
    'At their float: 600 units',
    'At the mid price: 300 units',
    'Curves after later: 12 skins',
    'Against market value: +5%',
  ]);
  await page.locator('[data-id=portfolio-category-knives]').hover();
  await expect.poll(() => textsOf(page, '.category-ring text')).toEqual(['50%', 'Knives']);

  shell.fail('portfolio.valuation', 'The record is busy.');
  shell.notify('market', 'market');
  await page.waitForSelector('.holdings ::-p-text(could not be valued: The record is busy.)');
  expect(await textsOf(page, '.figure-hero')).toEqual(['≈ $143,568.55 USD']);
});

test("one account's name never stands over the money of all, and its row leads to its items", async () => {
  const shell = shellOf(valued);
  const page = await stage.openWindow(shell);
  await page.waitForSelector('.figure-hero .money');
  shell.delay('portfolio.valuation', 50_000, 1);
  await click(page, '.account-tab ::-p-text(pier_nine)');
  await page.waitForSelector('.holdings h2::-p-text("pier_nine\'s holdings")');
  expect(await page.$$('.portfolio .money, .by-account')).toHaveLength(0);

  await click(page, '.account-tab ::-p-text(All accounts)');
  await click(page, '[aria-label="Open north_desk"]');
  await page.waitForSelector('.metrics ::-p-text(842)');
});

test('money held for orders shows also where its currency has no rate', async () => {
  const inKronor = holdings('reserve_01', { currency: 33, ...wallet(30_000), reservedCents: 1250 });
  const page = await stage.openWindow(
    new StandIn(deskOf([accountEntry('reserve_01')], [inKronor])),
  );
  await page.waitForSelector('.figure-hero .money');
  expect(await linesOf(page, 'Steam wallet')).toEqual(["Held for this app's orders: 12.50 kr SEK"]);
});

test('listings in the currency that a wallet had before are summed beside the others', async () => {
  const before = { currency: 3, listedReceiveCents: 900, onHoldReceiveCents: 0 };
  const moved = holdings('north_desk', {
    ...wallet(0),
    listedReceiveCents: 500,
    earlierMoney: [{ ...before, buyOrderOpenCents: 0 }],
    counts: { listingsActive: 2 },
  });
  const accounts = [accountEntry('north_desk'), accountEntry('pier_nine')];
  const page = await stage.openWindow(
    new StandIn(deskOf(accounts, [moved, holdings('pier_nine', wallet(0))])),
  );
  await page.waitForSelector('[aria-label="Listed"] .money');
  expect(await textsOf(page, '[aria-label="Listed"] .value')).toEqual(['≈ $15.00 USD']);
  expect(await textsOf(page, '.by-account tbody tr:first-child td:nth-child(5) .money')).toEqual([
    '$5.00 USD',
    '9,00€ EUR',
  ]);
});

test('listings of an unread wallet are not worth zero, and no answer is no empty desk', async () => {
  const changes = { currency: null, wallet: null, listedReceiveCents: 700 };
  const unread = holdings('reserve_01', {
    ...changes,
    counts: { listingsActive: 14, listingsAwaitingConfirmation: 4 },
  });
  const shell = new StandIn(deskOf([accountEntry('reserve_01')], [unread]));
  const page = await stage.openWindow(shell);
  await page.waitForSelector('[aria-label="Listed"] .money');
  expect(await textsOf(page, '[aria-label="Listed"] .value')).toEqual(['—']);
  await page.waitForSelector('[aria-label="Listed"] ::-p-text(Waiting for you to confirm)');

  shell.fail('portfolio.read', 'The record is busy.');
  shell.fail('portfolio.valuation', 'The record is busy.');
  await page.reload();
  await page.waitForSelector('.portfolio > .panel:first-child ::-p-text(The record is busy.)');
  expect(await page.$$('.portfolio .notice')).toHaveLength(1);
  expect(await page.$('.by-account')).toBeNull();
});

test('what nobody has read yet is not told as nothing', async () => {
  const unwalked = { observedAt: null, settled: false };
  const failed = { observedAt: new Date().toISOString(), settled: false };
  const changes = { currency: null, wallet: null, market: failed, inventory: unwalked };
  const unread = holdings('reserve_01', changes);
  const shell = new StandIn(deskOf([accountEntry('reserve_01')], [unread]));
  const page = await stage.openWindow(shell);
  const valuesOf = (card: string) => textsOf(page, `[aria-label="${card}"] > .value`);
  await page.waitForSelector('.holdings-chips ::-p-text(Not read yet)');
  expect(await page.$('.holdings-chips ::-p-text(Every figure read)')).toBeNull();
  expect(await Promise.all(['Items', 'Listed', 'Buy orders'].map(valuesOf))).toEqual([
    ['—'],
    ['—'],
    ['—'],
  ]);

  // The wallet is read, and the answer that values it is still on its way.
  shell.answer({
    'portfolio.read': () => [holdings('reserve_01', wallet(90_000))],
    'portfolio.valuation': () => valuationOf([unread]),
  });
  shell.notify('reserve_01', 'steam-wallet');
  await page.waitForSelector('[aria-label="Steam wallet"] .wallet-figures');
  expect(await textsOf(page, '[aria-label="Steam wallet"] .value')).toEqual(['', '']);
});

test.each([
  ['No Steam wallet', { lacksWallet: true as const }],
  ['Not read yet', {}],
])('where no wallet is known, its card says "%s"', async (words, changes) => {
  const row = holdings('reserve_01', { currency: null, wallet: null, ...changes });
  const page = await stage.openWindow(new StandIn(deskOf([accountEntry('reserve_01')], [row])));
  await page.waitForSelector(`[aria-label="Steam wallet"] ::-p-text(${words})`);
});

test('too many kinds leave the wallets alone, and say so', async () => {
  const needsFilter = { groups: 5001, cap: 5000 };
  const page = await stage.openWindow(shellOf({ ...valued, valuation: null, needsFilter }));
  await page.waitForSelector('.inventory-value ::-p-text(kinds in this scope)');
  await page.waitForSelector('.holdings-chips ::-p-text(Inventory not valued)');
  expect(await textsOf(page, '.figure-hero')).toEqual(['≈ $15,818.55 USD']);
});

test.each(THEME_IDS)(
  'the page is readable in "%s", and fits the smallest window',
  async (theme) => {
    const shell = shellOf(valued);
    await shell.invoke({ type: 'settings.write', ...{ appearance: { theme } } });
    const page = await stage.openWindow(shell);
    await page.setViewport({ width: 980, height: 680 });
    await page.waitForSelector('.by-account .money');
    await page.waitForSelector('.category-ring');
    expect(await seriousFaults(page)).toEqual([]);
    const tooWide = await page.$$eval('.portfolio, .portfolio :is(section, .scroll)', (boxes) =>
      boxes.filter((box) => box.scrollWidth > box.clientWidth).map((box) => box.className),
    );
    expect(tooWide).toEqual([]);
  },
);
