import type { AccessoryFields } from '#shared/answers/accessories.ts';
import type { Named } from '#shared/answers/catalogue.ts';
import type {
  ListingRow as EngineListing,
  ListingVenue,
  PendingPriceChange,
} from '#shared/answers/listings.ts';
import type { GlyphName } from '../../kit/icon.tsx';
import { engine } from '../../lib/engine.ts';
import { formatAmount } from '../../lib/money/format.ts';
import {
  CSFLOAT_STATE,
  type LabelEntry,
  LISTING_STATUS,
  stateLabel,
} from '../../lib/words/states.ts';
import { formatCountdown } from '../../work/words.ts';

/** An open listing on either venue, named and pictured. */
export type ListingRow = Named<EngineListing> & Partial<AccessoryFields>;

const LISTING_SURFACES = ['steam-market', 'steam-wallet', 'csfloat-stall', 'csfloat-listing'];

/** What the window can do to a listing on each venue. */
const LISTING_VENUE_SUPPORT: Record<ListingVenue, { reprice: boolean; delist: boolean }> = {
  STEAM: { reprice: true, delist: true },
  CSFLOAT: { reprice: true, delist: true },
};

export const NOT_YET_LISTED = 'not on the market yet, waiting for its own confirmation';
const WAITING_FOR_PHONE =
  'Waiting for you to confirm in the Steam Mobile app. Until then it is not on the market.';
const WAITING_FOR_LINK =
  'Waiting for you to open the link that Steam e-mailed you. Until then it is not on the market.';
const UNWANTED = 'it would be for sale though you took it back, or in other money than you meant.';
const TO_BE_DONE: Readonly<Record<string, string>> = {
  CONFIRM_BY_EMAIL: WAITING_FOR_LINK,
  TO_DECLINE: `Decline it in the Steam Mobile app: ${UNWANTED}`,
  TO_IGNORE_BY_EMAIL: `Do not open the link that Steam e-mailed you: ${UNWANTED}`,
};
const NOT_ACTIVE = 'not an active CSFloat listing';
const BY_BIDDERS = 'an auction, which is changed and ended on CSFloat';
const ITEM_GONE: LabelEntry = {
  label: 'This item is gone; take it off CSFloat',
  tone: 'negative',
  icon: 'alert-triangle',
};
const HIDDEN: Readonly<Record<'away' | 'private', LabelEntry>> = {
  away: { label: 'Away: no buyer sees it', tone: 'warn', icon: 'eye-off' },
  private: { label: 'Private: no buyer sees it', tone: 'warn', icon: 'eye-off' },
};
const AUCTION: LabelEntry = { label: 'Auction', tone: 'accent', icon: 'coins' };

/** Follows the notices after which listings of these accounts may read differently. */
export function onListingsChange(accountIds: readonly string[], listener: () => void): () => void {
  return engine.subscribeToChanges(({ accountId, surfaces }) => {
    const isWalked = surfaces.some((surface) => LISTING_SURFACES.includes(surface));
    if (surfaces.includes('catalogue') || (isWalked && accountIds.includes(accountId))) listener();
  });
}

export function listingKey({ accountId, venue, listingId }: ListingRow): string {
  return `${accountId}:${venue}:${listingId}`;
}

export function listingTitle({ unresolved, name, hashName }: ListingRow): string {
  return (unresolved || !name ? hashName : name) || name;
}

export function listingState(venue: ListingVenue, state: string | null): LabelEntry {
  return stateLabel(venue === 'STEAM' ? LISTING_STATUS : CSFLOAT_STATE, state);
}

/** What the listing's row says of it: its state, unless that would hide what matters more. */
export function standingOf(row: ListingRow): LabelEntry {
  const { venue, state, isItemGone, isAuction, hiddenBy } = row;
  if (isItemGone) return ITEM_GONE;
  if (hiddenBy && state === 'listed') return HIDDEN[hiddenBy];
  return isAuction && state === 'listed' ? AUCTION : listingState(venue, state);
}

/** Taken off, though its venue may go on showing it for a while. */
const TAKEN_OFF: ReadonlySet<string | null> = new Set([
  'TO_DECLINE',
  'TO_IGNORE_BY_EMAIL',
  'delisted',
  'cancelled',
  'refunded',
]);

/** Whether nothing else can be done with its item on a market. */
export function holdsItem({ state }: Pick<ListingRow, 'state'>): boolean {
  return !TAKEN_OFF.has(state);
}

export function notYetListed(row: ListingRow): boolean {
  return row.venue === 'STEAM' && row.awaitingConfirmation === 1;
}

/** What its seller is to do, and where, about a listing that is not yet on the market. */
export function toBeDone({ state }: Pick<ListingRow, 'state'>): { icon: GlyphName; title: string } {
  const { icon = 'smartphone' } = listingState('STEAM', state);
  return { icon, title: TO_BE_DONE[state ?? ''] ?? WAITING_FOR_PHONE };
}

function csfloatBlocked({ state, isAuction }: ListingRow): string | null {
  if (state !== 'listed') return NOT_ACTIVE;
  return isAuction ? BY_BIDDERS : null;
}

/** Why the price cannot be changed from here, as a clause that follows a lead-in. */
export function repriceBlocked(row: ListingRow): string | null {
  if (!LISTING_VENUE_SUPPORT[row.venue].reprice)
    return 'on a marketplace that cannot change a price';
  if (row.isItemGone) return 'its item is gone';
  if (row.venue === 'CSFLOAT') return csfloatBlocked(row);
  if (notYetListed(row)) return NOT_YET_LISTED;
  if (!row.localId) return 'not matched to an item this app holds';
  return row.pendingPriceChange ? 'waiting for the confirmation of a lower price' : null;
}

export function delistBlocked(row: ListingRow): string | null {
  if (!LISTING_VENUE_SUPPORT[row.venue].delist) {
    return 'on a marketplace that cannot be delisted from here';
  }
  return row.venue === 'CSFLOAT' ? csfloatBlocked(row) : null;
}

export function pendingPriceChangeOf(row: ListingRow): PendingPriceChange | null {
  return row.venue === 'STEAM' && !notYetListed(row) ? row.pendingPriceChange : null;
}

export function repriceReadyAtOf(row: ListingRow): number | null {
  const readyAt = row.venue === 'STEAM' ? Date.parse(row.repriceReadyAt ?? '') : Number.NaN;
  return Number.isNaN(readyAt) ? null : readyAt;
}

export type RepriceState =
  | { kind: 'unavailable'; why: string }
  | ({ kind: 'awaiting-confirmation' } & PendingPriceChange)
  | { kind: 'cooling-down'; leftMs: number; readyAt: number }
  | { kind: 'ready' };

export function repriceState(row: ListingRow, now: number): RepriceState {
  const pending = pendingPriceChangeOf(row);
  if (pending) return { kind: 'awaiting-confirmation', ...pending };
  const why = repriceBlocked(row);
  if (why) return { kind: 'unavailable', why };
  const readyAt = repriceReadyAtOf(row);
  return readyAt !== null && readyAt > now
    ? { kind: 'cooling-down', leftMs: readyAt - now, readyAt }
    : { kind: 'ready' };
}

export const PRICE_ASKED = 'New price on its way';

export const CONFIRM_ICON = { email: 'mail', phone: 'smartphone' } as const;

export function pendingTitle(row: ListingRow, pending: PendingPriceChange): string {
  const asked = formatAmount(pending.buyerCents, row.currency);
  const current = formatAmount(row.buyerPriceCents, row.currency);
  if (pending.isTakenBack) {
    const how = pending.confirmBy === 'email' ? 'ignore the e-mail' : 'decline it on your phone';
    return `The price change to ${asked} is being cancelled; ${how}. Still listed at ${current}.`;
  }
  // True also where it was declined, of which Steam tells nobody.
  const where = pending.confirmBy === 'email' ? 'by e-mail' : 'on your phone';
  return `Still listed at ${current}. The price changes to ${asked} once you confirm it ${where}.`;
}

export function pendingSubLine({ confirmBy, isTakenBack }: PendingPriceChange): string {
  if (isTakenBack) return confirmBy === 'email' ? 'Ignore the e-mail' : 'Decline price on phone';
  return confirmBy === 'email' ? 'Confirm price by e-mail' : 'Confirm price on phone';
}

export function cooldownLine(leftMs: number): string {
  return `Price change available in ${formatCountdown(leftMs)}`;
}

export function cooldownTip(leftMs: number): string {
  return `Steam allows a price change on this listing in ${formatCountdown(leftMs)}.`;
}
