import { isHiddenGcItem } from '#engine/db/holdings/keys.ts';
import { setStorageUnitContents, storeListedUnits } from '#engine/db/holdings/storage-units.ts';
import { replaceUnits } from '#engine/db/holdings/units.ts';
import { latestOfRef } from '#engine/db/reads/surfaces.ts';
import { casketRef } from '#engine/db/work/evidence.ts';
import { storageUnitCapacity } from '#engine/db/work/preconditions.ts';
import type { EngineContext } from '#engine/kernel/context.ts';
import type { CasketContentsRecord } from '#shared/venues/gc-session.ts';
import { lookAt } from './looks.ts';

/**
 * Looks at the list of an account's storage units, and answers the observation. The game does not
 * tell what is stored by other hands, but here the count gives it away. Nothing else comes back to
 * a storage unit whose look has failed too often, so it is named each time until one succeeds.
 */
export async function lookAtUnits(context: EngineContext, accountId: string): Promise<number> {
  const { database, ports, signals } = context;
  const changed: string[] = [];
  const { observationId } = await lookAt(context, {
    accountId,
    surface: 'gc-storage-units',
    read: () => ports.gc.listStorageUnits(accountId),
    judge: (units) => ({ complete: true, totalExpected: units.length }),
    store(units, id) {
      for (const { casketId, containsCount } of units) {
        const look = latestOfRef(database, accountId, casketRef(casketId));
        if (!look?.complete || look.total_expected !== containsCount) changed.push(casketId);
      }
      storeListedUnits(database, accountId, units, id);
    },
  });
  for (const casketId of changed) {
    signals.emit({ kind: 'gc-item', accountId, change: 'updated', casketId });
  }
  return observationId;
}

/** Looks into one storage unit. What only part of a look showed is added, and nothing is missed. */
export async function lookIntoUnit(
  context: EngineContext,
  accountId: string,
  casketId: string,
): Promise<{ observationId: number; transport: CasketContentsRecord['transport'] }> {
  const { database, ports } = context;
  const { observationId, seen } = await lookAt(context, {
    accountId,
    surface: 'gc-casket',
    casketId,
    read: () => ports.gc.getCasketContents(accountId, casketId),
    judge(contents) {
      const complete = isWhole(contents);
      return {
        complete,
        generation: contents.itemsGeneration,
        totalExpected: contents.containsCount,
        ...(!complete && { error: `casket-${contents.completeness}` }),
      };
    },
    store(contents, id) {
      const { containsCount } = contents;
      const isFull = containsCount >= storageUnitCapacity;
      setStorageUnitContents(database, accountId, casketId, containsCount, isFull, id);
      const items = contents.items.filter((item) => !isHiddenGcItem(item));
      replaceUnits(database, accountId, 'CASKET', casketId, items, id, isWhole(contents));
    },
  });
  return { observationId, transport: seen?.transport ?? 'cache' };
}

function isWhole(contents: CasketContentsRecord): boolean {
  const { completeness, countGeneration, itemsGeneration, items, containsCount } = contents;
  return (
    completeness === 'complete' &&
    countGeneration === itemsGeneration &&
    items.length === containsCount
  );
}
