import type { WireResponse } from '#engine/kernel/web.ts';
import { STEAM_API_HOST, STEAM_MARKET_HOST, STEAM_STORE_HOST } from '#shared/hosts.ts';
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

/** All changes on the market, which Steam counts together. */
export const MARKET_CHANGES = 'market-changes';

interface Limit {
  requests: number;
  withinMs: number;
  shutMs?: number;
}

/** What Steam answers to one address, whichever account asks. */
const LIMITS: Readonly<Record<string, Limit>> = {
  '*': { requests: 60, withinMs: MINUTE_MS, shutMs: 5 * MINUTE_MS },
  'order-book': { requests: 50, withinMs: MINUTE_MS },
  [MARKET_CHANGES]: { requests: 70, withinMs: 5 * MINUTE_MS },
};

export const ACCESS_DENIED = page('<html><head><title>Access Denied</title></head></html>', 403);
const ASKS_FOR_PIN = page(
  '<html><head><title>Family View</title></head><body><div id="parental_notice_instructions">Enter your PIN to exit Family View</div></body></html>',
  403,
);
export const TOO_MANY = page('Too Many Requests', 429);

const SIGN_IN_PAGE = page(
  '<html><head><title>Sign In</title></head><body><a class="global_action_link" href="https://steamcommunity.com/login/home/?goto=">login</a><div data-featuretarget="login"></div></body></html>',
);
/** Ways to say that a session has ended, beside those that each page has of its own. */
export const SAYS_SESSION_ENDED = {
  'a sign-in page': SIGN_IN_PAGE,
  'the way to the store': redirect(`https://${STEAM_STORE_HOST}/login/?redir=market%2F`),
};

const ELIGIBLE = 'webTradeEligibility';
/** Pages that put the account's own language back. */
const LANGUAGE_PAGES = /^\/(market|profiles\/\d+\/tradeoffers\/privacy)\/?$/;

/** What all of Steam's sites have in common: who is let in, and in which language he is answered. */
export class SteamSites implements Gate {
  readonly hosts = [STEAM_MARKET_HOST, STEAM_API_HOST];
  /** How all of the Community answers cookies that have ended, if each page has no way of its own. */
  toEndedSessions: WireResponse | null = null;
  private strangeRequests = 0;
  private readonly shut = new Map<string, { untilMs: number; answer: WireResponse }>();
  private readonly answeredMs = new Map<string, number[]>();
  private readonly limits = new Map(Object.entries(LIMITS));

  constructor(private readonly steam: SteamWorld) {}

  /** From now on the route, or everything ("*"), answers so many requests within that time. */
  limit(route: string, requests: number, withinMs = MINUTE_MS): void {
    this.limits.set(route, { ...this.limits.get(route), requests, withinMs });
  }

  /** Shuts the address out of a route, or of everything ("*"). */
  shutOut(route: string, forMs = SHUT_MS, answer = TOO_MANY): void {
    this.shut.set(route, { untilMs: this.nowMs() + forMs, answer });
  }

  /** Every door is open again. */
  letIn(): void {
    this.shut.clear();
  }

  turnedAway(request: RouteRequest, route: string): WireResponse | null {
    const isMarketChange = request.method === 'POST' && request.url.pathname.startsWith('/market/');
    for (const name of ['*', route, ...(isMarketChange ? [MARKET_CHANGES] : [])]) {
      const refusal = this.shutFor(name);
      if (refusal) return refusal;
    }
    return this.refusalOf(request) ?? this.ownRefusal(request);
  }

  private ownRefusal(request: RouteRequest): WireResponse | null {
    if (request.url.host !== STEAM_MARKET_HOST) return null;
    const account = accountOfCookies(this.steam, request);
    const hasCookies = cookieOf(request, 'steamLoginSecure') !== undefined;
    if (account === undefined) return hasCookies ? this.toEndedSessions : null;
    const { hasFamilyView, isDenied } = account;
    if (hasFamilyView) return ASKS_FOR_PIN;
    return isDenied ? ACCESS_DENIED : null;
  }

  private shutFor(name: string): WireResponse | null {
    const nowMs = this.nowMs();
    const door = this.shut.get(name);
    if (door && door.untilMs > nowMs) {
      door.untilMs += LONGER_MS;
      return door.answer;
    }
    const limit = this.limits.get(name);
    if (limit === undefined) return null;
    const sinceMs = nowMs - limit.withinMs;
    const lately = (this.answeredMs.get(name) ?? []).filter((atMs) => atMs > sinceMs);
    this.answeredMs.set(name, [...lately, nowMs]);
    if (lately.length < limit.requests) return null;
    this.shutOut(name, limit.shutMs);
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

  /** The first market page of a session leads elsewhere, and back with a cookie. The store has a sign-in. */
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
      {
        name: 'store-sign-in',
        method: 'GET',
        host: STEAM_STORE_HOST,
        path: '/login/',
        answer: () => SIGN_IN_PAGE,
      },
    ];
  }
}
