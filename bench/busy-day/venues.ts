import type { Surface } from '#engine/db/reads/surfaces.ts';
import type { Clock } from '#engine/kernel/clock.ts';
import type { MutationAnswer } from '#shared/venues/mutation.ts';

const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;
const TIMEOUT_MS = 20_000;
const HISTORY_PAGES = 40;

export interface VenueRequest {
  atMs: number;
  accountId: string;
  surface: Surface;
}

interface Withdrawal {
  accountId: string;
  surface: Surface;
  thing: string;
  /** The action it is asked for by. */
  actionId: string;
}

/**
 * Steam's market and CSFloat as far as they matter to whoever paces requests: things stand there
 * until they are withdrawn, and a request is answered, refused, lost or told to come back later.
 */
export class PlayedVenues {
  readonly requests: VenueRequest[] = [];
  /** The actions whose change was made. */
  readonly made = new Set<string>();
  readonly faults: string[] = [];
  /** Nothing goes wrong any more. */
  calm = false;
  private readonly things = new Map<string, Set<string>>();
  /** How much of each history nobody has read yet. */
  private readonly olderPages = new Map<string, number>();
  private badUntilMs = 0;
  private nextBadMs: number;

  constructor(
    private readonly clock: Clock,
    private readonly random: () => number,
  ) {
    this.nextBadMs = this.nowMs() + random() * HOUR_MS;
  }

  standing(accountId: string, surface: Surface): Set<string> {
    const key = `${accountId} ${surface}`;
    const things = this.things.get(key) ?? new Set();
    this.things.set(key, things);
    return things;
  }

  hasOlderPages(accountId: string, surface: Surface): boolean {
    return surface.endsWith('-history') && this.olderPagesOf(accountId, surface) > 0;
  }

  async readOlderPage(accountId: string, surface: Surface, line: Clock): Promise<void> {
    await this.read(accountId, surface, line);
    const left = this.olderPagesOf(accountId, surface);
    this.olderPages.set(`${accountId} ${surface}`, left - 1);
  }

  /** Writes down that somebody reads. */
  note(accountId: string, surface: Surface): void {
    this.requests.push({ atMs: this.nowMs(), accountId, surface });
  }

  /** Answers what stands there. `line` is the clock of whoever waits. */
  async read(accountId: string, surface: Surface, line: Clock): Promise<string[]> {
    this.note(accountId, surface);
    const fate = this.random();
    const trouble = this.trouble();
    if (fate < 0.3 * trouble) {
      await line.sleep(TIMEOUT_MS);
      throw new DOMException('The request timed out', 'TimeoutError');
    }
    await line.sleep(100 + this.random() * 700);
    if (fate < 0.8 * trouble) throw new Error('The venue answered with status 500');
    if (fate < trouble) throw new Error('The venue answered with status 429');
    return [...this.standing(accountId, surface)];
  }

  /** Takes a thing back, or not, and answers, or not. */
  async withdraw(
    { accountId, surface, thing, actionId }: Withdrawal,
    line: Clock,
  ): Promise<MutationAnswer> {
    const fate = this.calm ? 0 : this.random();
    await line.sleep(50 + this.random() * 400);
    const isHeard = fate < 0.7;
    const answer =
      isHeard && fate > 0.55
        ? refusal('The venue is busy')
        : fate < 0.85 && this.take(accountId, surface, thing, actionId);
    await line.sleep(isHeard ? 50 + this.random() * 400 : TIMEOUT_MS);
    if (isHeard && answer) return answer;
    throw new DOMException('The request timed out', 'TimeoutError');
  }

  private take(
    accountId: string,
    surface: Surface,
    thing: string,
    actionId: string,
  ): MutationAnswer {
    if (this.made.has(actionId)) this.faults.push(`${actionId} came again, though it was done`);
    if (!this.standing(accountId, surface).delete(thing)) return refusal('There is no such thing');
    this.made.add(actionId);
    return { kind: 'SUBMITTED', evidence: 'accepted', raw: { success: true } };
  }

  private olderPagesOf(accountId: string, surface: Surface): number {
    return this.olderPages.get(`${accountId} ${surface}`) ?? HISTORY_PAGES;
  }

  /** The share of reads that fail: a few always, and most of them for some minutes now and then. */
  private trouble(): number {
    if (this.calm) return 0;
    const nowMs = this.nowMs();
    if (nowMs > this.nextBadMs) {
      this.badUntilMs = nowMs + this.random() * 20 * MINUTE_MS;
      this.nextBadMs = this.badUntilMs + this.random() * 4 * HOUR_MS;
    }
    return nowMs < this.badUntilMs ? 0.8 : 0.04;
  }

  private nowMs(): number {
    return this.clock.now().getTime();
  }
}

function refusal(reason: string): MutationAnswer {
  return { kind: 'DEFINITIVELY_REJECTED', reason, raw: null };
}
