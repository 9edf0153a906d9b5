/** What the window needs of a row of open work to tell how far it is. */
interface WorkState {
  memberState: string;
  actionKind?: string | null;
  retryCause?: string | null;
}

interface WorkTarget {
  accountId: string;
  localId?: string | null;
  stackKey?: string | null;
}

const TERMINAL: ReadonlySet<string> = new Set([
  'COMPLETE',
  'DONE',
  'REJECTED',
  'FAILED',
  'STOPPED',
  'REFUSED',
  'SOLD',
]);

const CONFIRMED_STATES: ReadonlySet<string> = new Set(['COMPLETE', 'DONE']);

const FAILURE_MEMBER_STATES: ReadonlySet<string> = new Set(['REJECTED', 'FAILED', 'REFUSED']);

/** Sent, and now up to Steam, CSFloat, a buyer or the trader's phone. */
export const WAITING_STATES: ReadonlySet<string> = new Set([
  'AWAITING_OBSERVATION',
  'RETRYING',
  'AWAITING_CONFIRMATION',
  'WITHDRAWING',
  'AWAITING_ENDING',
  'AWAITING_VENUE',
  'ACTIVE',
  'ESCROW',
  'AWAITING_DELIVERY',
  'AWAITING_BUYER',
  'AWAITING_CANCEL',
  'AWAITING_VERIFICATION',
]);

/** Steam takes one price change per listing every 5 minutes. */
export const COOLDOWN_CAUSE = 'cooldown';

/** Steam takes no more listings until some are confirmed. */
export const PHONE_LIMIT_CAUSE = 'phone-limit';

export function isOpenWork(row: WorkState): boolean {
  return !TERMINAL.has(row.memberState);
}

export function isCompleteWork(row: WorkState): boolean {
  return CONFIRMED_STATES.has(row.memberState);
}

export function isFailedWork(row: WorkState): boolean {
  return FAILURE_MEMBER_STATES.has(row.memberState);
}

export function isHeldForCooldown(row: WorkState): boolean {
  return row.retryCause === COOLDOWN_CAUSE && isOpenWork(row);
}

/** A lower Steam price that waits for the person's confirmation. */
export function isWaitingPriceChange(row: WorkState): boolean {
  return (
    row.memberState === 'AWAITING_CONFIRMATION' && row.actionKind === 'UPDATE_SELL_LISTING_PRICE'
  );
}

export function busyKeysFromWork(rows: readonly (WorkState & WorkTarget)[]): Set<string> {
  return new Set(rows.filter(isOpenWork).flatMap(keysOf));
}

export function itemIsBusy(keys: ReadonlySet<string>, item: WorkTarget): boolean {
  return keysOf(item).some((key) => keys.has(key));
}

function keysOf({ accountId, localId, stackKey }: WorkTarget): string[] {
  return [localId, stackKey].filter(Boolean).map((id) => `${accountId}:${id}`);
}
