import type { BudgetVerdict } from '#engine/db/reads/budgets.ts';
import type { Surface } from '#engine/db/reads/surfaces.ts';
import type { RefreshTier } from '#shared/answers/refresh.ts';
import { NO_WALLET } from '#shared/answers/told-apart.ts';
import { type BackoffState, type BackoffTable, isRateLimitText } from '../backoff.ts';
import type { Clock } from '../clock.ts';
import { cadenceMs } from './due.ts';
import type { ReadScope } from './scope.ts';

const GC_HOLD_MS = 60_000;
const ON_DEMAND_BASE_MS = 60_000;
/** An account gets its wallet with its first money, which is a person's doing. */
const NO_WALLET_HOLD_MS = 60 * 60_000;
/** Several changes in a row would spoil each look that followed at once. */
const OWN_CHANGE_HOLD_MS = 15_000;

export type GcHoldReason = 'blocked-elsewhere' | 'gc-disconnected';

/** Why the account's reads rest, as a person is told. */
interface AccountHold {
  untilMs: number;
  reason: string;
  surface?: Surface;
}

/** The pauses between an account's reads, and the one of them that is shown. */
export class Holds {
  shown: AccountHold | null = null;

  constructor(
    private readonly accountId: string,
    private readonly backoff: BackoffTable,
    private readonly clock: Clock,
  ) {}

  /** The pause of one scope while it lasts. */
  of(scope: ReadScope): BackoffState | undefined {
    const nowMs = this.nowMs();
    const state = this.backoff.state(this.accountId, scope.name, nowMs);
    return state && state.notBeforeMs > nowMs ? state : undefined;
  }

  detail(scope: ReadScope): string {
    const state = this.backoff.state(this.accountId, scope.name, this.nowMs());
    const reason = scope.holdReason ?? 'rate-limited';
    return state ? `${reason}; until ${new Date(state.notBeforeMs).toISOString()}` : reason;
  }

  /** After a walk that failed, for longer each time. */
  afterFailure(
    scope: ReadScope,
    /** None where a change waits to be proven by it. */
    tier: RefreshTier | null,
    reason: string,
    retryAfterMs: number | undefined,
  ): void {
    const nowMs = this.nowMs();
    const { surface } = scope.ref;
    const baseMs = tier === null ? ON_DEMAND_BASE_MS : cadenceMs(surface, tier);
    const state = isRateLimitText(reason)
      ? this.backoff.rateLimit(
          this.accountId,
          scope.name,
          nowMs,
          retryAfterMs === undefined ? undefined : nowMs + retryAfterMs,
        )
      : this.backoff.fail(
          this.accountId,
          scope.name,
          Number.isFinite(baseMs) ? baseMs : ON_DEMAND_BASE_MS,
          nowMs,
        );
    scope.holdReason = reason;
    this.shown = { untilMs: state.notBeforeMs, reason, surface };
  }

  /** Steam has answered: there is nothing to read for now. */
  forMissingWallet(scope: ReadScope): void {
    this.backoff.hold(this.accountId, scope.name, NO_WALLET_HOLD_MS, this.nowMs());
    scope.holdReason = NO_WALLET;
    this.hideUnlessGc();
  }

  /** Nothing is wrong with the venue: the desk's own change has spoiled the look. */
  forOwnChange(scope: ReadScope): void {
    this.backoff.hold(this.accountId, scope.name, OWN_CHANGE_HOLD_MS, this.nowMs());
  }

  afterSuccess(scope: ReadScope): void {
    this.backoff.succeed(this.accountId, scope.name);
    scope.holdReason = null;
    this.hideUnlessGc();
  }

  /** A ration that is spent ends by itself; nobody lifts it. */
  forBudget(scope: ReadScope, verdict: Exclude<BudgetVerdict, { kind: 'open' }>): void {
    const nowMs = this.nowMs();
    const { untilMs, reason } = verdict;
    if (verdict.kind === 'spent') {
      this.backoff.rateLimit(this.accountId, scope.name, nowMs, untilMs);
    } else {
      this.backoff.hold(this.accountId, scope.name, untilMs - nowMs, nowMs);
    }
    if (reason === null) return;
    scope.holdReason = reason;
    this.shown = { untilMs, reason, surface: scope.ref.surface };
  }

  /** The game coordinator is away: shown for as long as that lasts, and a little longer. */
  forGc(reason: GcHoldReason | null): void {
    if (reason !== null) this.shown = { untilMs: this.nowMs() + GC_HOLD_MS, reason };
    else if (this.isGcHold()) this.shown = null;
  }

  /** A person asks for the scope now. */
  clear(scope: ReadScope): void {
    if (!this.backoff.clear(this.accountId, scope.name, this.nowMs())) return;
    scope.holdReason = null;
    this.hideUnlessGc();
  }

  /** Ends every pause but those that a venue asked for, and shows the first of these. */
  lift(scopes: Iterable<ReadScope>): void {
    this.backoff.forget(this.accountId, this.nowMs());
    this.shown = null;
    for (const scope of scopes) {
      const state = this.of(scope);
      if (state === undefined || this.shown !== null) {
        scope.holdReason = null;
        continue;
      }
      const reason = scope.holdReason ?? 'rate-limited';
      this.shown = { untilMs: state.notBeforeMs, reason, surface: scope.ref.surface };
    }
  }

  forget(): void {
    this.backoff.forgetAll(this.accountId);
    this.shown = null;
  }

  private hideUnlessGc(): void {
    if (!this.isGcHold()) this.shown = null;
  }

  private isGcHold(): boolean {
    const reason = this.shown?.reason;
    return reason === 'blocked-elsewhere' || reason === 'gc-disconnected';
  }

  private nowMs(): number {
    return this.clock.now().getTime();
  }
}
