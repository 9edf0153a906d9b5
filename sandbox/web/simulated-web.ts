import { once } from 'node:events';
import type { Clock } from '#engine/kernel/clock.ts';
import type { Wire, WireRequest, WireResponse } from '#engine/kernel/web.ts';
import type { Send } from '#main/fetches/fetches.ts';
import { Dice } from '../dice.ts';

export interface RouteRequest {
  method: WireRequest['method'];
  url: URL;
  headers: Headers;
  body: string;
  /** What the groups of the route's path matched. */
  captures: string[];
}

export interface Route {
  /** What faults are arranged by: "market-sell". */
  name: string;
  method: WireRequest['method'];
  host: string;
  path: string | RegExp;
  /** Where several routes share a path: whether the request is this one's. */
  isFor?(request: RouteRequest): boolean;
  /** How long the venue may take over a request before anything happens. */
  takesUpToMs?: number;
  answer(request: RouteRequest): WireResponse;
}

/** What a venue does with every request to its hosts, whatever it is for. */
export interface Gate {
  hosts: readonly string[];
  /** The answer to one that is not let in. */
  turnedAway(request: RouteRequest, route: string): WireResponse | null;
  /** The route asks for a pause, and gets angry with who does not make one. */
  shutOut(route: string): void;
  /** The answer of a route as it leaves the venue. */
  dressed(request: RouteRequest, answer: WireResponse): WireResponse;
}

/**
 * Nothing happens, and the answer never comes (`lost`), is 429 (`limited`), 502 (`down`), or what
 * the same reader was told last time (`old`). Or it happens, and the answer never comes (`silent`),
 * comes after everyone stopped waiting (`late`), breaks off (`cut`), or is 502 (`garbled`). Or it
 * happens only once everyone has stopped waiting (`slow`), also who waited within the venue, who then
 * answers 504 (`overdue`).
 */
export type WebFault =
  'lost' | 'limited' | 'down' | 'old' | 'silent' | 'late' | 'slow' | 'overdue' | 'cut' | 'garbled';

export interface HeardRequest extends RouteRequest {
  route: string;
  atMs: number;
}

const LATE_MS = 90_000;
const SLOW_MS = 45_000;
const GATEWAY_WAITS_MS = 20_000;
const BAD_GATEWAY = '<html><body><h1>502 Bad Gateway</h1></body></html>';
const GATEWAY_TIMEOUT = '<html><body><h1>504 Gateway Time-out</h1></body></html>';

export function json(value: unknown, status = 200, headers: HeadersInit = {}): WireResponse {
  return { status, headers: new Headers(headers), body: JSON.stringify(value) };
}

export function page(body: string, status = 200): WireResponse {
  return { status, headers: new Headers({ 'Content-Type': 'text/html' }), body };
}

export function redirect(location: string): WireResponse {
  return { status: 302, headers: new Headers({ Location: location }), body: '' };
}

/** Every host that the desk may ask, behind the same seam as the network. */
export class SimulatedWeb {
  /** There and back. */
  latencyMs = 150;
  /** As on a train: each answer takes 0.3 to 2 s longer, and now and then one 5 to 15. */
  isLineSlow = false;
  /** Told of each request that left the desk, before its fate is decided. */
  readonly listeners = new Set<(request: HeardRequest) => void>();
  /** Decides the fate of requests for which nothing is arranged. */
  misfortune: (route: Route) => WebFault | undefined = () => undefined;
  /** The form in which a venue's own answer leaves it. */
  formOf: (route: Route, answer: WireResponse) => WireResponse = asIs;
  /** Called once a request has had its effect, before anyone hears of it. */
  onChange: () => void = () => {};
  private readonly routes: Route[] = [];
  private readonly gates: Gate[] = [];
  private arranged: { route: string; fate: WebFault | WireResponse }[] = [];
  private readonly lastAnswers = new Map<string, WireResponse>();
  private readonly dice = new Dice(7);

  constructor(
    private readonly clock: Clock,
    private readonly isOnline: () => boolean,
  ) {}

  mount(...routes: Route[]): void {
    this.routes.push(...routes);
  }

  /** The names of all that a host can be asked for. */
  routesOf(host: string): string[] {
    return this.routes.filter((route) => route.host === host).map(({ name }) => name);
  }

  guard(gate: Gate): void {
    this.gates.push(gate);
  }

  /** The route's next requests meet a fault, or get this answer and have no effect. */
  arrange(route: string, fate: WebFault | WireResponse, times = 1): void {
    if (!this.routes.some(({ name }) => name === route)) {
      throw new Error(`The simulated web has no route "${route}".`);
    }
    for (let time = 0; time < times; time += 1) this.arranged.push({ route, fate });
  }

  /** Nothing that was arranged for the route goes wrong any more. */
  mend(route: string): void {
    this.arranged = this.arranged.filter((one) => one.route !== route);
  }

  /** Nothing goes wrong any more. */
  calmDown(): void {
    this.arranged = [];
    this.misfortune = () => undefined;
    this.formOf = asIs;
  }

  /** A list that fills with the requests from now on: those of the named routes, or all. */
  watch(...routes: string[]): HeardRequest[] {
    const heard: HeardRequest[] = [];
    this.listeners.add((request) => {
      if (routes.length === 0 || routes.includes(request.route)) heard.push(request);
    });
    return heard;
  }

  readonly wire: Wire = async ({ method, url: address, headers, body = '' }) => {
    const url = new URL(address);
    const routes = this.routes.filter(({ host }) => host === url.host);
    if (!this.isOnline() || routes.length === 0) throw lineError('ENOTFOUND');
    for (const route of routes) {
      const captures = route.method === method ? match(route.path, url.pathname) : null;
      const request = captures && { method, url, headers: new Headers(headers), body, captures };
      if (request && route.isFor?.(request) !== false) return this.carry(route, request);
    }
    return page('Not found', 404);
  };

  /** The same web as the shell asks it. */
  readonly send: Send = async (url, options = {}) => {
    const { method = 'GET', headers, body } = options;
    const signal = options.signal ?? new AbortController().signal;
    const request = { method, url, headers: Object.fromEntries(new Headers(headers)), body };
    const { body: text, ...rest } = await Promise.race([
      this.wire(request as WireRequest, signal),
      once(signal, 'abort').then(() => Promise.reject(signal.reason)),
    ]);
    return new Response(text || null, rest);
  };

  private async carry(route: Route, request: RouteRequest): Promise<WireResponse> {
    const heard = { ...request, route: route.name, atMs: this.clock.now().getTime() };
    for (const listener of this.listeners) listener(heard);
    if (this.isLineSlow) await this.clock.sleep(this.delayMs());
    const gate = this.gates.find(({ hosts }) => hosts.includes(route.host));
    const refusal = gate?.turnedAway(request, route.name);
    if (refusal) {
      await this.clock.sleep(this.latencyMs);
      return refusal;
    }
    const index = this.arranged.findIndex((fault) => fault.route === route.name);
    const fate = index < 0 ? this.misfortune(route) : this.arranged.splice(index, 1)[0]?.fate;
    await this.clock.sleep(this.latencyMs / 2);
    if (fate === 'limited') gate?.shutOut(route.name);
    const { takesUpToMs = SLOW_MS } = route;
    if (fate === 'overdue') {
      void this.clock.sleep(takesUpToMs).then(() => this.answer(route, request));
      await this.clock.sleep(GATEWAY_WAITS_MS);
      return page(GATEWAY_TIMEOUT, 504);
    }
    if (fate === 'slow') await this.clock.sleep(takesUpToMs);
    const given = typeof fate === 'object' ? fate : this.answer(route, request, fate);
    const answer = given && (gate?.dressed(request, given) ?? given);
    await this.clock.sleep(fate === 'late' ? LATE_MS : this.latencyMs / 2);
    if (fate === 'cut') throw lineError('ECONNRESET');
    if (fate === 'garbled') return page(BAD_GATEWAY, 502);
    const isUnheard = answer === null || fate === 'silent' || fate === 'slow';
    return isUnheard ? new Promise(() => {}) : answer;
  }

  private delayMs(): number {
    const [leastMs, mostMs] = this.dice.chance(1 / 15) ? [5000, 15_000] : [300, 2000];
    return leastMs + this.dice.random() * (mostMs - leastMs);
  }

  private answer(route: Route, request: RouteRequest, fault?: WebFault): WireResponse | null {
    if (fault === 'lost') return null;
    if (fault === 'limited') return page('Too Many Requests', 429);
    if (fault === 'down') return page(BAD_GATEWAY, 502);
    if (request.method !== 'GET') {
      const answer = route.answer(request);
      this.onChange();
      return this.formOf(route, answer);
    }
    const { url, headers } = request;
    // A bearer's token is a new one every hour, and what it was for would never be let go.
    const reader = headers.get('cookie') ?? headers.get('authorization')?.replace(/^Bearer .*/, '');
    const asked = `${url} ${reader}`;
    const present = route.answer(request);
    const last = fault === 'old' ? this.lastAnswers.get(asked) : undefined;
    // Its headers say when it was sent, and count the request.
    const answer = last?.status === present.status ? { ...present, body: last.body } : present;
    this.lastAnswers.set(asked, answer);
    return this.formOf(route, answer);
  }
}

function asIs(_route: Route, answer: WireResponse): WireResponse {
  return answer;
}

function match(path: string | RegExp, pathname: string): string[] | null {
  if (typeof path === 'string') return path === pathname ? [] : null;
  return path.exec(pathname)?.slice(1) ?? null;
}

function lineError(code: string): Error {
  return new TypeError('fetch failed', { cause: Object.assign(new Error(code), { code }) });
}
