import type { RecordConnection } from '#engine/db/connection.ts';
import { isFinalStep } from '#engine/db/schema/alphabets.ts';
import { type ActionRow, actionOfHop, setActionState } from '#engine/db/work/actions.ts';
import { enqueueAction } from '#engine/db/work/enqueue.ts';
import { endHop } from '#engine/db/work/hop-ends.ts';
import { reviveRefusedAction } from '#engine/db/work/resolution.ts';
import {
  attachAction,
  insertStep,
  type StepRow,
  setStepState,
  step,
} from '#engine/db/work/steps.ts';
import {
  hopsOfPurchase,
  type StoreHopKind,
  type StorePurchaseRow,
  storeHopId,
  storeHopOrdinals,
} from './purchases.ts';

/** The steps that are sent to Steam. The approval is a person's. */
const storeActionKinds = {
  STORE_INIT: 'STORE_PURCHASE_INIT',
  STORE_FINALIZE: 'STORE_PURCHASE_FINALIZE',
  STORE_CANCEL: 'STORE_PURCHASE_CANCEL',
} as const;

export type SentHopKind = keyof typeof storeActionKinds;

/** The purchase's hop of that kind, which is added when it has none yet. */
export function openHop(
  record: RecordConnection,
  { id: purchaseId, accountId, txnId, terms }: StorePurchaseRow,
  kind: StoreHopKind,
  now: string,
): StepRow {
  const id = storeHopId(purchaseId, kind);
  return (
    step(record, id) ??
    insertStep(record, {
      id,
      commandId: purchaseId,
      accountId,
      targetId: txnId,
      ordinal: storeHopOrdinals[kind],
      kind,
      params: { purchaseId, txnId, hashName: terms.hashName },
      now,
    })
  );
}

/** The hop of that kind with its action; what is missing of them is added. */
export function openAction(
  record: RecordConnection,
  purchase: StorePurchaseRow,
  kind: SentHopKind,
  now: string,
): { hop: StepRow; action: ActionRow } {
  const { id: purchaseId, accountId, txnId } = purchase;
  return record.transaction(() => {
    const hop = openHop(record, purchase, kind, now);
    const known = actionOfHop(record, hop);
    if (known) return { hop, action: known };
    const action = enqueueAction(record, {
      accountId,
      actionKind: storeActionKinds[kind],
      targetId: purchaseId,
      resourceKey: `store-purchase:${purchaseId}:${storeActionKinds[kind]}`,
      params: { purchaseId, txnId },
      stepId: hop.id,
      now,
    });
    attachAction(record, hop.id, action.id, now);
    return { hop, action };
  });
}

/** Makes the purchase CANCELLING. A cancel that Steam refused, or never got, is to be sent again. */
export function openCancel(
  record: RecordConnection,
  purchase: StorePurchaseRow,
  now: string,
): void {
  record.transaction(() => {
    const hop = openHop(record, purchase, 'STORE_CANCEL', now);
    if (!isFinalStep(hop)) return;
    if (hop.action_id !== null) reviveRefusedAction(record, hop.action_id, now);
    setStepState(record, hop.id, 'QUEUED', now);
  });
}

/** Leaves the purchase to a person. Its money stays reserved. */
export function failLastOpenHop(
  record: RecordConnection,
  purchase: StorePurchaseRow,
  reason: string,
  now: string,
): void {
  const hop = hopsOfPurchase(purchase).findLast((one) => !isFinalStep(one));
  if (hop === undefined) return;
  record.transaction(() => {
    const unsent = actionOfHop(record, hop);
    if (unsent?.state === 'READY') setActionState(record, unsent.id, 'FAILED', now, reason);
    endHop(record, hop, { state: 'FAILED', reason }, now);
  });
}
