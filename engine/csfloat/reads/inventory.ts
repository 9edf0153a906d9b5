import { keyedConnection } from '#engine/db/csfloat/connections.ts';
import { AssetEvidenceStore } from '#engine/db/trades/evidence.ts';
import type { EngineContext } from '#engine/kernel/context.ts';
import { isStill, unavailable } from '../connection.ts';
import { recordRead } from './observed.ts';

/** Reads CSFloat's own copy of an account's Steam inventory: what it would let the account list. */
export class CsfloatInventoryReader {
  private readonly evidence: AssetEvidenceStore;

  constructor(private readonly context: EngineContext) {
    this.evidence = new AssetEvidenceStore(context.database);
  }

  async sync(accountId: string): Promise<{ observationId: number; retryAfterMs?: number }> {
    const { context } = this;
    const asked = keyedConnection(context.database, accountId);
    const generation = asked?.generation ?? 0;
    const seen = { accountId, surface: 'csfloat-inventory', generation, startedAt: context.now() };
    const read = asked
      ? await context.ports.csfloat.inventory
          .getInventory(accountId, asked.credential_ref)
          .catch(unavailable)
      : unavailable();
    if (read.kind === 'throttled') {
      const { retryAfterMs } = read;
      const error = 'CSFloat refused the read for its pace (HTTP 429)';
      const observationId = recordRead(context, { ...seen, error });
      return { observationId, ...(retryAfterMs !== null && { retryAfterMs }) };
    }
    if (read.kind !== 'ok' || !asked || !isStill(context, asked)) {
      const error = 'CSFloat inventory unavailable or connection changed';
      return { observationId: recordRead(context, { ...seen, error }) };
    }
    const apply = (id: number) => this.evidence.observeCsfloat(accountId, read.value, id);
    return { observationId: recordRead(context, { ...seen, pagesWalked: 1 }, apply) };
  }
}
