import { NO_SESSION, SESSION_BACK, SESSION_ENDED } from '#shared/answers/told-apart.ts';
import { SUPERSEDED_REASON } from '#shared/answers/work.ts';
import type { StateTone } from '../lib/words/states.ts';
import { capitalise } from '../lib/words/text.ts';
import {
  isFailedWork,
  isHeldForCooldown,
  isOpenWork,
  isWaitingPriceChange,
  PHONE_LIMIT_CAUSE,
} from '../lib/words/work.ts';
import { venueOfWork } from './destinations.ts';
import type { WorkRow } from './row.ts';
import {
  attemptPhrase,
  failureReason,
  inventoryWaitPhrase,
  priceChangeDeadlinePhrase,
  retryPhrase,
  waitingReason,
} from './words.ts';

/** Work that waits for something its state does not name. */
const TELLS_REASON = [
  'QUEUED',
  'BLOCKED',
  'AWAITING_CONFIRMATION',
  'AWAITING_CANCEL',
  'ACTIVE',
  'ESCROW',
];

/** These say all that there is to say, whatever state the work is in. */
const TELLS_ALL = [NO_SESSION, SESSION_BACK, SESSION_ENDED];

/** Why a row failed or what it waits for. `sharedReason` stands above the rows already. */
export function workCaption(
  row: WorkRow,
  sharedReason: string | null,
  now: number,
): { tone: StateTone; text: string } | null {
  const { commandKind, reason, memberState, attempt } = row;
  if (reason && reason !== sharedReason && isFailedWork(row)) {
    return { tone: 'warn', text: failureReason(reason, row) };
  }
  if (reason && TELLS_ALL.includes(reason)) return { tone: 'warn', text: reason };
  const retry = () => retryPhrase(row, venueOfWork(row), now);
  if (isHeldForCooldown(row) || row.retryCause === PHONE_LIMIT_CAUSE) {
    return { tone: 'accent', text: retry() };
  }
  const dropped = isWaitingPriceChange(row) && priceChangeDeadlinePhrase(row.waitDeadline);
  if (dropped) return { tone: 'accent', text: capitalise(dropped) };
  if (memberState === 'AWAITING_VENUE') {
    return { tone: 'accent', text: inventoryWaitPhrase(row, now) };
  }
  if (memberState === 'RETRYING') return { tone: 'warn', text: retry() };
  if (memberState === 'STOPPED' && reason === SUPERSEDED_REASON) {
    return { tone: 'quiet', text: 'Given up for a later request' };
  }
  // What CSFloat makes of a price that was stopped while it was out is taken back.
  const isTakenBack = commandKind.startsWith('CSFLOAT_') && row.commandState === 'STOPPED';
  const tellsReason =
    TELLS_REASON.includes(memberState) || commandKind === 'ACCOUNT_TRANSFER' || isTakenBack;
  if (reason && tellsReason && isOpenWork(row)) {
    return { tone: 'warn', text: waitingReason(reason) };
  }
  return attempt && attempt > 1 ? { tone: 'quiet', text: attemptPhrase(row) } : null;
}

export function isCountingDown(row: WorkRow): boolean {
  return ['RETRYING', 'AWAITING_VENUE'].includes(row.memberState) || isHeldForCooldown(row);
}
