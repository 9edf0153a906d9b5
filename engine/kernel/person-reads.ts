import { accountRef, type Surface, type SurfaceRef } from '#engine/db/reads/surfaces.ts';
import type { EngineContext, ReadResult, SettleFacade } from './context.ts';
import type { RefreshScheduler } from './refresh/scheduler.ts';
import { storageUnitRefs } from './refresh/upkeep.ts';

/** Reads that a person waits for. They look at the venue now, whatever was read before. */
export class PersonReads {
  constructor(
    private readonly context: EngineContext,
    private readonly reads: RefreshScheduler,
    private readonly settler: Pick<SettleFacade, 'settled'>,
  ) {}

  read(accountId: string, surface: Surface): Promise<ReadResult> {
    return this.need(accountId, accountRef(surface));
  }

  /** The id of what was observed, or null when the read was refused. */
  async observe(accountId: string, surface: Surface): Promise<number | null> {
    return observationIdOf(await this.read(accountId, surface));
  }

  /** Reads the storage units, then what lies in each, and answers what was observed. */
  async observeStorage(accountId: string): Promise<number[]> {
    const results = [await this.read(accountId, 'gc-storage-units')];
    for (const unit of storageUnitRefs(this.context, accountId)) {
      results.push(await this.need(accountId, unit));
    }
    return results.map(observationIdOf).filter((id) => id !== null);
  }

  async ensureFresh(accountId: string, surfaces: Surface[]): Promise<void> {
    await this.context.governors.steamRests.overRests(() =>
      this.reads.ensureFresh(accountId, surfaces, 'person'),
    );
    await this.settler.settled(accountId);
  }

  /** Reads everything of an account; `unasked` when the desk does it by itself, after a sleep. */
  async refresh(accountId: string, options?: { unasked: boolean }): Promise<Surface[]> {
    const surfaces = await this.reads.refreshNow(accountId, options);
    await this.settler.settled(accountId);
    return surfaces;
  }

  private need(accountId: string, ref: SurfaceRef): Promise<ReadResult> {
    return this.reads.need(accountId, {
      ref,
      startedAfter: this.context.now(),
      priority: 'person',
    });
  }
}

function observationIdOf(result: ReadResult): number | null {
  return result.kind === 'observed' ? result.observation.id : null;
}
