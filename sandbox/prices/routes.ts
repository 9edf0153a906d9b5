import type { WireResponse } from '#engine/kernel/web.ts';
import { DAY_MS } from '#market/clock.ts';
import { curveFileOf } from '#market/source/client.ts';
import { CATALOGUE_HOST, STEAM_MARKET_HOST } from '#shared/hosts.ts';
import type { SimulatedWebsite } from '../maker/website.ts';
import type { SimulatedMarket } from '../steam/market/market.ts';
import { accountOfCookies } from '../steam/web-sessions.ts';
import { json, page, type Route, type RouteRequest } from '../web/simulated-web.ts';
import {
  curveDocument,
  historyDocument,
  orderBookDocument,
  ratesDocument,
  snapshotDocument,
} from './documents.ts';
import type { SimulatedPrices } from './prices.ts';
import { allWares, seedOf, type Ware } from './wares.ts';

export function priceRoutes(
  prices: SimulatedPrices,
  market: SimulatedMarket,
  website: SimulatedWebsite,
): Route[] {
  return [...steamRoutes(prices, market), ...makerRoutes(prices, website)];
}

function steamRoutes(prices: SimulatedPrices, market: SimulatedMarket): Route[] {
  const nameIn = ({ url }: RouteRequest) =>
    String(JSON.parse(url.searchParams.get('qp') ?? '[]')[1]);
  const currencyOf = (request: RouteRequest) => {
    const { followsEgress, visitorCurrency } = prices.state;
    const account = followsEgress ? undefined : accountOfCookies(market.steam, request);
    return account ? market.account(account.accountName).wallet.currency : visitorCurrency;
  };
  const steam = { method: 'GET', host: STEAM_MARKET_HOST } as const;
  return [
    {
      ...steam,
      name: 'order-book',
      path: '/market/orderbook',
      answer: (request) => {
        const currency = currencyOf(request);
        return json(orderBookDocument(prices.book(nameIn(request), currency), currency));
      },
    },
    {
      ...steam,
      name: 'price-history',
      path: '/market/actions',
      isFor: ({ url }) => url.searchParams.get('q') === 'QueryPriceHistory',
      answer: (request) => {
        const ware = allWares().get(nameIn(request));
        return json(historyDocument(ware, currencyOf(request), prices.marketMs()));
      },
    },
  ];
}

let skinsByFile: Map<string, Ware> | undefined;

function skinOfFile(file: string): Ware | undefined {
  skinsByFile ??= new Map(
    [...allWares().values()].flatMap((ware) =>
      ware.floats ? [[curveFileOf(ware.name), ware]] : [],
    ),
  );
  return skinsByFile.get(file);
}

/** `edition` changes whenever the document does. */
function toMember(
  website: SimulatedWebsite,
  { headers }: RouteRequest,
  edition: unknown,
  document: () => object | null | undefined,
): WireResponse {
  if (!website.sessionOf(headers)) return page('', 401);
  const etag = `"${seedOf(JSON.stringify(edition))}"`;
  if (headers.get('If-None-Match') === etag) return page('', 304);
  const found = document();
  return found ? json(found, 200, { ETag: etag }) : page('', 404);
}

function makerRoutes(prices: SimulatedPrices, website: SimulatedWebsite): Route[] {
  const { state } = prices;
  const maker = { method: 'GET', host: CATALOGUE_HOST } as const;
  return [
    {
      ...maker,
      name: 'fx-rates',
      path: '/free/v1/fx-rates.json',
      answer: () => json(ratesDocument(prices)),
    },
    {
      ...maker,
      name: 'price-snapshot',
      path: '/member/v1/steam/prices.json',
      answer: (request) => {
        const atMs = state.heldAtMs ?? prices.hourMs();
        state.snapshotAtMs = atMs;
        const edition = [prices.hourMs(), atMs, state.books];
        return toMember(website, request, edition, () => snapshotDocument(prices, atMs));
      },
    },
    {
      ...maker,
      name: 'float-curve',
      path: /^\/member\/v1\/(steam|csfloat)\/curves\/(\w+\.json)$/,
      answer: (request) => {
        if (website.sessionOf(request.headers) && !website.state.mayReadCurves)
          return page('', 403);
        const [venue = '', file = ''] = request.captures;
        const dayMs = Math.floor(prices.marketMs() / DAY_MS) * DAY_MS;
        return toMember(website, request, dayMs, () => {
          const skin = skinOfFile(file);
          return skin && curveDocument(skin, venue, dayMs);
        });
      },
    },
  ];
}
