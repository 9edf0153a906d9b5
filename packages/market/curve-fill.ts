import type { CurveDeferral, CurveFillStatus, StoredCurve } from '#shared/answers/market-data.ts';
import { isTimeYet } from '#shared/instants.ts';
import { type Clock, DAY_MS, HOUR_MS, isoTime, MINUTE_MS, timeIfAhead } from './clock.ts';
import type { Log } from './log.ts';
import { Loop } from './loop.ts';
import { type MemberAccess, SignInWatch } from './member.ts';

export const CURVE_FRESH_MS = DAY_MS;
const CURVE_BUDGET_WINDOW_MS = HOUR_MS;

const CURVE_FILL_OPTIONS = {
  rps: 4,
  concurrency: 4,
  hourlyBudget: 1500,
  /** After a failure, a refused member, or a rate limit that names no time. */
  retryMs: 15 * MINUTE_MS,
};
const { rps, concurrency, hourlyBudget, retryMs } = CURVE_FILL_OPTIONS;
const GAP_MS = Math.ceil(1000 / rps);

export interface CurveFetchResult {
  outcome:
    | 'stored'
    | 'absent'
    | 'unchanged'
    | 'rate-limited'
    | 'no-token'
    | 'unauthenticated'
    | 'forbidden'
    | 'unavailable';
  /** What the store holds now. */
  curve: StoredCurve | null;
  retryAfterSeconds?: number | null;
}

interface Collaborators {
  fetch(name: string): Promise<CurveFetchResult>;
  /** When each of the names' stored curves was fetched. */
  records(names: readonly string[]): ReadonlyMap<string, string>;
  member: MemberAccess;
  clock: Clock;
  /** What a window shows has changed. */
  onChange(): void;
  log: Log;
}

interface HeldCurve {
  fetchedMs: number | null;
  /** The end of its last request in this run, if that brought nothing. */
  failedMs: number | null;
}

function dueMsOf({ fetchedMs, failedMs }: HeldCurve): number {
  const freshUntilMs = fetchedMs === null ? 0 : fetchedMs + CURVE_FRESH_MS;
  return Math.max(freshUntilMs, failedMs === null ? 0 : failedMs + retryMs);
}

/** Keeps the float curves of the held skins a day fresh, within what the maker allows a member. */
export class CurveFill {
  readonly #with: Collaborators;
  readonly #loop: Loop;
  readonly #signIn: SignInWatch;
  /** The most valuable first. */
  #held = new Map<string, HeldCurve>();
  readonly #inFlight = new Set<string>();
  /** When the requests of the last hour started. */
  #requestsMs: number[] = [];
  #nextSlotMs = 0;
  #pause = { sinceMs: 0, lastsMs: 0 };
  #deferredBy: CurveDeferral | null = null;
  #lastSettled = true;

  constructor(collaborators: Collaborators) {
    this.#with = collaborators;
    this.#loop = new Loop(collaborators.clock, () => {
      try {
        return this.#step();
      } catch (error) {
        collaborators.log('curve fill failed', error);
        return retryMs;
      }
    });
    this.#signIn = new SignInWatch(collaborators.member);
  }

  start(): void {
    void this.#loop.start();
  }

  stop(): void {
    this.#loop.stop();
  }

  /** The names to keep fresh, the most wanted first. */
  hold(names: readonly string[]): void {
    const stored = this.#with.records(names.filter((name) => !this.#held.has(name)));
    const nowMs = this.#nowMs();
    const asStored = (name: string): HeldCurve => {
      const fetchedMs = Date.parse(stored.get(name) ?? '');
      // One from a time ahead was stored before the clock was set right, nobody knows when.
      return { fetchedMs: fetchedMs <= nowMs ? fetchedMs : null, failedMs: null };
    };
    this.#held = new Map(names.map((name) => [name, this.#held.get(name) ?? asStored(name)]));
    this.#loop.wake();
  }

  /**
   * A refused request has the member account checked, which tells of a change every time. Were
   * that enough to go on, a member without the right to curves would be asked without end.
   */
  grantChanged(): void {
    if (!this.#signIn.look() || this.#deferredBy !== 'sign-in') return;
    this.#pause.lastsMs = 0;
    this.#loop.wake();
  }

  /** Nothing more is to be expected soon: each name has had an answer, or all are put off. */
  settled(): boolean {
    if (this.#pausedUntilMs(this.#nowMs()) > 0) return true;
    for (const { fetchedMs, failedMs } of this.#held.values()) {
      if (fetchedMs === null && failedMs === null) return false;
    }
    return true;
  }

  status(): CurveFillStatus {
    const nowMs = this.#nowMs();
    const total = this.#held.size;
    const done = [...this.#held.values()].filter((curve) => dueMsOf(curve) > nowMs).length;
    const resumesAt = timeIfAhead(this.#pausedUntilMs(nowMs), nowMs);
    if (resumesAt) {
      return { state: 'deferred', done, total, resumesAt, deferredBy: this.#deferredBy };
    }
    const working = done < total || this.#inFlight.size > 0 ? 'filling' : 'complete';
    return { state: total === 0 ? 'idle' : working, done, total, resumesAt, deferredBy: null };
  }

  /** Starts a request if one may start, and says how long to rest. */
  #step(): number {
    this.#noteSettled();
    const nowMs = this.#nowMs();
    const pausedUntilMs = this.#pausedUntilMs(nowMs);
    if (pausedUntilMs > 0) return pausedUntilMs - nowMs;
    if (this.#inFlight.size >= concurrency) return MINUTE_MS;
    // A clock that was set back must not leave it hours away.
    this.#nextSlotMs = Math.min(this.#nextSlotMs, nowMs + GAP_MS);
    if (this.#nextSlotMs > nowMs) return this.#nextSlotMs - nowMs;

    let nextDueMs = nowMs + MINUTE_MS;
    for (const [name, curve] of this.#held) {
      const dueMs = dueMsOf(curve);
      if (dueMs > nowMs) nextDueMs = Math.min(nextDueMs, dueMs);
      else if (!this.#inFlight.has(name)) return this.#dispatch(name, nowMs);
    }
    return Math.max(1000, nextDueMs - nowMs);
  }

  #dispatch(name: string, nowMs: number): number {
    this.#requestsMs = this.#requestsMs.filter(
      (ms) => !isTimeYet(ms, CURVE_BUDGET_WINDOW_MS, nowMs),
    );
    const [oldestMs = nowMs] = this.#requestsMs;
    if (this.#requestsMs.length >= hourlyBudget) {
      const untilMs = oldestMs + CURVE_BUDGET_WINDOW_MS;
      this.#defer(untilMs, 'budget');
      this.#with.log(
        `curves: ${hourlyBudget} asked in the last hour; the rest wait until ${isoTime(untilMs)}`,
      );
      return untilMs - nowMs;
    }
    this.#requestsMs.push(nowMs);
    this.#nextSlotMs = nowMs + GAP_MS;
    void this.#request(name);
    return this.#nextSlotMs - nowMs;
  }

  async #request(name: string): Promise<void> {
    this.#inFlight.add(name);
    this.#signIn.look();
    const result = await this.#with.fetch(name).catch((error): CurveFetchResult => {
      this.#with.log(`curve ${name}: the request threw`, error);
      return { outcome: 'unavailable', curve: null };
    });
    this.#inFlight.delete(name);
    const curve = this.#held.get(name);
    if (curve) this.#record(curve, result);
    this.#noteSettled();
    this.#loop.wake();
  }

  #record(curve: HeldCurve, { outcome, retryAfterSeconds }: CurveFetchResult): void {
    const nowMs = this.#nowMs();
    const isAnswered = outcome === 'stored' || outcome === 'absent' || outcome === 'unchanged';
    if (isAnswered) curve.fetchedMs = nowMs;
    // Without a token nothing was asked: the dearest name stays the first after a sign-in.
    curve.failedMs = isAnswered || outcome === 'no-token' ? null : nowMs;
    switch (outcome) {
      case 'stored':
      case 'absent':
        this.#with.onChange();
        break;
      case 'rate-limited':
        this.#defer(nowMs + (retryAfterSeconds ?? retryMs / 1000) * 1000, 'server');
        break;
      case 'no-token':
      case 'unauthenticated':
      case 'forbidden':
        this.#defer(nowMs + retryMs, 'sign-in');
        break;
    }
  }

  #defer(untilMs: number, cause: CurveDeferral): void {
    const sinceMs = this.#nowMs();
    if (untilMs <= this.#pausedUntilMs(sinceMs)) return;
    this.#pause = { sinceMs, lastsMs: untilMs - sinceMs };
    this.#deferredBy = cause;
    this.#with.onChange();
  }

  /** The end of a pause that is not over yet; else 0. */
  #pausedUntilMs(nowMs: number): number {
    const { sinceMs, lastsMs } = this.#pause;
    return isTimeYet(sinceMs, lastsMs, nowMs) ? 0 : sinceMs + lastsMs;
  }

  #noteSettled(): void {
    const was = this.#lastSettled;
    this.#lastSettled = this.settled();
    if (this.#lastSettled && !was) this.#with.onChange();
  }

  #nowMs(): number {
    return this.#with.clock.now().getTime();
  }
}
