import type { WireResponse } from '#engine/kernel/web.ts';
import { STEAM_API_HOST, STEAM_MARKET_HOST } from '#shared/hosts.ts';
import { json, page, type Route, type RouteRequest } from '../../web/simulated-web.ts';
import { asksToConfirm, type SteamAccount } from '../accounts.ts';
import { communityItems } from '../community.ts';
import { INVENTORY_HOLDS, placesTaken } from '../game.ts';
import { RESULT } from '../results.ts';
import { accountOfAccessToken, accountOfCookies, cookieOf, signInPage } from '../web-sessions.ts';
import {
  historyPage,
  holdsPage,
  inventoryPage,
  newOfferPage,
  offersPage,
  tradeLinkPage,
} from './pages.ts';
import { isLive, OFFER } from './state.ts';
import type { SimulatedTrades } from './trades.ts';

const MOST_LIVE_OFFERS = 30;
const MOST_LIVE_OFFERS_TO_ONE = 5;
const MOST_ITEMS_OF_A_PAGE = 1000;
const PROTECTED_CONTEXT = '16';
const OFFER_TAKES_UP_TO_MS = 170_000;

type Change = (
  trades: SimulatedTrades,
  account: SteamAccount,
  form: URLSearchParams,
  offerId?: string,
) => WireResponse;

export function tradeRoutes(trades: SimulatedTrades): Route[] {
  const { steam } = trades;
  const community = (
    name: string,
    method: Route['method'],
    path: Route['path'],
    answer: (account: SteamAccount, request: RouteRequest) => WireResponse,
  ): Route => ({
    name,
    method,
    host: STEAM_MARKET_HOST,
    path,
    answer(request) {
      const account = accountOfCookies(steam, request);
      return account ? answer(account, request) : signInPage(request);
    },
  });
  const change = (name: string, path: Route['path'], act: Change) =>
    community(name, 'POST', path, (account, request) => {
      const form = new URLSearchParams(request.body);
      const isOwnForm = form.get('sessionid') === cookieOf(request, 'sessionid');
      if (!isOwnForm || !request.headers.has('referer')) return json(null, 403);
      return act(trades, account, form, request.captures[0]);
    });
  const api = (name: string, method: string, pageOf: typeof offersPage): Route => ({
    name,
    method: 'GET',
    host: STEAM_API_HOST,
    path: `/IEconService/${method}/v1/`,
    answer({ url: { searchParams } }) {
      const account = accountOfAccessToken(steam, searchParams.get('access_token'));
      return account ? json(pageOf(trades, account, searchParams)) : page('Unauthorized', 401);
    },
  });
  return [
    community('trade-link', 'GET', /^\/profiles\/\d+\/tradeoffers\/privacy$/, (account) =>
      page(tradeLinkPage(trades, account)),
    ),
    community('trade-inventory', 'GET', /^\/inventory\/\d+\/730\/(2|16)$/, (account, request) => {
      const { searchParams } = request.url;
      if (Number(searchParams.get('count')) > MOST_ITEMS_OF_A_PAGE) return json(null, 400);
      const isProtected = request.captures[0] === PROTECTED_CONTEXT;
      return json(inventoryPage(trades, account, searchParams, isProtected));
    }),
    community('trade-new', 'GET', '/tradeoffer/new/', (account, { url }) =>
      page(newOfferPage(trades, account, url.searchParams)),
    ),
    api('trade-offers', 'GetTradeOffers', offersPage),
    api('trade-history', 'GetTradeHistory', historyPage),
    api('trade-holds', 'GetTradeHoldDurations', holdsPage),
    { ...change('trade-send', '/tradeoffer/new/send', send), takesUpToMs: OFFER_TAKES_UP_TO_MS },
    change('trade-accept', /^\/tradeoffer\/(\d+)\/accept$/, accept),
    change('trade-cancel', /^\/tradeoffer\/(\d+)\/cancel$/, cancel),
  ];
}

function refusal(doing: 'sending' | 'accepting', code: number): WireResponse {
  const strError = `There was an error ${doing} your trade offer.  Please try again later. (${code})`;
  return json({ strError }, 500);
}

const send: Change = (trades, account, form) => {
  const { steamId64 } = account;
  const to = form.get('partner') ?? '';
  const { trade_offer_access_token: token } = JSON.parse(
    form.get('trade_offer_create_params') ?? '',
  );
  const assets: { assetid: string }[] = JSON.parse(form.get('json_tradeoffer') ?? '').me.assets;
  const gives = assets.map(({ assetid }) => assetid);
  if (to === steamId64 || token !== trades.trader(to).token) {
    return refusal('sending', RESULT.accessDenied);
  }
  const shown = new Set(communityItems(account).map(({ id }) => id));
  if (!gives.every((itemId) => shown.has(itemId) && trades.canGive(steamId64, itemId))) {
    return refusal('sending', RESULT.revoked);
  }
  const live = trades.offers(steamId64).filter((one) => one.senderId === steamId64 && isLive(one));
  const toPartner = live.filter(({ recipientId }) => recipientId === to);
  if (live.length >= MOST_LIVE_OFFERS || toPartner.length >= MOST_LIVE_OFFERS_TO_ONE) {
    const strError =
      'You have sent too many trade offers, or have too many outstanding trade offers with this user. Please cancel some before sending more.';
    return json({ strError }, 500);
  }
  const message = form.get('tradeoffermessage') ?? '';
  const offer = trades.send({ from: steamId64, to, gives, message });
  return json({
    tradeofferid: offer.id,
    ...(offer.state === OFFER.toConfirm && asksToConfirm(account)),
  });
};

const accept: Change = (trades, account, _form, offerId) => {
  const { steamId64 } = account;
  const offer = trades.offers(steamId64).find(({ id }) => id === offerId);
  if (offer?.recipientId !== steamId64) return refusal('accepting', RESULT.accessDenied);
  if (offer.state !== OFFER.active) return refusal('accepting', RESULT.invalidState);
  const taken = placesTaken(account, trades.nowMs());
  if (taken + offer.senderGives.length - offer.recipientGives.length > INVENTORY_HOLDS) {
    return refusal('accepting', RESULT.limitExceeded);
  }
  const trade = trades.accept(offer.id);
  return json(trade ? { tradeid: trade.id } : { tradeid: null, ...asksToConfirm(account) });
};

const cancel: Change = (trades, { steamId64 }, _form, offerId) => {
  const offer = trades.offers(steamId64).find(({ id }) => id === offerId);
  if (offer?.senderId !== steamId64 || !isLive(offer)) {
    return json({ success: RESULT.invalidState }, 500);
  }
  trades.cancel(offer.id);
  return json({ tradeofferid: offer.id });
};
