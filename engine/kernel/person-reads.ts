import { type Surface, surfaceFreshness } from '#engine/db/reads/surfaces.ts';
import { sql } from '#engine/db/sql.ts';
import type { EngineContext, ReadResult, SettleFacade } from './context.ts';
import type { Reads } from './services.ts';

const STORAGE_UNITS = sql`SELECT casket_id FROM storage_unit WHERE account_id = ?`;

/** Reads that a person waits for. They look at the venue now, whatever was read before. */
export class PersonReads {
  constructor(
    private readonly context: EngineContext,
    private readonly reads: Reads,
    private readonly settler: Pick<SettleFacade, 'settled'>,
  ) {}

  read(accountId: string, surface: Surface, scopeId?: string): Promise<ReadResult> {
    const scope =
      scopeId === undefined
        ? { kind: 'account' as const }
        : { kind: surfaceFreshness[surface].scope, id: scopeId };
    return this.reads.need(accountId, {
      ref: { surface, scope },
      startedAfter: this.context.now(),
      priority: 'person',
    });
  }

  /** The id of what was observed, or null when the read was refused. */
  async observe(accountId: string, surface: Surface, scopeId?: string): Promise<number | null> {
    const result = await this.read(accountId, surface, scopeId);
    return result.kind === 'observed' ? result.observation.id : null;
  }

  /** Reads the storage units, then what lies in each, and answers what was observed. */
  async observeStorage(accountId: string): Promise<number[]> {
    const observed = [await this.observe(accountId, 'gc-storage-units')];
    const units = this.context.database
      .statement<[string], { casket_id: string }>(STORAGE_UNITS)
      .all(accountId);
    for (const unit of units) {
      observed.push(await this.observe(accountId, 'gc-casket', unit.casket_id));
    }
    return observed.filter((id) => id !== null);
  }

  async ensureFresh(accountId: string, surfaces: Surface[]): Promise<void> {
    await this.reads.ensureFresh(accountId, surfaces, 'person');
    await this.settler.settled(accountId);
  }

  /** Reads everything of an account; `unasked` when the desk does it by itself, after a sleep. */
  async refresh(accountId: string, options?: { unasked: boolean }): Promise<Surface[]> {
    const surfaces = await this.reads.refreshNow(accountId, options);
    await this.settler.settled(accountId);
    return surfaces;
  }
}
