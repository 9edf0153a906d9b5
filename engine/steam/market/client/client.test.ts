import { describe, expect, test } from 'vitest';
import type { MarketPort } from '#engine/kernel/ports.ts';
import type { WireResponse } from '#engine/kernel/web.ts';
import { steamAccount } from '#sandbox/steam/accounts.ts';
import { steamItem } from '#sandbox/steam/items.ts';
import { itemNamed, marketNameOf } from '#sandbox/steam/market/names.ts';
import { ODD_ANSWERS } from '#sandbox/steam/market/routes.ts';
import { openRig } from '#sandbox/testing.ts';
import { json, page, redirect, type WebFault } from '#sandbox/web/simulated-web.ts';
import { LARGEST_CENTS } from '#shared/money/fees.ts';
import type { MutationAnswer } from '#shared/venues/mutation.ts';

const HOUR = 3_600_000;
const REDLINE = 'AK-47 | Redline (Field-Tested)';

const order = {
  appId: 730,
  currency: 1,
  marketHashName: REDLINE,
  priceTotalCents: 600,
  quantity: 3,
  tradeFeeTax: 0,
  billing: { state: 'WA' },
};

type Call<Answer = unknown> = (port: MarketPort) => Promise<Answer>;

function openMarket() {
  const items = [itemNamed('1', REDLINE), steamItem('2', 4001)];
  const rig = openRig(steamAccount('ann', 1, { items }));
  const ask = <Answer>(call: Call<Answer>) => rig.during(call(rig.engine.context.ports.market));
  return { rig, ask, market: rig.world.market, web: rig.world.web };
}

function wordsOf(answer: MutationAnswer): string {
  if (answer.kind === 'SUBMITTED') return answer.evidence;
  return answer.kind === 'AMBIGUOUS' ? `maybe: ${answer.cause}` : `no: ${answer.reason}`;
}

const listings: Call = (port) => port.getMyListingsPage('ann', 0, 500);
const history: Call = (port) => port.getMyHistoryPage('ann', 0, 500);
const query: Call = (port) => port.getMyHistoryActionsPage('ann', 0, 50);
const status: Call = (port) => port.getBuyOrderStatus('ann', '7');
const wallet = (port: MarketPort) => port.getWallet('ann');

test('a listing is confirmed, repriced and sold, and every page tells of it', async () => {
  const { rig, ask, market } = openMarket();
  market.account('ann').isGoodDay = true;
  const sell = () => ask((port) => port.createSellListing('ann', '1', 1000));
  expect(wordsOf(await sell())).toBe('awaiting-phone-confirmation');
  const { listingsToConfirm } = await ask((port) => port.getMyListingsPage('ann', 0, 500));
  expect(listingsToConfirm).toMatchObject([
    { asset: { assetId: '1', marketHashName: REDLINE }, buyerPriceCents: 1150, currency: 2001 },
  ]);
  const listingId = listingsToConfirm[0]?.listingId ?? '';
  market.confirm('ann');

  const reprice = (cents: number) =>
    ask((port) => port.updateListingPrice('ann', listingId, cents, 1));
  const discard = () => ask((port) => port.discardListingPriceChange('ann', listingId));
  expect(wordsOf(await reprice(1200))).toBe('price-updated');
  expect(await reprice(900)).toMatchObject({ reason: 'cooldown', retryAfterMs: 300_000 });
  await rig.clock.forward(300_000);
  expect(wordsOf(await reprice(900))).toBe('price-change-awaiting-confirmation');
  expect(wordsOf(await discard())).toBe('price-change-discarded');
  expect(wordsOf(await discard())).toBe('maybe: unclassified');

  const soldAt = rig.clock.text();
  market.buyerBuys('ann', listingId);
  expect(wordsOf(await sell())).toBe('no: item-unavailable-or-unmarketable');
  const { events } = await ask((port) => port.getMyHistoryPage('ann', 0, 500));
  expect(events).toMatchObject([
    {
      eventType: 3,
      assetId: '1',
      occurredAt: soldAt,
      raw: { purchase: { received_amount: 1200 }, asset: { market_hash_name: REDLINE } },
    },
    { eventType: 1, eventId: expect.stringMatching(new RegExp(`^${listingId}::1:\\d+:\\d+$`)) },
  ]);
  expect(await ask(query)).toMatchObject({
    more: false,
    events: [{ listingId, occurredAt: soldAt, listingUnits: 1, hashName: REDLINE }, {}],
  });
  expect(await ask(wallet)).toMatchObject({ balanceCents: 11_200, currency: 1 });
});

test('a buy order is confirmed, posted again, partly bought and cancelled', async () => {
  const { ask, market, web, rig } = openMarket();
  market.account('ann').confirms.buyOrders = true;
  const heard = web.watch('market-buy-order');
  const asked = await ask((port) => port.createBuyOrder('ann', order));
  expect(wordsOf(asked)).toBe('buy-order-awaiting-phone-confirmation');
  expect([...new URLSearchParams(heard[0]?.body).keys()].join(' ')).toBe(
    'sessionid currency appid market_hash_name price_total quantity billing_state save_my_address tradefee_tax confirmation',
  );

  const confirmationId = market.waiting('ann')[0]?.id;
  const goOn = () => ask((port) => port.createBuyOrder('ann', { ...order, confirmationId }));
  market.confirm('ann');
  expect(wordsOf(await goOn())).toBe('createbuyorder-accepted');
  expect(wordsOf(await goOn())).toBe('maybe: unclassified');
  expect(wordsOf(await ask((port) => port.createBuyOrder('ann', order)))).toBe('no: steam-code-29');

  const id = market.buyOrders('ann')[0]?.id ?? '';
  market.sellerFills('ann', id, 2);
  expect(rig.world.steam.account('ann').items.slice(2).map(marketNameOf)).toEqual([
    REDLINE,
    REDLINE,
  ]);
  expect(await ask(listings)).toMatchObject({
    buyOrders: [{ buyOrderId: id, priceCents: 200, quantity: 3, quantityRemaining: 1 }],
  });
  const cancel = () => ask((port) => port.cancelBuyOrder('ann', id));
  expect(wordsOf(await cancel())).toBe('cancelbuyorder-accepted');
  expect(wordsOf(await cancel())).toBe('no: unknown-or-completed-order');
  // Steam's own count says 0 here.
  expect(await ask((port) => port.getBuyOrderStatus('ann', id))).toEqual({
    active: false,
    purchased: 2,
  });
});

describe('a change is refused only by an answer that proves it', () => {
  const calls: Record<string, Call<MutationAnswer>> = {
    'market-sell': (port) => port.createSellListing('ann', '2', 150),
    'market-delist': (port) => port.removeListing('ann', '7'),
    'market-reprice': (port) => port.updateListingPrice('ann', '7', 150, 2001),
    'market-discard': (port) => port.discardListingPriceChange('ann', '7'),
    'market-buy-order': (port) => port.createBuyOrder('ann', order),
    'market-buy-order-cancel': (port) => port.cancelBuyOrder('ann', '7'),
  };
  const full = 'It would exceed the maximum wallet balance.';
  const updated = (data: object) => json({ data: { eResult: 1, eUpdateResult: 1, ...data } });

  test.each<[string, WebFault | WireResponse, string]>([
    ['market-sell', json({ success: false, message: full }), `no: wallet-balance-cap: ${full}`],
    ['market-sell', json({ success: 1 }), 'maybe: unclassified'],
    ['market-sell', 'down', 'maybe: malformed'],
    ['market-sell', 'silent', 'maybe: timeout'],
    ['market-sell', 'cut', 'maybe: transport'],
    ['market-delist', page('[]\n'), 'removelisting-http-200'],
    ['market-delist', json({}), 'maybe: unclassified'],
    ['market-delist', ODD_ANSWERS.bare, 'maybe: transport'],
    ['market-reprice', updated({ nPrice: 149 }), 'maybe: unclassified'],
    ['market-reprice', updated({ eUpdateResult: 84 }), 'maybe: unclassified'],
    ['market-reprice', updated({ eResult: 2, nPrice: 150 }), 'maybe: unclassified'],
    ['market-reprice', json({ data: { eResult: 1 } }), 'maybe: malformed'],
    ['market-reprice', page('<html>'), 'maybe: malformed'],
    ['market-reprice', ODD_ANSWERS.login, 'maybe: transport'],
    ['market-reprice', 'limited', 'maybe: transport'],
    ['market-discard', json({ data: 'done' }), 'maybe: malformed'],
    ['market-buy-order', json({ success: 2 }), 'no: steam-code-2'],
    ['market-buy-order', json({ success: 107 }, 429), 'maybe: unclassified'],
    ['market-buy-order', json({ success: 10 }), 'maybe: transport'],
    ['market-buy-order', 'limited', 'maybe: transport'],
    ['market-buy-order', ODD_ANSWERS['code-25'], 'maybe: unclassified'],
    ['market-buy-order', ODD_ANSWERS['code-84'], 'maybe: unclassified'],
    ['market-buy-order', ODD_ANSWERS.bare, 'maybe: unclassified'],
    ['market-buy-order-cancel', 'garbled', 'maybe: malformed'],
  ])('%s, case %#', async (route, fate, words) => {
    const { ask, web } = openMarket();
    const heard = web.watch(route);
    web.arrange(route, fate);
    expect(wordsOf(await ask(calls[route] as Call<MutationAnswer>))).toBe(words);
    expect(heard).toHaveLength(1);
  });

  test.each([
    [
      { eResult: 1, eUpdateResult: 84, csecCooldown: 30 },
      { reason: 'cooldown', retryAfterMs: 30_000 },
    ],
    [
      { eResult: 84, csecCooldown: 30 },
      { reason: 'cooldown', retryAfterMs: 30_000 },
    ],
    // Taken for a time, the 0 would have the price sent again without a pause and without end.
    [
      { eResult: 1, eUpdateResult: 10, csecCooldown: 0 },
      { kind: 'AMBIGUOUS', retryAfterMs: null },
    ],
  ])('only the cooldown of a price says when it is over, case %#', async (data, answer) => {
    const { ask, web } = openMarket();
    web.arrange('market-reprice', json({ data }));
    expect(await ask(calls['market-reprice'] as Call<MutationAnswer>)).toMatchObject(answer);
  });

  test('and by terms that are never sent', async () => {
    const { ask, web } = openMarket();
    const heard = web.watch();
    const answers = await ask((port) =>
      Promise.all([
        ...[0, 12.5, LARGEST_CENTS + 1].map((cents) => port.createSellListing('ann', '2', cents)),
        port.updateListingPrice('ann', '7', LARGEST_CENTS + 1, 1),
        port.updateListingPrice('ann', ' ', 150, 1),
        port.discardListingPriceChange('ann', ''),
        ...[0, 2000, 4000].map((currency) => port.updateListingPrice('ann', '7', 150, currency)),
      ]),
    );
    expect(answers.map(wordsOf)).toEqual([
      ...Array(4).fill('no: price-must-be-positive-integer-cents'),
      ...Array(2).fill('no: listing-id-required'),
      ...Array(3).fill('no: currency-must-be-a-steam-currency-code'),
    ]);
    expect(heard).toEqual([]);
  });
});

const walletQuery = (state: object) =>
  page(
    `<script type="application/json">${JSON.stringify([{ queryKey: ['CurrentUserWalletDetails'], state }])}</script>`,
  );
const loaded = (data: object) => walletQuery({ status: 'success', data });
const pastEvent = { listingid: '7', event_type: 1, time_event: -1 };

test.each<[string, Call, WebFault | WireResponse, string]>([
  ['market-listings', listings, 'limited', 'Steam asked this computer to wait'],
  ['market-listings', listings, json({ success: 1 }), 'mylistings failed: HTTP 200'],
  ['market-listings', listings, redirect('https://evilsteamcommunity.com/'), 'off community to e'],
  ['market-listings', listings, redirect('http://steamcommunity.com/'), 'off community to s'],
  ['market-listings', listings, redirect('?again'), 'Steam redirected too many times'],
  ['market-history', history, json({ success: 1, events: [] }), 'myhistory failed or malformed'],
  [
    'market-history',
    history,
    json({ success: 1, total_count: 1, events: [pastEvent] }),
    'Malformed market history event',
  ],
  ['market-history-query', query, json({ data: { eResult: 8 } }, 400), 'query-my-history-refused'],
  ['market-history-query', query, json({ data: { eResult: 2 } }, 400), 'failed: HTTP 400'],
  ['market-history-query', query, json({ data: { eResult: 1 } }), 'malformed: HTTP 200'],
  ['market-buy-order-status', status, json({ success: 1, purchases: [] }), 'active is missing'],
  ['market-buy-order-status', status, json({ success: 1, active: 1 }), 'purchases is missing'],
  ['market-wallet', wallet, ODD_ANSWERS.login, 'wallet market page failed: HTTP 302'],
  ['market-wallet', wallet, page('<html></html>'), 'wallet info missing'],
  ['market-wallet', wallet, page('g_rgWalletInfo = {"success":false};'), 'wallet info missing'],
  [
    'market-wallet',
    wallet,
    page('g_steamID = "7"; g_rgWalletInfo = {"wallet};'),
    'wallet info missing',
  ],
  [
    'market-wallet',
    wallet,
    page('g_rgWalletInfo = {"wallet_balance":null,"wallet_currency":1};'),
    'wallet info missing',
  ],
  ['market-wallet', wallet, walletQuery({ status: 'pending' }), 'did not load'],
  ['market-wallet', wallet, loaded({ has_wallet: false }), 'has no Steam wallet'],
  ['market-wallet', wallet, loaded({ balance: '5', currency_code: '0' }), 'is malformed'],
])('a read of %s fails with its sentence, case %#', async (route, call, fate, sentence) => {
  const { ask, web } = openMarket();
  web.arrange(route, fate, 8);
  web.arrange('market-billing', 'down');
  await expect(ask(call)).rejects.toThrow(sentence);
});

test('an order book comes in the currency of the wallet, or not at all', async () => {
  const { ask, market, web } = openMarket();
  const book = (name: string) => ask((port) => port.getOrderBook('ann', name));
  market.account('ann').wallet.currency = 3;
  expect(await book(REDLINE)).toMatchObject({ currency: 3, observedAt: expect.any(String) });
  expect(await book('No such item')).toBeNull();
  web.arrange('order-book', 'limited', 3);
  await expect(book(REDLINE)).rejects.toThrow('Steam asked this computer to wait');
});

test('a read that is sent to the login page is made once more, with a new session', async () => {
  const { rig, ask, web } = openMarket();
  await ask(wallet);
  await rig.clock.forward(HOUR);
  const heard = web.watch('market-wallet');
  web.arrange('market-wallet', ODD_ANSWERS.login);
  expect(await ask(wallet)).toMatchObject({ balanceCents: 10_000 });
  expect(new Set(heard.map(({ headers }) => headers.get('cookie'))).size).toBe(2);
});

const RENAMED = 'g_steamID = "7"; g_rgWalletInfo = {"wallet_sum":"5","wallet_max_balance":"9"};';

test.each([
  page('<html></html>'),
  page(RENAMED),
  page('Not found', 404),
  'limited' as const,
  'cut' as const,
])(
  'a wallet that the market page does not tell is read from the billing page, case %#',
  async (told) => {
    const { ask, market, rig, web } = openMarket();
    market.account('ann').wallet.currency = 8;
    web.arrange('market-wallet', told, 16);
    const steps = { marketMinimumCents: 100, incrementCents: 100, tradeMaxCents: 200_000 };
    expect(await ask(wallet)).toMatchObject({ balanceCents: 10_000, currency: 8, ...steps });
    rig.world.steam.account('ann').lacksWallet = true;
    await expect(ask(wallet)).rejects.toThrow();
  },
);

test.each(['variable', 'query'] as const)(
  'a wallet without cents tells its price steps, with the %s page',
  async (walletPage) => {
    const { ask, market } = openMarket();
    Object.assign(market.account('ann'), { walletPage }).wallet.currency = 8;
    expect(await ask(wallet)).toMatchObject({ marketMinimumCents: 100, incrementCents: 100 });
  },
);

test.each<[string, Call<MutationAnswer>, WebFault | WireResponse | undefined]>([
  ['a bare 400', (port) => port.createSellListing('ann', '1', 1000), undefined],
  ['its sign-in page', (port) => port.createSellListing('ann', '1', 1000), ODD_ANSWERS.login],
  ['a bare 400', (port) => port.createBuyOrder('ann', order), undefined],
  ['its sign-in page', (port) => port.updateListingPrice('ann', '7', 900, 1), undefined],
])('a change that meets %s once its web session has ended came to nothing', async (...terms) => {
  const [, change, fate] = terms;
  const { rig, ask, web } = openMarket();
  await ask(wallet);
  rig.world.steam.endWebSessions('ann');
  await rig.clock.forward(1000);
  const heard = web.watch('market-sell', 'market-buy-order', 'market-reprice');
  if (fate) web.arrange('market-sell', fate);
  expect(await ask(change)).toMatchObject({ kind: 'AMBIGUOUS', retryAfterMs: null });
  await rig.clock.forward(60_000);
  expect(await ask(change)).not.toHaveProperty('retryAfterMs');
  expect(new Set(heard.map(({ headers }) => headers.get('cookie'))).size).toBe(2);
});

test('a bare 400 within a session that stands says nothing certain', async () => {
  const { ask, web } = openMarket();
  web.arrange('market-sell', ODD_ANSWERS.bare);
  const answer = await ask((port) => port.createSellListing('ann', '1', 1000));
  expect(answer).toEqual({ kind: 'AMBIGUOUS', cause: 'unclassified', raw: [] });
});

test('the market minimum is asked for seldom, and outlives a read that fails', async () => {
  const { rig, ask, market, web } = openMarket();
  const account = market.account('ann');
  account.walletPage = 'query';
  account.wallet.marketMinimumCents = 7;
  const heard = web.watch('market-billing');
  const after = async (ms: number) => {
    await rig.clock.forward(ms);
    return [(await ask(wallet)).marketMinimumCents, heard.length];
  };
  expect(await after(0)).toEqual([7, 1]);
  account.wallet.marketMinimumCents = 9;
  expect(await after(5 * HOUR)).toEqual([7, 1]);
  web.arrange('market-billing', 'cut');
  expect(await after(HOUR)).toEqual([7, 2]);
  expect(await after(HOUR / 2)).toEqual([7, 2]);
  expect(await after(HOUR / 2)).toEqual([9, 3]);

  account.wallet.currency = 3;
  web.arrange(
    'market-billing',
    json({ wallet_info: { wallet_currency: 1, wallet_market_minimum: 9 } }),
  );
  expect(await after(0)).toEqual([undefined, 4]);
});
