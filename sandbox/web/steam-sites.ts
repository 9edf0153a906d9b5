import type { WireResponse } from '#engine/kernel/web.ts';
import { STEAM_API_HOST, STEAM_MARKET_HOST } from '#shared/hosts.ts';
import { accountOfCookies, cookieOf } from '../steam/web-sessions.ts';
import type { SteamWorld } from '../steam/world.ts';
import { spokenIn } from './languages.ts';
import { type Gate, page, type Route, type RouteRequest, redirect } from './simulated-web.ts';

/** Somebody who is no browser is served for a while. */
const STRANGE_REQUESTS_SERVED = 20;

const ACCESS_DENIED = '<html><head><title>Access Denied</title></head></html>';
const TOO_MANY = page('Too Many Requests', 429);

const ELIGIBLE = 'webTradeEligibility';
/** Pages that put the account's own language back. */
const LANGUAGE_PAGES = /^\/(market|profiles\/\d+\/tradeoffers\/privacy)\/?$/;

/** What all of Steam's sites have in common: who is let in, and in which language he is answered. */
export class SteamSites implements Gate {
  readonly hosts = [STEAM_MARKET_HOST, STEAM_API_HOST];
  private strangeRequests = 0;

  constructor(private readonly steam: SteamWorld) {}

  turnedAway({ method, url, headers }: RouteRequest): WireResponse | null {
    if (method !== 'GET' && headers.get('origin') !== url.origin) return page(ACCESS_DENIED, 403);
    const languages = headers.get('accept-language') ?? '*';
    if (!languages.startsWith('*')) return null;
    this.strangeRequests += 1;
    return this.strangeRequests > STRANGE_REQUESTS_SERVED ? TOO_MANY : null;
  }

  dressed(request: RouteRequest, answer: WireResponse): WireResponse {
    const { language } = accountOfCookies(this.steam, request) ?? {};
    if (language === undefined) return answer;
    const headers = new Headers(answer.headers);
    if (LANGUAGE_PAGES.test(request.url.pathname)) {
      headers.append('Set-Cookie', `Steam_Language=${language}; path=/`);
    }
    const isEnglish = cookieOf(request, 'Steam_Language') === 'english';
    return { ...answer, headers, body: isEnglish ? answer.body : spokenIn(language, answer.body) };
  }

  /** The first market page of a session leads elsewhere, and back with a cookie. */
  routes(): Route[] {
    const steam = { method: 'GET', host: STEAM_MARKET_HOST } as const;
    return [
      {
        ...steam,
        name: 'market-entrance',
        path: '/market/',
        isFor: (request) =>
          accountOfCookies(this.steam, request) !== undefined &&
          cookieOf(request, ELIGIBLE) === undefined,
        answer: () => redirect('/market/eligibilitycheck/?goto=%2Fmarket%2F'),
      },
      {
        ...steam,
        name: 'market-eligibility',
        path: '/market/eligibilitycheck/',
        answer: ({ url }) => {
          const back = redirect(url.searchParams.get('goto') ?? '/market/');
          const allowed = encodeURIComponent(JSON.stringify({ allowed: 1, reason: 0 }));
          back.headers.append('Set-Cookie', `${ELIGIBLE}=${allowed}; path=/; Secure; HttpOnly`);
          return back;
        },
      },
    ];
  }
}
