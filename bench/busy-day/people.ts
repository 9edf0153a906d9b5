/*
 * Plays the people who keep a busy desk under load. Each call of doSomething draws one account and
 * one act, and the act changes the played venues or world, or asks the engine of the given run for
 * work. Acts are not awaited, so those of several calls can overlap. Their errors end in expect,
 * which ignores known refusals and collects the rest in faults. All chance comes from the one
 * random function, so adding, dropping or reordering a draw changes everything that follows it.
 */
import { accountRef, type Surface } from '#engine/db/reads/surfaces.ts';
import { lone } from '#engine/db/work/lone.ts';
import { attachAction } from '#engine/db/work/steps.ts';
import { queueRetrieveStep, queueStoreStep } from '#engine/steam/holdings/storage-moves.ts';
import { STORAGE_UNIT } from '#sandbox/steam/items.ts';
import { errorText } from '#shared/errors.ts';
import type { EngineRun, Surroundings } from './engine-run.ts';
import { surfaceOf, withdrawals } from './work.ts';

const MINUTE_MS = 60_000;
const OTHER_GAME = 570;

/** What the desk rightly refuses when people ask for one thing after another. */
const REFUSALS = /in-flight action|no longer current and READY|Circuit open|withdrawn/;

/** Traders who do one thing after another, and the misfortunes of their day. */
export class People {
  readonly faults: string[] = [];
  /**
   * Numbers the things that offer puts up. It is shared by all accounts and venues, so no two
   * offers carry the same name.
   */
  private serial = 0;

  constructor(
    private readonly around: Surroundings,
    private readonly random: () => number,
  ) {}

  doSomething(run: EngineRun): void {
    const accountId = this.pick([...this.around.world.accounts.keys()]);
    // Repeated entries are weights: of twelve, withdraw and move have three each, offer and suffer
    // two, turnTo and refresh one.
    const act = this.pick([
      this.offer,
      this.offer,
      this.withdraw,
      this.withdraw,
      this.withdraw,
      this.move,
      this.move,
      this.move,
      this.turnTo,
      this.refresh,
      this.suffer,
      this.suffer,
    ]);
    // The methods were picked as bare functions, so call has to give them back their this. The
    // async wrapper turns an act that throws at once into a rejection that expect can catch.
    void this.expect(run, async () => act.call(this, run, accountId));
    // One of them presses the same button all day long.
    this.ask(run, 'trader1', 'csfloat-inventory');
  }

  /** Something new stands on a venue, put there by whatever way. */
  private offer(_run: EngineRun, accountId: string): void {
    const surface = this.pick<Surface>(['steam-market', 'steam-market', 'csfloat-stall']);
    this.serial += 1;
    this.around.venues.standing(accountId, surface).add(`thing${this.serial}`);
  }

  private withdraw(run: EngineRun, accountId: string): void {
    const kind = this.pick(withdrawals);
    // Things whose withdrawal is still under way are not left out, so the same thing can be asked
    // for twice. That is one way to meet the refusals.
    const standing = [...this.around.venues.standing(accountId, surfaceOf(kind))];
    if (standing.length === 0) return;
    this.expect(run, () => run.work.withdraw(accountId, kind, this.pick(standing)));
  }

  private move(run: EngineRun, accountId: string): void {
    const { context } = run.engine;
    const { database } = context;
    // The pick goes by position, so a fixed order lets the same random numbers choose the same
    // item, whatever order the rows come in.
    const items = database
      .items(accountId)
      .filter(({ location }) => location !== 'MISSING')
      .sort((one, other) => Number(one.asset_id) - Number(other.asset_id));
    const units = items.filter(({ def_index }) => def_index === STORAGE_UNIT);
    const moved = items.filter(({ def_index }) => def_index !== STORAGE_UNIT);
    if (units.length === 0 || moved.length === 0) return;
    const item = this.pick(moved);
    const { local_id: localId } = item;
    const kind = item.location === 'MAIN' ? 'STORE' : 'RETRIEVE';
    this.expect(run, async () => {
      const now = database.now();
      // The hop comes first because the action needs its id, and the two can be joined only once
      // both exist.
      database.transaction(() => {
        const hop = lone(database, kind, { accountId, localId, kind, now });
        // A stored item has to come out of the unit it lies in; one without a casket goes to a
        // unit drawn by chance.
        const unit = item.casket_id ?? this.pick(units).asset_id ?? '';
        const queue = kind === 'STORE' ? queueStoreStep : queueRetrieveStep;
        const action = queue(context, accountId, localId, unit, hop.id);
        attachAction(database, hop.id, action.id, now);
      });
    });
    // The work above holds no await, so it has already run or been refused here. In about four of
    // ten moves a mishap is then arranged, even after a refusal.
    if (this.random() > 0.4) return;
    const operation = kind === 'STORE' ? 'store-item' : 'retrieve-item';
    this.around.world.behaviour.arrange(operation, this.pick(['lost', 'silent', 'late']));
  }

  /** The window shows other accounts now, or none. */
  private turnTo(run: EngineRun, accountId: string): void {
    run.services.reads?.setActiveAccounts(this.random() < 0.3 ? [] : [accountId, 'trader1']);
  }

  /** Has the account connected, if it is not, and everything read. */
  async refresh({ services }: EngineRun, accountId: string): Promise<void> {
    await services.sessions?.connect(accountId);
    await services.reads?.refreshNow(accountId);
  }

  private ask(run: EngineRun, accountId: string, surface: Surface): void {
    const ref = accountRef(surface);
    const need = { ref, startedAfter: run.database.now(), priority: 'person' } as const;
    void run.services.reads?.need(accountId, need);
  }

  /** The line drops, the game coordinator forgets the account, or somebody plays elsewhere. */
  private suffer(_run: EngineRun, accountId: string): void {
    const { clock, world } = this.around;
    const misfortune = this.random();
    if (misfortune < 0.4) world.dropLine(accountId);
    else if (misfortune < 0.8) world.dropCoordinator(accountId);
    else {
      world.playElsewhere(accountId, OTHER_GAME);
      // A spell lasts up to twenty minutes of the played clock: a draw of 0.5 gives 600,000 ms, or
      // ten minutes.
      const untilBored = clock.sleep(this.random() * 20 * MINUTE_MS);
      void untilBored.then(() => world.playElsewhere(accountId, null));
    }
  }

  /** Does what the desk may refuse, but must not fail at. */
  private async expect(run: EngineRun, act: () => Promise<void>): Promise<void> {
    try {
      await act();
    } catch (error) {
      const said = errorText(error);
      // Errors of a run that was killed meanwhile do not count, since the killing itself can cause
      // them.
      if (!run.killed && !REFUSALS.test(said)) this.faults.push(said);
    }
  }

  private pick<Choice>(choices: readonly Choice[]): Choice {
    // With twelve choices a draw of 0.5 gives index 6. An empty list would give undefined in spite
    // of the cast, so withdraw and move return early when they have nothing to pick from.
    return choices[Math.floor(this.random() * choices.length)] as Choice;
  }
}
