import { expect, test } from 'vitest';
import { guardedFetches } from '#main/fetches/fetches.ts';
import { MarketDataClient } from '#market/source/client.ts';
import { STEAM_API_HOST, STEAM_MARKET_HOST } from '#shared/hosts.ts';
import { AVATAR_IMAGE_HOST } from '#shared/images.ts';
import { EngineRig } from '../engine-rig.ts';
import { page } from '../web/simulated-web.ts';
import { steamAccount } from './accounts.ts';
import { itemNamed } from './market/names.ts';
import { STRANGER } from './trades/trades.ts';

const REDLINE = 'AK-47 | Redline (Field-Tested)';

test('Steam hears one voice, whatever the desk asks it for', async () => {
  const rig = new EngineRig([steamAccount('ann', 1, { items: [itemNamed('1', REDLINE)] })]);
  const { web } = rig.world;
  const heard = web.watch();
  // The newer page, which leaves the market's minimum to another request.
  rig.world.market.account('ann').walletPage = 'query';
  const { market, trade } = rig.engine.context.ports;
  const { marketFetch, fetchImage } = guardedFetches(web.send);
  const visitor = new MarketDataClient({
    fetch: marketFetch,
    memberFetch: marketFetch,
    userAgent: 'Desk/1',
    clock: rig.clock,
  });
  const order = {
    appId: 730,
    currency: 1,
    marketHashName: REDLINE,
    priceTotalCents: 600,
    quantity: 3,
    tradeFeeTax: 0,
    billing: { state: 'WA' },
  };
  const offer = {
    give: [{ appId: 730, contextId: '2', assetId: '1', quantity: 1 }],
    message: '',
    partnerSteamId64: STRANGER,
    token: 'Tk-00001',
  };
  const asks: (() => Promise<unknown>)[] = [
    () => market.getMyListingsPage('ann', 0, 100),
    () => market.getMyHistoryPage('ann', 0, 100),
    () => market.getMyHistoryActionsPage('ann', 0, 50),
    () => market.getWallet('ann'),
    () => market.getBuyOrderStatus('ann', '1'),
    () => market.getTradeFeeTaxRate('ann', { state: 'WA' }),
    () => market.getOrderBook('ann', REDLINE),
    () => market.createSellListing('ann', '1', 100),
    () => market.removeListing('ann', '1'),
    () => market.updateListingPrice('ann', '1', 100, 1),
    () => market.discardListingPriceChange('ann', '1'),
    () => market.createBuyOrder('ann', order),
    () => market.cancelBuyOrder('ann', '1'),
    () => trade.getMyTradeUrl('ann'),
    () => trade.getTradeInventoryPage('ann', 'free'),
    () => trade.getTradeOffersPage('ann'),
    () =>
      trade.getTradeHistoryPage('ann', { afterTimeSeconds: 0, afterTradeId: '', maxTrades: 10 }),
    () => trade.getHoldDurations('ann', STRANGER, 'Tk-00001'),
    () => trade.sendOffer('ann', offer),
    () => trade.acceptOffer('ann', '1', STRANGER),
    () => trade.cancelOffer('ann', '1'),
    () => visitor.history(REDLINE),
    () => fetchImage(`https://${AVATAR_IMAGE_HOST}/${'0'.repeat(40)}_full.jpg`),
  ];
  // Then the page of an offer has to tell.
  web.arrange('trade-holds', page('Forbidden', 403), 2);
  for (const ask of asks) await rig.during(ask().catch(() => {}));
  rig.close();

  const community = 'https://steamcommunity.com';
  const lines = new Map(
    heard.map(({ route, method, headers }) => [
      route,
      [
        method,
        headers.get('accept'),
        headers.get('x-valve-request-type'),
        headers.get('referer')?.replace(community, ''),
        headers.get('content-type')?.replace(/^application\/|;.*/g, ''),
      ]
        .filter(Boolean)
        .join(' '),
    ]),
  );
  expect(Object.fromEntries(lines)).toEqual({
    'market-listings': 'GET */* /market/',
    'market-history': 'GET */* /market/',
    'market-history-query': 'GET application/json queryAction /market/history',
    'market-entrance': 'GET */* /market/',
    'market-eligibility': 'GET */* /market/',
    'market-wallet': 'GET */* /market/',
    'market-billing': 'GET */* /market/',
    'market-buy-order-status': 'GET */* /market/',
    'market-tax-rate': 'GET */* /market/',
    'order-book': 'GET application/json queryAction /market/',
    'price-history': 'GET application/json queryAction /market/',
    'market-sell': 'POST */* /profiles/76561198000000001/inventory x-www-form-urlencoded',
    'market-delist': 'POST */* /market/ x-www-form-urlencoded',
    'market-reprice': 'POST */* mutationAction /market/activelistings json',
    'market-discard': 'POST */* mutationAction /market/activelistings json',
    'market-buy-order':
      'POST */* /market/listings/730/AK-47%20%7C%20Redline%20(Field-Tested) x-www-form-urlencoded',
    'market-buy-order-cancel': 'POST */* /market/ x-www-form-urlencoded',
    'trade-link': 'GET */* /my/tradeoffers/',
    'trade-inventory': 'GET */* /my/tradeoffers/',
    'trade-new': 'GET */* /my/tradeoffers/',
    'trade-offers': 'GET application/json',
    'trade-history': 'GET application/json',
    'trade-holds': 'GET application/json',
    'trade-send':
      'POST */* /tradeoffer/new/?partner=1038734273&token=Tk-00001 x-www-form-urlencoded',
    'trade-accept': 'POST */* /tradeoffer/1/ x-www-form-urlencoded',
    'trade-cancel': 'POST */* /tradeoffer/1/ x-www-form-urlencoded',
    avatar: 'GET image/*',
  });
  const hosts = [STEAM_MARKET_HOST, STEAM_API_HOST, AVATAR_IMAGE_HOST];
  expect([...lines.keys()].sort()).toEqual(hosts.flatMap((host) => web.routesOf(host)).sort());

  for (const { method, headers, url } of heard) {
    expect(headers.get('user-agent')).toBe('Mozilla/5.0 KestrovaTradingDesktop/0.1');
    expect(headers.get('accept-language')).toBe('en-US,en;q=0.9');
    expect(headers.get('origin')).toBe(method === 'POST' ? community : null);
    const cookie = headers.get('cookie');
    expect(/Steam_Language=english$/.test(cookie ?? '')).toBe(url.origin === community);
    if (url.searchParams.has('get_descriptions')) {
      expect(url.searchParams.get('language')).toBe('english');
    }
  }
});

test('who speaks Russian to Steam is refused in words that the desk understands', async () => {
  const rig = new EngineRig([steamAccount('ann', 1, { language: 'russian' })]);
  const { market } = rig.engine.context.ports;
  // The page of the market puts the account's own language back.
  await rig.during(market.getWallet('ann'));
  expect(await rig.during(market.createSellListing('ann', '1', 100))).toMatchObject({
    reason: 'item-unavailable-or-unmarketable',
  });
  rig.close();
});

test('the market is entered once for each web session', async () => {
  const rig = new EngineRig([steamAccount('ann', 1)]);
  const heard = rig.world.web.watch();
  const { market } = rig.engine.context.ports;
  for (let read = 0; read < 3; read += 1) await rig.during(market.getWallet('ann'));
  const entered = heard.filter(({ route }) => route === 'market-entrance');
  expect([entered.length, heard.length]).toEqual([1, 5]);
  rig.close();
});
