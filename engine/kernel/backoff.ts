import { STEAM_RESTS } from '#shared/answers/work.ts';
import { isTimeYet } from '#shared/instants.ts';
import type { ReadResult } from './context.ts';

const minute = 60_000;

/** No failure, however often it repeats, keeps a read waiting longer. */
const BACKOFF_CAP_MS = 15 * minute;
const RATE_LIMIT_HOLD_MS = 10 * minute;
const RATE_LIMIT_JITTER_MS = 5 * minute;

export interface BackoffState {
  consecutiveFailures: number;
  sinceMs: number;
  /** Nothing is tried before this instant. */
  notBeforeMs: number;
  /** A venue asked for the pause; nobody may cut it short. */
  rateLimited?: true;
}

const randomJitter = (rangeMs: number) => Math.random() * rangeMs;

/** Remembers, for each account and name, until when something must not be tried again. */
export class BackoffTable {
  private readonly states = new Map<string, BackoffState>();

  constructor(private readonly jitter: (rangeMs: number) => number = randomJitter) {}

  state(accountId: string, name: string, nowMs: number): BackoffState | undefined {
    const state = this.states.get(keyOf(accountId, name));
    if (state === undefined) return undefined;
    const { sinceMs, notBeforeMs } = state;
    const isOver = isTimeYet(sinceMs, notBeforeMs - sinceMs, nowMs);
    return isOver && notBeforeMs > nowMs ? { ...state, notBeforeMs: nowMs } : state;
  }

  /** Doubles the wait with every failure in a row. */
  fail(accountId: string, name: string, baseMs: number, nowMs: number): BackoffState {
    const consecutiveFailures = this.failures(accountId, name) + 1;
    const stepMs = Math.min(baseMs * 2 ** (consecutiveFailures - 1), BACKOFF_CAP_MS);
    const notBeforeMs = nowMs + stepMs / 2 + this.jitter(stepMs / 2);
    return this.put(accountId, name, { consecutiveFailures, sinceMs: nowMs, notBeforeMs });
  }

  succeed(accountId: string, name: string): void {
    this.states.delete(keyOf(accountId, name));
  }

  /** Holds until the venue's own end, or some minutes where it named none. */
  rateLimit(accountId: string, name: string, nowMs: number, untilMs?: number): BackoffState {
    const named = untilMs !== undefined && untilMs > nowMs;
    return this.put(accountId, name, {
      consecutiveFailures: this.failures(accountId, name) + 1,
      sinceMs: nowMs,
      rateLimited: true,
      notBeforeMs: named ? untilMs : nowMs + RATE_LIMIT_HOLD_MS + this.jitter(RATE_LIMIT_JITTER_MS),
    });
  }

  rateLimited(accountId: string, name: string, nowMs: number): boolean {
    return isRateLimited(this.state(accountId, name, nowMs), nowMs);
  }

  /** A pause that is nobody's fault. */
  hold(accountId: string, name: string, durationMs: number, nowMs: number): void {
    const consecutiveFailures = this.failures(accountId, name);
    const notBeforeMs = nowMs + durationMs;
    this.put(accountId, name, { consecutiveFailures, sinceMs: nowMs, notBeforeMs });
  }

  /** Ends a pause early and answers whether that was allowed. */
  clear(accountId: string, name: string, nowMs: number): boolean {
    if (this.rateLimited(accountId, name, nowMs)) return false;
    this.succeed(accountId, name);
    return true;
  }

  /** Ends all of an account's pauses, but for those that a venue asked for. */
  forget(accountId: string, nowMs: number): void {
    for (const [key, state] of this.of(accountId)) {
      if (!isRateLimited(state, nowMs)) this.states.delete(key);
    }
  }

  forgetAll(accountId: string): void {
    for (const [key] of this.of(accountId)) this.states.delete(key);
  }

  private of(accountId: string): [string, BackoffState][] {
    return [...this.states].filter(([key]) => key.startsWith(keyOf(accountId, '')));
  }

  private failures(accountId: string, name: string): number {
    return this.states.get(keyOf(accountId, name))?.consecutiveFailures ?? 0;
  }

  private put(accountId: string, name: string, state: BackoffState): BackoffState {
    this.states.set(keyOf(accountId, name), state);
    return state;
  }
}

function isRateLimited(state: BackoffState | undefined, nowMs: number): boolean {
  return state?.rateLimited === true && state.notBeforeMs > nowMs;
}

const keyOf = (accountId: string, name: string) => `${accountId}:${name}`;

/** Whether a venue's words mean that it was asked too often. */
export function isRateLimitText(text: string): boolean {
  return text.includes(STEAM_RESTS) || /\b429\b|rate.?limit/i.test(text);
}

/** Whether a read failed only since its venue had been asked too often. */
export function wasTurnedAway(read: ReadResult | undefined): boolean {
  const detail = read?.kind === 'refused' && read.reason === 'incomplete' ? read.detail : undefined;
  return detail !== undefined && isRateLimitText(detail);
}
