/*
 * Rebuilds a purchase from its command, steps, lines and reservation, and derives one state from
 * them at each read. storePurchase finds the steps by ids that storeHopId composes, then words
 * weighs them, with the reservation's state for a first step that failed. openPurchases goes the
 * other way: it starts from the reservations that still hold money and loads each purchase through
 * storePurchase. Nothing here writes, so a state changes only when the rows beneath it do.
 */
import type { RecordConnection } from '#engine/db/connection.ts';
import { isFinalStep } from '#engine/db/schema/alphabets.ts';
import { sql } from '#engine/db/sql.ts';
import { attemptCount } from '#engine/db/work/attempts.ts';
import { command } from '#engine/db/work/commands.ts';
import { type StepRow, step, stepParams } from '#engine/db/work/steps.ts';
import { type StoreLineRow, storeLines } from '#engine/db/work/store-lines.ts';
import { isOpenPurchase, type StorePurchaseState } from '#shared/answers/store.ts';

// A purchase has no table of its own. It is a command, and its hops say where it stands.

export const storeHopOrdinals = {
  STORE_INIT: 0,
  STORE_APPROVE: 1,
  STORE_FINALIZE: 2,
  STORE_CANCEL: 3,
} as const;

export type StoreHopKind = keyof typeof storeHopOrdinals;

/**
 * The id follows from purchase and kind alone, so a purchase has at most one step of a kind, and
 * openHop can look for it before adding it. Purchase p1 and STORE_INIT give p1:STORE_INIT.
 */
export function storeHopId(purchaseId: string, kind: StoreHopKind): string {
  return `${purchaseId}:${kind}`;
}

/** What the first hop is admitted with. */
export interface PurchaseTerms {
  purchaseId: string;
  currency: number;
  requestedTotalCents: number;
  sheetVersion: number;
  /** The lines in words, for the lists of work. */
  hashName: string;
}

/**
 * A purchase cannot be read without its first step. The others are undefined until they are added.
 */
interface PurchaseHops {
  init: StepRow;
  approve: StepRow | undefined;
  finalize: StepRow | undefined;
  cancel: StepRow | undefined;
}

interface Words {
  state: StorePurchaseState;
  /**
   * The reason of the step that decided the state, or null when that step has none or no step is
   * named.
   */
  error: string | null;
}

export interface StorePurchaseRow extends PurchaseHops, Words {
  id: string;
  accountId: string;
  terms: PurchaseTerms;
  /**
   * The target of the first step. While it is null, reconciliation goes by the init action instead
   * of finalize and cancel.
   */
  txnId: string | null;
  /** What Steam named when it accepted the finalize. */
  itemIds: string[];
  lines: StoreLineRow[];
}

export function storePurchase(record: RecordConnection, id: string): StorePurchaseRow | undefined {
  const hop = (kind: StoreHopKind) => step(record, storeHopId(id, kind));
  const init = hop('STORE_INIT');
  const terms = init && stepParams<PurchaseTerms>(init);
  // An id whose command is of another kind is no purchase, even if steps with fitting ids exist.
  if (!init || !terms || command(record, id)?.kind !== 'STORE_PURCHASE') return undefined;
  const finalize = hop('STORE_FINALIZE');
  const hops = { init, approve: hop('STORE_APPROVE'), finalize, cancel: hop('STORE_CANCEL') };
  return {
    id,
    accountId: init.account_id,
    terms,
    txnId: init.target_id,
    itemIds: (finalize && stepParams<{ itemIds?: string[] }>(finalize)?.itemIds) ?? [],
    lines: storeLines(record, init.id),
    ...hops,
    ...words(hops, reservationState(record, init.account_id, id)),
  };
}

/** The hops that the purchase has, in their order. */
export function hopsOfPurchase({ init, approve, finalize, cancel }: PurchaseHops): StepRow[] {
  // failLastOpenHop searches this list from its end, so the order decides which open step it
  // fails.
  return [init, approve, finalize, cancel].filter((hop) => hop !== undefined);
}

/**
 * The first match wins, so the order of the checks is the rule. A finished finalize outranks any
 * cancel, and an open cancel outranks failures of the other steps. With finalize
 * AWAITING_OBSERVATION and cancel FAILED the state is UNRESOLVED, with the cancel's reason.
 */
function words({ init, approve, finalize, cancel }: PurchaseHops, reservation?: string): Words {
  const told = (state: StorePurchaseState, by?: StepRow) => ({ state, error: by?.reason ?? null });
  // A queued step that carries a reason has met an obstacle, so it is told as UNRESOLVED and not
  // as work about to go out.
  const isHeldUp = ({ state, reason }: StepRow) => state === 'QUEUED' && reason !== null;
  if (finalize?.state === 'DONE') return told('COMPLETED');
  if (cancel?.state === 'DONE') return told('CANCELLED');
  if (cancel && !isFinalStep(cancel)) return told('CANCELLING', cancel);
  // A failed first step counts as REJECTED only once the money is released. With any other
  // reservation state, or no reservation, it stays UNRESOLVED.
  if (init.state === 'FAILED') {
    return told(reservation === 'RELEASED' ? 'REJECTED' : 'UNRESOLVED', init);
  }
  const failed = [cancel, finalize, approve].find((hop) => hop?.state === 'FAILED');
  if (failed) return told('UNRESOLVED', failed);
  if (finalize?.state === 'AWAITING_OBSERVATION') return told('AWAITING_OBSERVATION', finalize);
  if (finalize) return told(isHeldUp(finalize) ? 'UNRESOLVED' : 'FINALISING', finalize);
  // Approved, but the finalize step is not added yet. Reconciliation leaves this state alone.
  if (approve?.state === 'DONE') return told('FINALISING');
  if (approve) return told('AWAITING_APPROVAL', approve);
  if (init.state === 'QUEUED') return told(isHeldUp(init) ? 'UNRESOLVED' : 'ADMITTED', init);
  if (init.state === 'SENT') return told('INITIALISING');
  return told(init.state === 'STOPPED' ? 'CANCELLED' : 'AWAITING_OBSERVATION', init);
}

// A purchase holds its money for as long as it is open, whatever has become of its hops.
const HOLDING_MONEY = sql`
  SELECT ref_id FROM reservation JOIN command ON command.id = ref_id
  WHERE account_id = ? AND ref_kind = 'STORE_PURCHASE'
    AND reservation.state NOT IN ('CONSUMED', 'RELEASED')
  ORDER BY command.created_at, command.id
`;

/**
 * Oldest command first. An id that storePurchase cannot read is dropped, and isOpenPurchase then
 * filters by the derived state, so holding money alone is not enough.
 */
export function openPurchases(record: RecordConnection, accountId: string): StorePurchaseRow[] {
  return record
    .statement<[string], string>(HOLDING_MONEY)
    .pluck()
    .all(accountId)
    .flatMap((id) => storePurchase(record, id) ?? [])
    .filter(isOpenPurchase);
}

/** Whether Steam may have heard of the purchase. */
export function wasPurchaseSent(record: RecordConnection, { init }: PurchaseHops): boolean {
  // An action that is queued but has no attempt yet does not count as sent.
  return init.action_id !== null && attemptCount(record, init.action_id) > 0;
}

const RESERVATION_STATE = sql`
  SELECT state FROM reservation WHERE account_id = ? AND ref_kind = 'STORE_PURCHASE' AND ref_id = ?
`;

function reservationState(record: RecordConnection, accountId: string, id: string) {
  return record.statement<[string, string], string>(RESERVATION_STATE).pluck().get(accountId, id);
}

/**
 * Adds up quantities, not rows: two rows of 1 and 3 give 4. Items outside MAIN are left out, and
 * no match gives 0.
 */
const MAIN_QUANTITY = sql`
  SELECT COALESCE(SUM(quantity), 0) FROM item INDEXED BY item_casket_page
  WHERE account_id = ? AND location = 'MAIN' AND def_index = ?
`;

export function mainQuantityOfDef(
  record: RecordConnection,
  accountId: string,
  defIndex: number,
): number {
  return (
    record.statement<[string, number], number>(MAIN_QUANTITY).pluck().get(accountId, defIndex) ?? 0
  );
}
