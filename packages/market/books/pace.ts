import { isTimeYet } from '#shared/instants.ts';
import { HOUR_MS, MINUTE_MS } from '../clock.ts';

/** Others report that Steam refuses above fifty. */
const MOST_IN_A_MINUTE = 50;
const FIRST_IN_A_MINUTE = 36;
/** Steam counts them together with what the accounts ask. */
const SHARE_BESIDE_ACCOUNTS = 1 / 3;

/** What Steam has taught, as it is kept over a restart. */
export interface LearnedPace {
  inAMinute: number;
  sinceMs: number;
}

/**
 * How many books Steam lets this computer read in a minute, as far as it has found out. Steam names no
 * limit and shuts out who goes on above it, so a refusal halves the pace, and only an hour without one
 * doubles it again, up to the most that others have been allowed.
 */
export class Pace {
  #learned: LearnedPace;
  /** When the reads of the last minute began. */
  #begunMs: number[] = [];

  constructor(learned: LearnedPace | null, nowMs: number) {
    const { inAMinute, sinceMs } = learned ?? { inAMinute: FIRST_IN_A_MINUTE, sinceMs: nowMs };
    this.#learned = { inAMinute: Math.min(inAMinute, MOST_IN_A_MINUTE), sinceMs };
  }

  get inAMinute(): number {
    return this.#learned.inAMinute;
  }

  /** What a refusal has taught. That of a try after it only says that Steam is still shut. */
  refused(isOfTry: boolean, nowMs: number): LearnedPace {
    const inAMinute = isOfTry ? this.inAMinute : Math.max(1, Math.floor(this.inAMinute / 2));
    return this.#learn(inAMinute, nowMs);
  }

  /** Something new once an hour has passed without a refusal. */
  recovered(nowMs: number): LearnedPace | null {
    const isCalm = isTimeYet(this.#learned.sinceMs, HOUR_MS, nowMs);
    if (!isCalm || this.inAMinute === MOST_IN_A_MINUTE) return null;
    return this.#learn(Math.min(2 * this.inAMinute, MOST_IN_A_MINUTE), nowMs);
  }

  begin(nowMs: number): void {
    this.#begunMs.push(nowMs);
  }

  /**
   * When the next read may begin. The first ones of a minute may follow each other quickly, and the
   * rest are spread over what is left of it, so that whoever looks at something new finds room. Beside
   * accounts there are fewer, and nobody pays for those before.
   */
  nextAtMs(isForView: boolean, besideAccountsSinceMs: number | null, nowMs: number): number {
    const share = besideAccountsSinceMs === null ? 1 : SHARE_BESIDE_ACCOUNTS;
    const inAMinute = Math.ceil(this.inAMinute * share);
    this.#begunMs = this.#begunMs.filter((atMs) => !isTimeYet(atMs, MINUTE_MS, nowMs));
    const begunMs = this.#begunMs.filter((atMs) => atMs >= (besideAccountsSinceMs ?? atMs));
    const count = begunMs.length;
    const last = begunMs.at(-1);
    // The one that has to leave the minute before there is room again.
    const first = begunMs[Math.max(0, count - inAMinute)];
    const quickly = inAMinute * (isForView ? 2 / 3 : 1 / 3);
    if (first === undefined || last === undefined || count < quickly) return nowMs;
    const left = Math.max(1, inAMinute - count);
    return last + (first + MINUTE_MS - last) / left;
  }

  #learn(inAMinute: number, sinceMs: number): LearnedPace {
    this.#learned = { inAMinute, sinceMs };
    return this.#learned;
  }
}
