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

/** What CSFloat last told of the pool that most routes of all accounts share. */
interface Pool {
  limit: number | null;
  remaining: number | null;
  resetAtMs: number | null;
  toldAtMs: number;
}

/**
 * CSFloat's rate limits, kept on our side so that it never has to enforce them: one pool that most
 * routes of all accounts share, and an allowance of each account on every other route.
 */
export class CsfloatBudget {
  private readonly sharedRoutes = new Set(csfloatSharedRoutes);
  private pool: Pool | null = null;
  /** Until when the routes of the pool rest, whatever remains of it. */
  private poolRestsUntilMs = 0;
  /** The same of the routes that stand for themselves, and until when their last tenth is kept. */
  private readonly routesRestUntilMs = new Map<string, number>();
  private readonly routesKeptUntilMs = new Map<string, number>();

  /** Until when the request must stay at home; null when it may go. */
  blockedUntilMs(route: CsfloatRoute, essential: boolean, nowMs: number): number | null {
    if (this.sharedRoutes.has(route.name)) {
      if (this.poolRestsUntilMs > nowMs) return this.poolRestsUntilMs;
      // The reserve is kept for what a buyer waits for.
      if (!essential && this.isInReserve(nowMs)) {
        return Math.max(this.pool?.resetAtMs ?? 0, nowMs + csfloatFallbackWaitMs);
      }
    }
    const restsUntilMs = this.routesRestUntilMs.get(route.cooldownKey) ?? 0;
    const keptUntilMs = this.routesKeptUntilMs.get(route.cooldownKey) ?? 0;
    const blockedUntilMs = essential ? restsUntilMs : Math.max(restsUntilMs, keptUntilMs);
    return blockedUntilMs > nowMs ? blockedUntilMs : null;
  }

  observe(route: CsfloatRoute, status: number, rate: CsfloatRate, nowMs: number): void {
    const { limit, resetAtMs, retryAfterMs } = rate;
    if ((limit ?? 0) >= csfloatSharedLimitFloor) this.sharedRoutes.add(route.name);
    const isShared = this.sharedRoutes.has(route.name);
    const isRefused = status === 429;
    // A refusal that names no limit says "too fast", and nothing of what is left.
    const namesLimit = limit !== null || rate.remaining !== null || resetAtMs !== null;
    const remaining = rate.remaining ?? (isRefused && namesLimit ? 0 : null);
    const waitedMs = nowMs + (retryAfterMs ?? csfloatFallbackWaitMs);
    const refilledMs = Math.max(waitedMs, resetAtMs ?? 0);
    if (isRefused || remaining === 0) {
      const restsUntilMs = remaining === 0 ? refilledMs : waitedMs;
      if (isShared) this.poolRestsUntilMs = Math.max(this.poolRestsUntilMs, restsUntilMs);
      else this.routesRestUntilMs.set(route.cooldownKey, restsUntilMs);
    }
    if (!isShared && isLow({ limit, remaining })) {
      this.routesKeptUntilMs.set(route.cooldownKey, refilledMs);
    }
    if (!isShared || (isRefused && !namesLimit)) return;
    const before = this.pool;
    // What remained of a window that has ended says nothing of this one.
    const remained = this.hasPoolEnded(nowMs) ? null : (before?.remaining ?? null);
    this.pool = {
      limit: limit ?? before?.limit ?? null,
      remaining: remaining ?? remained,
      resetAtMs: resetAtMs ?? before?.resetAtMs ?? null,
      toldAtMs: nowMs,
    };
  }

  private isInReserve(nowMs: number): boolean {
    return this.pool !== null && isLow(this.pool) && !this.hasPoolEnded(nowMs);
  }

  /** In the reserve little goes out that could bring better news, so a window needs an end. */
  private hasPoolEnded(nowMs: number): boolean {
    if (this.pool === null) return true;
    const { resetAtMs, toldAtMs } = this.pool;
    const lastNewsMs = Math.max(toldAtMs, this.poolRestsUntilMs);
    return nowMs >= (resetAtMs ?? lastNewsMs + csfloatFallbackWaitMs);
  }
}

function isLow({ limit, remaining }: Pick<CsfloatRate, 'limit' | 'remaining'>): boolean {
  return remaining !== null && remaining <= Math.floor((limit ?? 0) * csfloatReserveShare);
}
