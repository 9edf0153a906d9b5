import { CSFLOAT_CURRENCY, currencyOf } from '#shared/money/currencies.ts';
import { withItemNamed } from '../inventory/named-items.ts';
import { VENUE_NAME, type VenueId } from '../lib/marketplaces.ts';
import { formatAmount } from '../lib/money/format.ts';
import { formatClock, withTimesInZone } from '../lib/time/format.ts';
import { reasonText } from '../lib/words/reasons.ts';
import { type LabelEntry, stateLabel } from '../lib/words/states.ts';
import { capitalise, formatCount } from '../lib/words/text.ts';
import {
  COOLDOWN_CAUSE,
  isHeldForCooldown,
  isWaitingPriceChange,
  PHONE_LIMIT_CAUSE,
} from '../lib/words/work.ts';
import type { WorkRow } from './row.ts';

const COMPLETED: LabelEntry = { label: 'Completed', tone: 'positive', icon: 'check-circle' };
const REFUSED: LabelEntry = { label: 'Refused', tone: 'negative', icon: 'ban' };

const WORK_STATE: Readonly<Record<string, LabelEntry>> = {
  UNSUBMITTED: { label: 'Waiting to submit', tone: 'quiet', icon: 'hourglass' },
  SUBMITTING: { label: 'Submitting', tone: 'accent', icon: 'loader' },
  REFUSED,
  QUEUED: { label: 'Queued', tone: 'quiet', icon: 'hourglass' },
  RUNNING: { label: 'Sending', tone: 'accent', icon: 'loader' },
  AWAITING_OBSERVATION: {
    label: 'Sent, waiting for Steam to show it',
    tone: 'accent',
    icon: 'eye',
  },
  AWAITING_CONFIRMATION: {
    label: 'On Steam, waiting for your phone confirmation',
    tone: 'accent',
    icon: 'smartphone',
  },
  WITHDRAWING: {
    label: 'Being cancelled; decline it if it is on your phone',
    tone: 'warn',
    icon: 'undo',
  },
  AWAITING_ENDING: {
    label: 'No longer on Steam, whose history will say why',
    tone: 'accent',
    icon: 'eye',
  },
  RETRIEVING: { label: 'Retrieving from storage', tone: 'accent', icon: 'archive' },
  AWAITING_VENUE: {
    label: 'Waiting for CSFloat to show the item in its inventory',
    tone: 'accent',
    icon: 'eye',
  },
  ACTIVE: { label: 'On Steam, waiting for the other account', tone: 'accent', icon: 'send' },
  ESCROW: { label: 'Accepted, held by Steam', tone: 'accent', icon: 'lock' },
  AWAITING_DELIVERY: {
    label: 'Accepted, waiting for both inventories',
    tone: 'accent',
    icon: 'eye',
  },
  AWAITING_BUYER: { label: 'On Steam, waiting for the buyer', tone: 'accent', icon: 'send' },
  AWAITING_CANCEL: {
    label: 'Waiting for CSFloat to cancel the sale',
    tone: 'quiet',
    icon: 'undo',
  },
  AWAITING_VERIFICATION: {
    label: 'Accepted, waiting for CSFloat to verify',
    tone: 'accent',
    icon: 'eye',
  },
  COMPLETE: COMPLETED,
  DONE: COMPLETED,
  REJECTED: REFUSED,
  FAILED: { label: 'Failed', tone: 'negative', icon: 'x-circle' },
  BLOCKED: { label: 'Needs you', tone: 'negative', icon: 'ban' },
  STOPPED: { label: 'Stopped', tone: 'quiet', icon: 'pause' },
  SOLD: { label: 'Sold meanwhile', tone: 'warn', icon: 'coins' },
  RETRYING: { label: 'Trying again', tone: 'warn', icon: 'refresh' },
};

const COOLDOWN_HELD: LabelEntry = {
  label: 'Held until Steam allows a price change',
  tone: 'accent',
  icon: 'clock',
};

/** What these states read for an account whose confirmations Steam sends by e-mail. */
const BY_EMAIL: Readonly<Record<string, LabelEntry>> = {
  AWAITING_CONFIRMATION: {
    label: 'On Steam, waiting for you to confirm by e-mail',
    tone: 'accent',
    icon: 'mail',
  },
  WITHDRAWING: { label: 'Being cancelled; ignore any e-mail about it', tone: 'warn', icon: 'undo' },
};

/** True also where it was declined, of which Steam tells nobody. */
const PRICE_AWAITING_CONFIRMATION: LabelEntry = {
  label: 'The price changes once you confirm it',
  tone: 'accent',
  icon: 'shield-check',
};

export function workStateLabel(
  code: string | null | undefined,
  venue: VenueId | undefined,
  row?: Pick<WorkRow, 'retryCause' | 'actionKind' | 'confirmBy'>,
): LabelEntry {
  if (code) {
    const state = { ...row, memberState: code };
    if (isHeldForCooldown(state)) return COOLDOWN_HELD;
    if (isWaitingPriceChange(state)) return PRICE_AWAITING_CONFIRMATION;
    const byEmail = row?.confirmBy === 'email' && BY_EMAIL[code];
    if (byEmail) return byEmail;
  }
  const entry = stateLabel(WORK_STATE, code);
  // Whatever is sold where, Steam alone asks the phone.
  if (code === 'AWAITING_CONFIRMATION') return entry;
  return { ...entry, label: entry.label.replace('Steam', VENUE_NAME[venue ?? 'steam']) };
}

/** These go out within seconds. */
const FEW_AHEAD = 5;

/** How many changes Steam is asked for before a queued one that waits for nothing else. */
export function placePhrase({
  ahead = 0,
  reason,
  retryCause,
}: Pick<WorkRow, 'ahead' | 'reason' | 'retryCause'>): string | null {
  const isNext = reason !== null || retryCause || ahead < FEW_AHEAD;
  return isNext ? null : `${formatCount(ahead)} before it`;
}

/** "1:05"; the minutes are never folded into hours. */
export function formatCountdown(ms: number): string {
  const seconds = Math.max(0, Math.ceil(ms / 1000));
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`;
}

/** The countdown to the row's next try; null once that is due, or where none is named. */
function timeLeft({ retryAt }: Pick<WorkRow, 'retryAt'>, now: number): string | null {
  const leftMs = Date.parse(retryAt ?? '') - now;
  return leftMs > 0 ? formatCountdown(leftMs) : null;
}

export function retryPhrase(
  row: Pick<WorkRow, 'retryAt' | 'retryCause' | 'attempt' | 'attemptLimit' | 'actionKind'> &
    Partial<Pick<WorkRow, 'commandKind' | 'reason'>>,
  venue: VenueId = 'steam',
  now = Date.now(),
): string {
  if (row.retryCause === COOLDOWN_CAUSE) return cooldownPhrase(row, now);
  if (row.retryCause === PHONE_LIMIT_CAUSE) {
    return 'Confirm the listings that wait for you; Steam takes no more until then';
  }
  const left = timeLeft(row, now);
  const when = left ? `trying again in ${left}` : 'sending again';
  const count = row.attempt && row.attemptLimit ? ` · ${attemptPhrase(row)}` : '';
  // Steam puts an offer off for more than one reason.
  const isTold = row.commandKind === 'ACCOUNT_TRANSFER' && row.reason;
  const why = isTold ? waitingReason(isTold) : `${VENUE_NAME[venue]} ${whyAgain(row)}`;
  return `${why} · ${when}${count}`;
}

function whyAgain({ retryCause, actionKind }: Pick<WorkRow, 'retryCause' | 'actionKind'>): string {
  if (retryCause === 'rate-limit') return 'asked to slow down';
  if (retryCause === 'put-off') return 'put it off';
  // What is to come into being was never shown.
  return /CREATE|SEND/.test(actionKind ?? '') ? 'did not take it' : 'still shows it';
}

/** A send that was refused for its rate is tried without a limit. */
export function attemptPhrase(row: Pick<WorkRow, 'attempt' | 'attemptLimit'>): string {
  return `attempt ${row.attempt}${row.attemptLimit ? ` of ${row.attemptLimit}` : ''}`;
}

function cooldownPhrase(row: Pick<WorkRow, 'retryAt'>, now: number): string {
  const left = timeLeft(row, now);
  const when = left ? `${left} · "Delist" takes the old price off at once` : 'sending now';
  return `Steam's 5-minute price-change cooldown · ${when}`;
}

export function inventoryWaitPhrase(
  row: Pick<WorkRow, 'retryAt' | 'waitDeadline' | 'readsPausedUntil'>,
  now = Date.now(),
): string {
  const left = timeLeft(row, now);
  return [
    left ? `Trying again in ${left}` : 'Trying again now',
    row.waitDeadline && `gives up at ${formatClock(row.waitDeadline)}`,
    row.readsPausedUntil &&
      `CSFloat inventory reads paused until ${formatClock(row.readsPausedUntil)} (daily limit); still trying`,
  ]
    .filter(Boolean)
    .join(' · ');
}

export function priceChangeDeadlinePhrase(deadline: string | null | undefined): string | null {
  if (!deadline || Number.isNaN(Date.parse(deadline))) return null;
  return `dropped at ${formatClock(deadline)} if not confirmed`;
}

/** The row's price with what it means, or null where its currency is not known. */
export function workFigure(
  row: Pick<WorkRow, 'commandKind' | 'priceReceiveCents' | 'currency' | 'outbox'>,
  venue: VenueId | undefined,
  walletCurrency: number | null,
): string | null {
  const onSteam = row.currency ?? walletCurrency;
  const ofVenue = venue && { csfloat: CSFLOAT_CURRENCY, steam: onSteam }[venue];
  const currency = row.outbox ? row.currency : ofVenue;
  if (row.priceReceiveCents === null || currencyOf(currency) === null) return null;
  const amount = formatAmount(row.priceReceiveCents, currency);
  if (row.outbox) return `you receive ${amount}`;
  if (row.commandKind.includes('BUY_ORDER')) return `up to ${amount}`;
  return row.commandKind.startsWith('CSFLOAT_') ? `buyer pays ${amount}` : `you receive ${amount}`;
}

const OLD_PRICE_STANDS =
  'The old price stands. To sell at another, take the item off the market and list it anew.';
/** What the engine says in sentences of a price that Steam did not take. */
const PRICE_NOT_TAKEN =
  /^(Asked for on|Steam (refused the price change|did not change the price|still shows the listing at its old price))/;

const PRICE_CHANGE_FAILURE: ReadonlyMap<string, string> = new Map([
  ['price-edit-unavailable', `Steam would not change this listing's price. ${OLD_PRICE_STANDS}`],
  [
    'price-over-wallet-limit',
    `Steam refused the price: the sale could take your wallet over its limit. ${OLD_PRICE_STANDS}`,
  ],
  ['price-change-unavailable', `Steam says that this price cannot be changed. ${OLD_PRICE_STANDS}`],
  ['not-confirmed', 'The lower price was not confirmed in time. Nothing changed.'],
  ['unanswered', `Steam did not take the new price. ${OLD_PRICE_STANDS}`],
  [
    'withdrawal-unheard',
    'The old price stands, but the lower one may still wait for your confirmation: decline it in the Steam app, or ignore the e-mail. To sell at another price, take the item off the market and list it anew.',
  ],
  [
    'withdrawn-too-late',
    'The cancel came too late: the item is for sale at the new price. Change the price or remove the listing.',
  ],
  ['sold-at-withdrawn-price', 'The cancel came too late: the item sold at the new price.'],
]);

const PRICE_CHANGE_ACTIONS = ['UPDATE_SELL_LISTING_PRICE', 'DISCARD_SELL_LISTING_PRICE_CHANGE'];

/** Why a row failed. It may be for another one of the command's members, which is named then. */
export function failureReason(
  reason: string,
  row: WorkRow,
  members: readonly WorkRow[] = [row],
): string {
  const { commandKind, actionKind } = row;
  const isPriceChange =
    commandKind === 'REPRICE' || PRICE_CHANGE_ACTIONS.includes(actionKind ?? '');
  const sentence = (isPriceChange && PRICE_CHANGE_FAILURE.get(reason)) || reasonText(reason);
  const isNotTaken = isPriceChange && PRICE_NOT_TAKEN.test(reason);
  const closing = isNotTaken ? `. ${OLD_PRICE_STANDS}` : '';
  return withItemNamed(withTimesInZone(`${sentence}${closing}`), members);
}

/** What keeps work from beginning, as a sentence. */
export function waitingReason(reason: string): string {
  return capitalise(withTimesInZone(reasonText(reason)));
}
