import type { WireResponse } from '#engine/kernel/web.ts';
import { STEAM_API_HOST, STEAM_MARKET_HOST } from '#shared/hosts.ts';
import { type Gate, page, type Route, type RouteRequest, redirect } from '../web/simulated-web.ts';
import { spokenIn } from './languages.ts';
import { accountOfCookies, cookieOf } from './web-sessions.ts';
import type { SteamWorld } from './world.ts';

/** Somebody who is no browser is served for a while. */
const STRANGE_REQUESTS_SERVED = 20;

const SECOND_MS = 1000;
const MINUTE_MS = 60 * SECOND_MS;
/** How long an address is shut out, and how much longer for each request that it makes meanwhile. */
const SHUT_MS = 55 * SECOND_MS;
const LONGER_MS = 10 * SECOND_MS;

/** How many requests of a route Steam answers within a minute. */
const MOST_IN_A_MINUTE: Readonly<Record<string, number>> = { 'order-book': 50 };

export const ACCESS_DENIED = page('<html><head><title>Access Denied</title></head></html>', 403);
export const TOO_MANY = page('Too Many Requests', 429);

const ELIGIBLE = 'webTradeEligibility';
/** Pages that put the account's own language back. */
const LANGUAGE_PAGES = /^\/(market|profiles\/\d+\/tradeoffers\/privacy)\/?$/;

/** What all of Steam's sites have in common: who is let in, and in which language he is answered. */
export class SteamSites implements Gate {
  readonly hosts = [STEAM_MARKET_HOST, STEAM_API_HOST];
  private strangeRequests = 0;
  /** What is shut: a route, or "*" for all. */
  private readonly shut = new Map<string, { untilMs: number; answer: WireResponse }>();
  private readonly answeredMs = new Map<string, number[]>();
  private readonly limits = new Map(Object.entries(MOST_IN_A_MINUTE));

  constructor(private readonly steam: SteamWorld) {}

  /** From now on the route answers so many requests in a minute. */
  limit(route: string, inAMinute: number): void {
    this.limits.set(route, inAMinute);
  }

  /** Shuts the address out of a route, or of everything ("*"). */
  shutOut(route: string, forMs = SHUT_MS, answer = TOO_MANY): void {
    this.shut.set(route, { untilMs: this.nowMs() + forMs, answer });
  }

  turnedAway(request: RouteRequest, route: string): WireResponse | null {
    return this.shutFor(route) ?? this.refusalOf(request);
  }

  private shutFor(route: string): WireResponse | null {
    const nowMs = this.nowMs();
    for (const name of ['*', route]) {
      const door = this.shut.get(name);
      if (!door || door.untilMs <= nowMs) continue;
      door.untilMs += LONGER_MS;
      return door.answer;
    }
    const limit = this.limits.get(route);
    if (limit === undefined) return null;
    const lately = (this.answeredMs.get(route) ?? []).filter((atMs) => atMs > nowMs - MINUTE_MS);
    this.answeredMs.set(route, [...lately, nowMs]);
    if (lately.length < limit) return null;
    this.shutOut(route);
    return TOO_MANY;
  }

  private refusalOf({ method, url, headers }: RouteRequest): WireResponse | null {
    if (method !== 'GET' && headers.get('origin') !== url.origin) return ACCESS_DENIED;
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

  private nowMs(): number {
    return this.steam.clock.now().getTime();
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
