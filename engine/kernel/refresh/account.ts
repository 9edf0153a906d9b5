import { readBudgetVerdict } from '#engine/db/reads/budgets.ts';
import {
  isGcSurface,
  latestOfRef,
  type ReadLane,
  type SurfaceRef,
  scopeKey,
} from '#engine/db/reads/surfaces.ts';
import type { RefreshTier } from '#shared/answers/refresh.ts';
import { errorText } from '#shared/errors.ts';
import type { BackoffTable } from '../backoff.ts';
import type { EngineContext, ReadNeed, ReadRefusal, ReadResult } from '../context.ts';
import { type GcHoldReason, Holds } from './holds.ts';
import {
  answer,
  answerAll,
  inTurn,
  newScope,
  presses,
  type QueuedNeed,
  queued,
  type ReadScope,
  refused,
  strongest,
} from './scope.ts';
import { hasCsfloat, isReadable, type ReadCollaborators, scopeSet, verdictOf } from './upkeep.ts';
import { noteFault, Walks } from './walks.ts';

const LONGEST_REST_MS = 30_000;
const LONGEST_PAUSE_AFTER_FAULTS_MS = 5 * 60_000;
const SWEEP_EVERY_MS = 24 * 60 * 60_000;
const HINT_HOLD_MS = 2000;
const BEFORE_ALL_READS = '1970-01-01T00:00:00.000Z';

/** The reads of one account: who waits for what, and the one loop that starts the walks. */
export class AccountReads {
  /** The account is read without being asked for. */
  kept = false;
  tier: RefreshTier = 'BACKGROUND';
  readonly holds: Holds;
  readonly scopes = new Map<string, ReadScope>();
  private readonly walks: Walks;
  private readonly busyLanes = new Set<ReadLane>();
  private lastSweptMs = Number.NEGATIVE_INFINITY;
  private looping = false;
  private stopped = false;
  private rest = new AbortController();

  constructor(
    readonly accountId: string,
    private readonly context: EngineContext,
    private readonly collaborators: ReadCollaborators,
    backoff: BackoffTable,
    private readonly events: {
      /** A walk brought something new. */
      changed(surface: string): void;
      /** Nothing is left to do for the account. */
      ended(): void;
    },
  ) {
    this.holds = new Holds(accountId, backoff, context.ports.clock);
    this.walks = new Walks(accountId, context, collaborators, this.holds, events.changed);
  }

  // ---- Who wants what ----

  async need(need: ReadNeed, signal?: AbortSignal): Promise<ReadResult> {
    const seen = this.satisfied(need);
    if (seen) {
      await this.collaborators.settled(this.accountId);
      return { kind: 'observed', observation: seen };
    }
    const scope = this.scope(need.ref);
    const refusal = this.refusal(scope);
    if (refusal) return refusal;
    if (need.priority === 'person') this.holds.clear(scope);
    return new Promise((resolve) => {
      const withdraw = () => answer(scope, entry, refused('withdrawn'));
      const entry = this.entry(need, (result) => {
        signal?.removeEventListener('abort', withdraw);
        resolve(result);
      });
      signal?.addEventListener('abort', withdraw);
      this.enqueue(scope, entry);
    });
  }

  want(need: ReadNeed): void {
    const scope = this.scope(need.ref);
    if (this.refusal(scope)) return;
    if (need.priority === 'person') this.holds.clear(scope);
    if (this.satisfied(need)) return;
    const other = queued(scope).find(({ answer }) => answer === undefined);
    if (other === undefined) {
      this.enqueue(scope, this.entry(need));
      return;
    }
    other.need = strongest(other.need, need);
    this.wake();
  }

  /** Something changed there, and more news may follow: reads the scope once it has been quiet. */
  hint(ref: SurfaceRef): void {
    this.scope(ref).hintUntilMs = this.nowMs() + HINT_HOLD_MS;
    this.want({ ref, startedAfter: this.context.now(), priority: 'cadence' });
  }

  /** The latest read, where it is whole and began late enough. */
  satisfied({ ref, startedAfter }: ReadNeed) {
    const latest = latestOfRef(this.context.database, this.accountId, ref);
    return latest?.complete === 1 && latest.started_at > startedAfter ? latest : undefined;
  }

  private entry(need: ReadNeed, answer?: QueuedNeed['answer']): QueuedNeed {
    return { need, raisedAt: this.context.now(), walk: null, tried: false, answer };
  }

  private enqueue(scope: ReadScope, entry: QueuedNeed): void {
    scope.needs.push(entry);
    scope.since = entry.raisedAt;
    // A walk that began late enough answers whoever comes while it runs.
    if (scope.walk && scope.walk.startedAt > entry.need.startedAfter) entry.walk = scope.walk;
    this.wake();
  }

  private refusal({ ref, name }: ReadScope): ReadRefusal | null {
    const { surface } = ref;
    if (surface === 'gc-event') return refused('no-venue');
    if (this.breaker(name).isOpen()) return refused('breaker', this.breakerDetail(ref));
    if (!this.isReadable(ref)) return refused('no-session');
    const wantsCsfloat = surface.startsWith('csfloat-');
    const hasVenue = !wantsCsfloat || hasCsfloat(this.context, this.accountId);
    return hasVenue && this.collaborators.walkers[surface] ? null : refused('no-venue');
  }

  private breakerDetail(ref: SurfaceRef): string {
    const resetsAtMs = this.breaker(scopeKey(ref)).resetsAtMs();
    const last = latestOfRef(this.context.database, this.accountId, ref)?.error;
    const until = resetsAtMs === null ? [] : [`until ${new Date(resetsAtMs).toISOString()}`];
    return [...until, ...(last ? [`last: ${last}`] : [])].join('; ');
  }

  // ---- The loop ----

  start(): void {
    if (this.kept) return;
    this.kept = true;
    this.wake();
  }

  /** Signed out: nobody is answered any more but those whose walk is under way. */
  leave(): void {
    this.kept = false;
    this.holds.forget();
    for (const scope of this.scopes.values()) {
      answerAll(scope, queued(scope), refused('withdrawn'));
    }
    this.wake();
  }

  stop(): void {
    this.kept = false;
    this.stopped = true;
    for (const scope of this.scopes.values()) {
      answerAll(scope, scope.needs, refused('withdrawn'));
    }
    this.wake();
  }

  /** Ends the loop's rest, or starts the loop once the present work is done. */
  wake(): void {
    this.rest.abort();
    if (this.looping || this.stopped) return;
    this.looping = true;
    queueMicrotask(() => void this.loop());
  }

  private async loop(): Promise<void> {
    let faults = 0;
    while (!this.stopped) {
      // Made before the pass, so that what comes up during it cuts the rest short.
      this.rest = new AbortController();
      let restMs: number;
      try {
        this.pass();
        if (!this.kept && !this.isBusy()) break;
        restMs = this.restMs();
        faults = 0;
      } catch (error) {
        faults += 1;
        restMs = Math.min(1000 * 2 ** faults, LONGEST_PAUSE_AFTER_FAULTS_MS);
        this.note('read-loop-error', { message: errorText(error) });
      }
      await this.context.ports.clock.sleep(restMs, this.rest.signal);
    }
    this.looping = false;
    this.events.ended();
  }

  private pass(): void {
    this.holds.forGc(this.gcReason());
    for (const scope of this.scopes.values()) {
      if (!this.isReadable(scope.ref)) answerAll(scope, queued(scope), refused('no-session'));
    }
    if (this.kept) this.raiseDue();
    this.startWalks();
    if (this.kept) this.sweepIfDue();
  }

  private raiseDue(): void {
    const demand = this.collaborators.demand(this.accountId);
    for (const ref of this.scopeSet(demand)) {
      const scope = this.scope(ref);
      if (!this.isIdle(scope) || this.breaker(scope.name).isOpen()) continue;
      const verdict = verdictOf(this.context, this.accountId, this.tier, ref, demand);
      if (!verdict.due) continue;
      const latest = latestOfRef(this.context.database, this.accountId, ref);
      const entry = this.entry({
        ref,
        startedAfter: latest?.started_at ?? BEFORE_ALL_READS,
        priority: verdict.because === 'proof' ? 'work' : 'cadence',
      });
      scope.needs.push(entry);
      scope.since = entry.raisedAt;
    }
  }

  private startWalks(): void {
    for (const scope of inTurn(this.waiting())) {
      if (this.busyLanes.has(scope.lane)) continue;
      const waiting = queued(scope);
      if (this.breaker(scope.name).isOpen()) {
        answerAll(scope, waiting, refused('breaker', this.breakerDetail(scope.ref)));
        continue;
      }
      const hold = this.holds.of(scope);
      if (hold?.rateLimited) {
        const asked = waiting.filter(({ answer }) => answer !== undefined);
        answerAll(scope, asked, refused('incomplete', this.holds.detail(scope)));
        continue;
      }
      if (hold && !presses(scope)) continue;
      const { ref, transport } = scope;
      const { governors } = this.context;
      if (!this.isWithinBudget(scope)) continue;
      if (governors.tryAdmitRead(this.accountId, transport, ref.surface)) void this.walk(scope);
    }
  }

  /** Asks the day's ration, and holds the scope where it is spent. */
  private isWithinBudget(scope: ReadScope): boolean {
    const verdict = readBudgetVerdict(
      this.context.database,
      this.accountId,
      scope.ref.surface,
      this.nowMs(),
    );
    if (verdict.kind === 'open') return true;
    const isAsked = queued(scope).some(({ need }) => need.priority === 'person');
    if (verdict.kind === 'person-only' && isAsked) return true;
    this.holds.forBudget(scope, verdict);
    const until = new Date(verdict.untilMs).toISOString();
    const reason = verdict.reason ?? 'spacing between reads';
    for (const entry of queued(scope)) {
      entry.tried = true;
      if (entry.answer) {
        answer(scope, entry, refused('incomplete', `${reason}; until ${until}`));
      }
    }
    return false;
  }

  /** Until the first instant at which a pass could do something. */
  private restMs(): number {
    const nowMs = this.nowMs();
    const instants = [nowMs + LONGEST_REST_MS];
    for (const scope of this.waiting(Number.POSITIVE_INFINITY)) {
      // The walk that holds the lane wakes the loop when it ends.
      if (this.busyLanes.has(scope.lane)) continue;
      const hold = this.holds.of(scope);
      const breaker = this.breaker(scope.name);
      if (hold && (hold.rateLimited || !presses(scope))) instants.push(hold.notBeforeMs);
      else if (breaker.isOpen()) instants.push(breaker.resetsAtMs() ?? nowMs);
      else if (scope.hintUntilMs > nowMs) instants.push(scope.hintUntilMs);
      else instants.push(this.admittedAtMs(scope));
    }
    if (this.kept) instants.push(this.nextDueAtMs());
    return Math.max(0, Math.min(...instants) - nowMs);
  }

  private admittedAtMs({ transport, ref }: ReadScope): number {
    return this.context.governors.readAdmittedAtMs(this.accountId, transport, ref.surface);
  }

  private nextDueAtMs(): number {
    const demand = this.collaborators.demand(this.accountId);
    let nextMs = Number.POSITIVE_INFINITY;
    for (const ref of this.scopeSet(demand)) {
      const scope = this.scope(ref);
      if (!this.isIdle(scope)) continue;
      const breaker = this.breaker(scope.name);
      if (breaker.isOpen()) {
        nextMs = Math.min(nextMs, breaker.resetsAtMs() ?? nextMs);
        continue;
      }
      const verdict = verdictOf(this.context, this.accountId, this.tier, ref, demand);
      if (verdict.due) return this.nowMs();
      nextMs = Math.min(nextMs, verdict.nextDueAtMs);
    }
    return nextMs;
  }

  private async walk(scope: ReadScope): Promise<void> {
    this.busyLanes.add(scope.lane);
    await this.walks.run(scope, {
      tier: this.tier,
      givesWay: () => this.othersWait(scope),
      ended: () => this.busyLanes.delete(scope.lane),
    });
    this.wake();
  }

  /** Another scope of the same lane is wanted by a person or by work. */
  private othersWait({ lane, ref }: ReadScope): boolean {
    return [...this.scopes.values()].some(
      (other) =>
        other.lane === lane &&
        other.ref.surface !== ref.surface &&
        queued(other).some(({ need }) => need.priority !== 'cadence'),
    );
  }

  private sweepIfDue(): void {
    const nowMs = this.nowMs();
    if (nowMs - this.lastSweptMs < SWEEP_EVERY_MS) return;
    this.lastSweptMs = nowMs;
    try {
      this.collaborators.sweep(this.accountId);
    } catch (error) {
      this.note('retention-error', { reason: errorText(error) });
    }
  }

  // ---- Small questions ----

  scope(ref: SurfaceRef): ReadScope {
    const name = scopeKey(ref);
    let scope = this.scopes.get(name);
    if (scope === undefined) {
      scope = newScope(ref, this.context.now());
      this.scopes.set(name, scope);
    }
    return scope;
  }

  scopeSet(demand = this.collaborators.demand(this.accountId)): SurfaceRef[] {
    return scopeSet(this.context, this.collaborators, this.accountId, demand);
  }

  gcReason(): GcHoldReason | null {
    const { state } = this.context.ports.gc.connectionStatus(this.accountId);
    if (state === 'CONNECTED') return null;
    if (state === 'BLOCKED_ELSEWHERE') return 'blocked-elsewhere';
    return this.collaborators.supervises(this.accountId) ? 'gc-disconnected' : null;
  }

  isReadable({ surface }: SurfaceRef): boolean {
    return !isGcSurface(surface) || isReadable(this.context, this.accountId, surface);
  }

  isBusy(): boolean {
    return [...this.scopes.values()].some(({ needs, walk }) => walk !== null || needs.length > 0);
  }

  private isIdle({ ref, needs, walk }: ReadScope): boolean {
    return needs.length === 0 && walk === null && this.isReadable(ref);
  }

  private waiting(hintedUntilMs = this.nowMs()): ReadScope[] {
    return [...this.scopes.values()].filter(
      (scope) =>
        scope.walk === null &&
        scope.hintUntilMs <= hintedUntilMs &&
        queued(scope).length > 0 &&
        this.isReadable(scope.ref),
    );
  }

  private breaker(name: string) {
    return this.context.governors.breakerFor(this.accountId, name);
  }

  private note(kind: string, detail: object): void {
    noteFault(this.context, this.accountId, kind, detail);
  }

  private nowMs(): number {
    return this.context.ports.clock.now().getTime();
  }
}
