import { type CsfloatRate, csfloatFallbackWaitMs } from './rate.ts';

/** The share of a limit that is left unspent. */
const csfloatReserveShare = 0.1;
/** Only the common pool is this large, so a route that names such a limit draws on it. */
const csfloatSharedLimitFloor = 10_000;

const csfloatSharedRoutes = [
  'GET /api/v1/me',
  'GET /api/v1/users/:id/stall',
  'GET /api/v1/me/transactions',
  'GET /api/v1/me/buy-orders',
  'GET /api/v1/me/account-standing',
  'DELETE /api/v1/buy-orders/:id',
  'POST /api/v1/listings',
  'GET /api/v1/listings/:id',
];

/** A request as the limits count it. */
interface CsfloatRoute {
  name: string;
  /** Whose allowance it spends, where the route has a limit of its own. */
  cooldownKey: string;
}

export function routeOf(accountId: string, method: string, pathname: string): CsfloatRoute {
  const path = pathname.replace(/\/(listings|trades|buy-orders)\/\d+(?=\/|$)/, '/$1/:id');
  return {
    name: `${method} ${path.replace(/\/users\/\d+(?=\/|$)/, '/users/:id')}`,
    cooldownKey: `${accountId}:${method}:${path}`,
  };
}

interface CsfloatSharedBudget {
  limit: number | null;
  remaining: number | null;
  resetAtMs: number | null;
  observedAtMs: number;
  spentUntilMs: number;
}

/**
 * CSFloat's rate limits, kept on our side so that it never has to enforce them: one pool that most
 * routes of all accounts share, and an allowance of each account on every other route.
 */
export class CsfloatBudget {
  private readonly sharedRoutes = new Set(csfloatSharedRoutes);
  private readonly cooldowns = new Map<string, number>();
  private shared: CsfloatSharedBudget | null = null;

  /** Until when the request must stay at home; null when it may go. */
  blockedUntilMs(route: CsfloatRoute, essential: boolean, nowMs: number): number | null {
    const { shared } = this;
    if (shared !== null && this.sharedRoutes.has(route.name)) {
      // The reserve is kept for what a buyer waits for.
      if (
        shared.spentUntilMs > nowMs ||
        (!essential && isLow(shared) && !hasEnded(shared, nowMs))
      ) {
        return Math.max(shared.spentUntilMs, shared.resetAtMs ?? 0, nowMs + csfloatFallbackWaitMs);
      }
    }
    const cooledAtMs = this.cooldowns.get(route.cooldownKey) ?? 0;
    return cooledAtMs > nowMs ? cooledAtMs : null;
  }

  observe(route: CsfloatRoute, status: number, rate: CsfloatRate, nowMs: number): void {
    if ((rate.limit ?? 0) >= csfloatSharedLimitFloor) this.sharedRoutes.add(route.name);
    const isRefused = status === 429;
    const pauseEndMs = Math.max(
      nowMs + (rate.retryAfterMs ?? csfloatFallbackWaitMs),
      rate.resetAtMs ?? 0,
    );
    if (this.sharedRoutes.has(route.name)) {
      const before = this.shared;
      // What remained of a window that has ended says nothing of this one.
      const remained = before && !hasEnded(before, nowMs) ? before.remaining : null;
      const spentUntilMs = isRefused || rate.remaining === 0 ? pauseEndMs : 0;
      this.shared = {
        limit: rate.limit ?? before?.limit ?? null,
        remaining: rate.remaining ?? (isRefused ? 0 : remained),
        resetAtMs: rate.resetAtMs ?? before?.resetAtMs ?? null,
        observedAtMs: nowMs,
        spentUntilMs: Math.max(spentUntilMs, before?.spentUntilMs ?? 0),
      };
    } else if (isRefused || isLow(rate)) {
      this.cooldowns.set(route.cooldownKey, pauseEndMs);
    }
  }
}

function isLow({ limit, remaining }: Pick<CsfloatRate, 'limit' | 'remaining'>): boolean {
  return remaining !== null && remaining <= Math.floor((limit ?? 0) * csfloatReserveShare);
}

/** In the reserve nothing goes out that could bring better news, so a window needs an end. */
function hasEnded(
  { resetAtMs, observedAtMs, spentUntilMs }: CsfloatSharedBudget,
  nowMs: number,
): boolean {
  return nowMs >= (resetAtMs ?? Math.max(observedAtMs, spentUntilMs) + csfloatFallbackWaitMs);
}
