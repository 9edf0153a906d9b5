import { later } from '#engine/db/instants.ts';
import { accountRef, latestOfRef, type Surface } from '#engine/db/reads/surfaces.ts';
import type { ProofDemand } from '#engine/kernel/refresh/due.ts';
import { type CsfloatContext, nowMsOf } from '../context.ts';
import { listingRef } from '../evidence.ts';

/** They tell together what an account has for sale, and what is sold. */
export const STALL_SURFACES: readonly Surface[] = [
  'csfloat-account-status',
  'csfloat-stall',
  'csfloat-trades',
];

const ASKS_AGAIN_AFTER_MS = 20 * 60_000;
/** A stall may be hidden for weeks, and nothing become of its listings. */
const ASKS_AT_LEAST_EVERY_MS = 60 * 60_000;
/** Somebody may empty a whole stall in the browser. */
const MOST_ASKED_AT_ONCE = 20;
export const MOST_ASKED_BY_PRESS = 250;

/**
 * What CSFloat should be asked unbidden: whether it sold the item that has just left or lies in an offer,
 * the sale of a listing that it calls sold, how a listing ended that the trader took off there, which
 * only a read of itself can tell, and what a buy order bought last. And Steam, whether a purchase came that
 * CSFloat has ended.
 */
export class UnbiddenLooks {
  /** By account how many listings the stall does not show, and since when it has been so many. */
  private readonly unshown = new Map<string, { count: number; sinceMs: number }>();

  constructor(private readonly context: CsfloatContext) {}

  of(accountId: string): ProofDemand[] {
    const { connections, ledger, now } = this.context;
    // This is asked many times a second, also of accounts that have only Steam.
    if (connections.connection(accountId) === undefined) return [];
    const after = (at: string | null, surfaces: readonly Surface[]) =>
      at === null
        ? []
        : surfaces.map((surface) => ({ ref: accountRef(surface), startedAfter: at, since: at }));
    const ofOrders = ledger.lookForEndedOrders(accountId, now());
    return [
      ...after(ledger.lastListedItemLeftAt(accountId), STALL_SURFACES),
      ...after(ledger.lookForUntoldSale(accountId, now()), ['csfloat-trades']),
      ...after(ledger.lookForEndedPurchase(accountId, now()), ['steam-trade-history']),
      ...this.ofListings(accountId),
      ...(ofOrders ? after(ofOrders.startedAfter, [ofOrders.surface]) : []),
    ];
  }

  private ofListings(accountId: string): ProofDemand[] {
    const { database, ledger, now } = this.context;
    const at = now();
    const unexplained = ledger.unexplainedListings(accountId);
    const unshownSinceMs = this.unshownSinceMs(accountId, unexplained.length);
    return unexplained
      .slice(0, MOST_ASKED_BY_PRESS)
      .map((listingId) => {
        const ref = listingRef(listingId);
        const last = latestOfRef(database, accountId, ref);
        const goneObs = ledger.contract(accountId, listingId)?.gone_obs ?? 0;
        // By a clock that was set back since, the last look may lie hours ahead.
        const isAsked = last !== undefined && last.id > goneObs && last.started_at <= at;
        const startedAfter = isAsked ? askedAgainAt(last.started_at, unshownSinceMs) : at;
        return { ref, startedAfter, since: at };
      })
      .filter(({ startedAfter }) => startedAfter <= at)
      .slice(0, MOST_ASKED_AT_ONCE);
  }

  private unshownSinceMs(accountId: string, count: number): number {
    const before = this.unshown.get(accountId);
    if (before?.count === count) return before.sinceMs;
    const sinceMs = nowMsOf(this.context);
    this.unshown.set(accountId, { count, sinceMs });
    return sinceMs;
  }
}

/** The longer nothing has become of any listing that the stall does not show, the rarer each is asked for. */
function askedAgainAt(lastAt: string, unchangedSinceMs: number): string {
  const unchangedMs = Date.parse(lastAt) - unchangedSinceMs;
  const afterMs = Math.max(ASKS_AGAIN_AFTER_MS, unchangedMs);
  return later(lastAt, Math.min(ASKS_AT_LEAST_EVERY_MS, afterMs));
}
