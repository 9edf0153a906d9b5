import { isOrderOnPhone, unheardPost } from '#engine/db/confirmations/waits.ts';
import type { RecordConnection } from '#engine/db/connection.ts';
import { isFinalStep } from '#engine/db/schema/alphabets.ts';
import {
  type ActionRow,
  actionOfHop,
  inFlightActions,
  isProvenAbsent,
  isUnresolved,
} from './actions.ts';
import { type AttemptRow, latestAttempt } from './attempts.ts';
import { marketShowsBy } from './evidence.ts';
import type { StepRow } from './steps.ts';

/**
 * Whether nothing of an unfinished change is at its venue: it was never sent, or nothing came of that
 * and it would go out again. It can be taken back. `retryAfter` is what its last attempt says.
 */
export function isUnsent(
  { state, resolution }: Pick<ActionRow, 'state' | 'resolution'>,
  retryAfter: string | null,
): boolean {
  switch (state) {
    case 'READY':
      // A buy order that waits for the phone, too: only the next post after it was confirmed places it.
      return true;
    case 'RUNNING':
    case 'DONE':
      return false;
    case 'AWAITING_OBSERVATION':
    case 'FAILED':
      // The venue said "not now". What it is seen to have all the same has a resolution.
      return retryAfter !== null && resolution === null;
  }
}

/**
 * Whether Steam may still act on the last send of a delisting though a look has shown the listing since.
 * It goes out again at once, as a second one does no harm.
 */
export function isDelistUnheard(record: RecordConnection, action: ActionRow): boolean {
  return (
    action.kind === 'REMOVE_SELL_LISTING' &&
    isProvenAbsent(action) &&
    latestAttempt(record, action.id) !== undefined &&
    record.now() < marketShowsBy(record, action)
  );
}

export function isActionUnsent(record: RecordConnection, action: ActionRow): boolean {
  if (isOrderOnPhone(action)) return unheardPost(record, action) === null;
  if (isDelistUnheard(record, action)) return false;
  return isUnsent(action, latestAttempt(record, action.id)?.retry_after ?? null);
}

/** The change that is out for an item or another thing: its venue may have made it, and nobody knows yet. */
export function changeOut(
  record: RecordConnection,
  accountId: string,
  resourceKey: string,
): ActionRow | undefined {
  return inFlightActions(record, accountId, resourceKey).find(
    (sent) => isUnresolved(sent) && !isActionUnsent(record, sent),
  );
}

/** Whether stopping a hop now keeps what it is for from being done. */
export function isHopUnsent(record: RecordConnection, hop: StepRow): boolean {
  // An offer of its own stands. One that it only answers is its target.
  const hasOffer = hop.offer_id !== null && hop.offer_id !== hop.target_id;
  if (isFinalStep(hop) || hasOffer) return false;
  if (hop.action_id !== null) {
    // Of one that a spoilt page has lost, nobody knows whether it was sent.
    const carried = actionOfHop(record, hop);
    return carried !== undefined && isActionUnsent(record, carried);
  }
  // An item that CSFloat has yet to show is not for sale there either.
  return hop.state === 'QUEUED' || hop.kind === 'CSFLOAT_AWAIT_VENUE';
}

/** What Steam is asked for again where it turns out not to have done it. */
const STEAM_REQUESTS: readonly (string | null)[] = [
  'CREATE_SELL_LISTING',
  'UPDATE_SELL_LISTING_PRICE',
  'CREATE_BUY_ORDER',
];

/**
 * Whether Steam may or may not have made a listing, a price or a buy order, as its answer told nothing. If
 * it has not, the request would go out again, and a stop keeps it from that.
 */
export function isRequestUnanswered(
  kind: string | null,
  { state, resolution }: Pick<ActionRow, 'state' | 'resolution'>,
  outcome: AttemptRow['outcome'],
): boolean {
  const isOpen = state === 'RUNNING' || (state === 'AWAITING_OBSERVATION' && resolution === null);
  return STEAM_REQUESTS.includes(kind) && isOpen && outcome !== 'SUBMITTED';
}

export function isHopUnanswered(record: RecordConnection, hop: StepRow): boolean {
  const carried = isFinalStep(hop) ? undefined : actionOfHop(record, hop);
  if (carried === undefined) return false;
  const outcome = latestAttempt(record, carried.id)?.outcome ?? null;
  return isOrderOnPhone(carried) || isRequestUnanswered(carried.kind, carried, outcome);
}
