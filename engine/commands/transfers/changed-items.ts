import { later } from '#engine/db/instants.ts';
import { mainInventoryRef } from '#engine/db/reads/surfaces.ts';
import type { TransferAsset, TransferBatch } from '#engine/db/trades/transfer-batches.ts';
import { rejectMember } from '#engine/db/work/members.ts';
import { looksForMissing } from '#engine/db/work/missing.ts';
import { misplaced } from '#engine/db/work/place-for.ts';
import type { TransferContext } from './context.ts';
import { addRetrieval, endUnsent, sendOf } from './hops.ts';
import { assetOf } from './planner.ts';

const LATELY_MS = 60_000;

/**
 * Brings a batch that has yet to be sent in step with its items. Their owner may have put one away,
 * which is fetched then, or changed it, and it goes under its new id; what is gone is left out by name.
 * Answers whether something is left to send and all of it is accounted for.
 */
export async function followItems(
  context: TransferContext,
  batch: TransferBatch,
): Promise<boolean> {
  const { database, batches, ports, reads, now } = context;
  const { command_id: commandId, account_id: accountId } = batch;
  // While its owner played, the game told the desk nothing. As long as he does, nothing is known.
  const { state, observedAt } = ports.gc.connectionStatus(accountId);
  if (state !== 'CONNECTED') return true;
  // After the computer's clock was set back, the game may seem to have connected in an hour. No look
  // would be late enough then, and as each one brings the transfer here again, they would never end.
  const lately = later(now(), -LATELY_MS);
  const startedAfter = observedAt !== null && observedAt > now() ? lately : (observedAt ?? '');
  await reads.need(accountId, { ref: mainInventoryRef, startedAfter, priority: 'work' });
  const { action } = sendOf(context, batch);
  const admitted = batches.assets(commandId, accountId);
  const held = admitted.flatMap(({ localId }): TransferAsset[] => {
    const item = database.itemByLocalId(accountId, localId);
    return item?.asset_id && item.location !== 'MISSING' ? [assetOf(item, item.asset_id)] : [];
  });
  const isHeld = new Set(held.map(({ localId }) => localId));
  const missing = admitted.filter(({ localId }) => !isHeld.has(localId));
  const looks = missing.flatMap(({ localId }) => {
    const item = database.itemByLocalId(accountId, localId);
    return item ? looksForMissing(database, item) : [];
  });
  for (const ref of looks) reads.want(accountId, { ref, startedAfter: now(), priority: 'work' });
  if (looks.length > 0) return false;

  return database.transaction(() => {
    const reason = misplaced({ location: 'MISSING' });
    for (const { localId } of missing) {
      const member = { command_id: commandId, account_id: accountId, local_id: localId };
      rejectMember(database, member, reason);
    }
    for (const asset of held) {
      batches.setAsset(commandId, accountId, asset);
      addRetrieval(context, batch, asset);
    }
    const terms = database.actionParams<{ give: TransferAsset[] }>(action);
    database.setActionParams(action.id, { ...terms, give: held });
    if (held.length > 0) return true;
    endUnsent(context, batch, { error: reason, reason });
    return false;
  });
}
