import type { WireResponse } from '#engine/kernel/web.ts';
import { STEAM_MARKET_HOST } from '#shared/hosts.ts';
import { json, page, type Route, type RouteRequest, redirect } from '../../web/simulated-web.ts';
import { RESULT } from '../results.ts';
import { accountOfCookies, cookieOf } from '../web-sessions.ts';
import type { SimulatedMarket } from './market.ts';
import {
  buyOrderStatus,
  historyPage,
  historyQuery,
  listingsPage,
  marketPage,
  VISITORS_WALLET,
  walletInfo,
} from './pages.ts';
import {
  cancelBuyOrder,
  createBuyOrder,
  discardPriceChange,
  type Reply,
  removeListing,
  sellItem,
  updatePrice,
} from './rules.ts';
import { marketAccount } from './state.ts';

/** Answers that Steam gives now and then instead of doing a thing, to be arranged for a route. */
export const ODD_ANSWERS = {
  /** To someone whom it takes for a visitor: a listings page that succeeds and shows nothing. */
  'signed-out-listings': json(listingsPage(marketAccount(), 0, 100)),
  'signed-out-history': json(historyPage(marketAccount(), '', 0, 500)),
  /** The same of the market's front page, which tells a visitor of no wallet. */
  'signed-out-market': page(
    `<script>var g_steamID = false; var g_rgWalletInfo = ${JSON.stringify(VISITORS_WALLET)};</script>`,
  ),
  login: redirect('/login/home/?goto=market%2F'),
  bare: json([], 400),
  'code-25': json({ success: RESULT.limitExceeded }),
  'code-84': json({ success: RESULT.rateLimited }),
  'price-edit-unavailable': json({
    data: { eResult: RESULT.ok, eUpdateResult: RESULT.invalidState },
  }),
};

/** So late Steam may still make a change that nobody waits for any more. */
const CHANGE_TAKES_UP_TO_MS = 110_000;

const replied = ({ status, body }: Reply) => json(body, status);

export function marketRoutes(market: SimulatedMarket): Route[] {
  type Answer = (accountName: string, request: RouteRequest) => WireResponse;
  const route = (
    name: string,
    method: Route['method'],
    path: Route['path'],
    answer: Answer,
    toVisitor = ODD_ANSWERS.login,
  ): Route => ({
    name,
    method,
    host: STEAM_MARKET_HOST,
    path,
    answer: (request) => {
      const account = accountOfCookies(market.steam, request);
      return account ? answer(account.accountName, request) : toVisitor;
    },
  });
  /** A form counts only with the session's id in it. */
  const form = (
    name: string,
    path: Route['path'],
    change: (accountName: string, form: URLSearchParams, captures: string[]) => Reply,
  ): Route => ({
    ...route(
      name,
      'POST',
      path,
      (accountName, request) => {
        const fields = new URLSearchParams(request.body);
        if (fields.get('sessionid') !== cookieOf(request, 'sessionid')) return ODD_ANSWERS.bare;
        return replied(change(accountName, fields, request.captures));
      },
      ODD_ANSWERS.bare,
    ),
    takesUpToMs: CHANGE_TAKES_UP_TO_MS,
  });
  const action = (name: string, m: string, change: typeof updatePrice): Route => ({
    ...route(name, 'POST', '/market/actions', (accountName, { body }) =>
      replied(change(market, accountName, JSON.parse(body).mp)),
    ),
    takesUpToMs: CHANGE_TAKES_UP_TO_MS,
    isFor: ({ body }) => JSON.parse(body).m === m,
  });
  const rangeOf = ({ url }: RouteRequest) =>
    [Number(url.searchParams.get('start')), Number(url.searchParams.get('count'))] as const;

  return [
    route(
      'market-listings',
      'GET',
      '/market/mylistings/render/',
      (name, request) => {
        const account = market.account(name);
        const isVisitor = market.nowMs() < account.isVisitorUntilMs;
        return json(listingsPage(isVisitor ? marketAccount() : account, ...rangeOf(request)));
      },
      ODD_ANSWERS['signed-out-listings'],
    ),
    route('market-history', 'GET', '/market/myhistory/render/', (name, request) => {
      const { steamId64 } = market.steam.account(name);
      return json(historyPage(market.accountAsTold(name), steamId64, ...rangeOf(request)));
    }),
    {
      ...route('market-history-query', 'GET', '/market/actions', (name, { url }) => {
        const [start, count] = JSON.parse(url.searchParams.get('qp') ?? '[]');
        return replied(historyQuery(market.accountAsTold(name), start, count));
      }),
      isFor: ({ url }) => url.searchParams.get('q') === 'QueryMyHistory',
    },
    route(
      'market-wallet',
      'GET',
      '/market/',
      (name) => page(marketPage(market.account(name), market.steam.account(name))),
      ODD_ANSWERS['signed-out-market'],
    ),
    route('market-billing', 'GET', '/market/userbillinginfo', (name) => {
      const { lacksWallet } = market.steam.account(name);
      return json({
        wallet_info: lacksWallet ? VISITORS_WALLET : walletInfo(market.account(name)),
      });
    }),
    route('market-tax-rate', 'GET', '/market/gettradefeetaxrate/', () =>
      json({ success: RESULT.ok, tradefee_addtax: 0, tradefee_taxrate: 0 }),
    ),
    route('market-buy-order-status', 'GET', '/market/getbuyorderstatus/', (name, { url }) => {
      const { buyOrders } = market.account(name);
      const order = buyOrders.find(({ id }) => id === url.searchParams.get('buy_orderid'));
      return json(buyOrderStatus(order));
    }),
    form('market-sell', '/market/sellitem/', (name, fields) =>
      sellItem(market, name, fields.get('assetid') ?? '', Number(fields.get('price'))),
    ),
    form('market-delist', /^\/market\/removelisting\/([^/]+)$/, (name, _fields, [listingId = '']) =>
      removeListing(market, name, listingId),
    ),
    action('market-reprice', 'UpdateSellListingPrice', updatePrice),
    action('market-discard', 'DiscardSellListingPriceChange', discardPriceChange),
    form('market-buy-order', '/market/createbuyorder/', (name, fields) =>
      createBuyOrder(market, name, fields),
    ),
    form('market-buy-order-cancel', '/market/cancelbuyorder/', (name, fields) =>
      cancelBuyOrder(market, name, fields.get('buy_orderid') ?? ''),
    ),
  ];
}
