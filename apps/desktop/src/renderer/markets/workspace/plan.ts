import { NO_WALLET_TO_SELL } from '#shared/answers/told-apart.ts';
import type { GlyphName } from '../../kit/icon.tsx';
import { listedOnTitle, VENUE_ID, VENUE_NAME, type VenueId } from '../../lib/marketplaces.ts';
import { formatAmount } from '../../lib/money/format.ts';
import { formatCountdown } from '../../work/words.ts';
import type { ListingRow } from '../listings/listing.ts';
import type { HeldSend, WorkspaceEntry } from './entry.ts';
import {
  type CurrentStrategy,
  type ReleaseTo,
  rowListingStrategy,
  type StrategyOption,
  type StrategyView,
  strategyOf,
} from './hand-over.ts';
import { currencyOfRow, priceOf, typedPricing, type Wallets } from './pricing.ts';
import type { WorkspaceRow } from './staged-row.ts';
import { listsOn } from './staging.ts';

/** What a press on the row's send does. */
export type RowPlan =
  /** With `release`, the strategy that the item is under lets it go first. */
  | { kind: 'price'; release: boolean }
  | { kind: 'release'; to: ReleaseTo }
  | { kind: 'assign'; strategy: string }
  | { kind: 'unchanged' }
  | { kind: 'unpriced' }
  /** The item has been listed since it was staged. */
  | { kind: 'listed'; listings: readonly ListingRow[] }
  /** `short`: what its chip says. */
  | { kind: 'blocked'; why: string; short?: string };

// The same objects each time, so that a key typed into one row draws no other row anew.
const PRICE: RowPlan = { kind: 'price', release: false };
const UNCHANGED: RowPlan = { kind: 'unchanged' };
const UNPRICED: RowPlan = { kind: 'unpriced' };
/** The engine may know the wallet a moment before the window does, and would take the price for its money. */
const IN_NO_MONEY: RowPlan = {
  kind: 'blocked',
  short: 'Wallet not read yet',
  why: 'The wallet currency of this account is not known yet, so nobody can tell what this price is in.',
};
/** The listing that was to get another price. */
export const LISTING_GONE: RowPlan = {
  kind: 'blocked',
  short: 'No longer listed',
  why: 'It has been sold or taken off since it was staged, so there is no price to change.',
};
const WITHOUT_WALLET: RowPlan = {
  kind: 'blocked',
  short: 'No Steam wallet',
  why: NO_WALLET_TO_SELL,
};

export interface PlanInput {
  chosen: WorkspaceRow['listingStrategy'];
  current: CurrentStrategy | undefined;
  options: readonly StrategyOption[];
  venue: VenueId;
  /** The typed figure can be listed. */
  priced: boolean;
  /** And it is not what the item is listed at now. */
  changed: boolean;
  buyerCents: number | null;
}

export function planRow(input: PlanInput): RowPlan {
  const { chosen, current, options, venue, priced, changed, buyerCents } = input;
  const id = rowListingStrategy(chosen, current);
  const assigned = current?.assigned ? current : undefined;
  if (id === null) {
    if (changed) return assigned ? { kind: 'price', release: true } : PRICE;
    if (!priced) return UNPRICED;
    return assigned ? { kind: 'release', to: 'none' } : UNCHANGED;
  }
  if (!assigned && id === current?.id) return UNCHANGED;
  if (id === assigned?.fallback?.id) return { kind: 'release', to: 'fallback' };

  const option = options.find((offered) => offered.id === id);
  if (option === undefined) {
    if (id === current?.id) return UNCHANGED;
    return { kind: 'blocked', why: 'Not a listing strategy on offer.' };
  }
  if (!listsOn(option, venue)) {
    return { kind: 'blocked', why: `${option.label} does not list on ${VENUE_NAME[venue]}.` };
  }
  if (option.takesPrice && (!priced || buyerCents === null)) return UNPRICED;
  const stands =
    assigned?.id === id &&
    (assigned.venue ?? venue) === venue &&
    (!option.takesPrice || assigned.buyerCents === buyerCents);
  return stands ? UNCHANGED : { kind: 'assign', strategy: id };
}

export interface PlannedRow {
  row: WorkspaceRow;
  currency: number | null;
  plan: RowPlan;
}

export function planOf(
  row: WorkspaceRow,
  wallets: Wallets,
  view: StrategyView,
  /** What its market leaves to be done, where that has changed since it was staged. */
  overtaken?: RowPlan,
): PlannedRow {
  const currency = currencyOfRow(row, wallets);
  if (overtaken) return { row, currency, plan: overtaken };
  const { isReading, current, options } = strategyOf(row, view);
  if (isReading) {
    return { row, currency, plan: { kind: 'blocked', why: 'Reading its listing strategy.' } };
  }
  const { listCents, quote } = typedPricing(row, currency);
  const plan = planRow({
    chosen: row.listingStrategy,
    current,
    options,
    venue: row.venue,
    priced: listCents !== null,
    changed: priceOf(row, currency) !== null,
    buyerCents: listCents !== null && quote ? quote.buyerCents : null,
  });
  if (currency !== null) return { row, currency, plan };
  const wallet = wallets.find(({ accountId }) => accountId === row.entry.accountId);
  // Told before anybody has typed a hundred prices in vain.
  if (wallet?.lacksWallet && (plan.kind === 'price' || plan.kind === 'unpriced')) {
    return { row, currency, plan: WITHOUT_WALLET };
  }
  return { row, currency, plan: plan.kind === 'price' ? IN_NO_MONEY : plan };
}

export function sends({ kind }: RowPlan): boolean {
  return kind === 'price' || kind === 'release' || kind === 'assign';
}

/** Only a send that carries a price can be held. */
export function heldSendOf({ heldUntil }: WorkspaceEntry, plan: RowPlan): HeldSend | undefined {
  return plan.kind === 'price' ? heldUntil : undefined;
}

export function sendsInLabel(heldUntil: number, now: number): string | null {
  return heldUntil > now ? `Sends in ${formatCountdown(heldUntil - now)}` : null;
}

interface PlanChip {
  icon: GlyphName;
  tone: 'warn' | 'info';
  short: string;
  text: string;
}

/** Says what a press does to the row's strategy. `chosen` is the label of the row's. */
export function chipOfPlan(
  plan: RowPlan,
  current: CurrentStrategy | undefined,
  verb: string,
  chosen: string,
): PlanChip | null {
  const chip = (short: string, text: string): PlanChip => ({
    icon: 'route',
    tone: 'info',
    short,
    text,
  });
  const takes = `${verb} takes it from ${current?.label ?? 'its strategy'}`;
  switch (plan.kind) {
    case 'blocked':
      return {
        icon: 'alert-circle',
        tone: 'warn',
        short: plan.short ?? 'Not sent',
        text: plan.why,
      };
    case 'assign':
      return chip(
        'Hands over',
        `${verb} hands it to ${chosen}, which lists it and keeps it listed from then on. Nothing is listed by hand from here.`,
      );
    case 'release':
      return plan.to === 'fallback'
        ? chip('Back to default', `${takes}, and ${chosen} lists it again.`)
        : chip(
            'Lets go',
            `${takes}. It stays at the price it is listed at, and nothing reprices it.`,
          );
    case 'price':
      return plan.release
        ? chip(
            'Lets go',
            `It is under ${current?.label ?? 'a strategy'}, which lets it go first. Then it is listed at the price typed, and nothing reprices it.`,
          )
        : null;
    case 'listed': {
      const venues = plan.listings.map(({ venue }) => VENUE_ID[venue]);
      const amounts = plan.listings.map(({ buyerPriceCents: cents, currency }) =>
        formatAmount(cents, currency),
      );
      return {
        icon: 'tag',
        tone: 'warn',
        short: listedOnTitle(venues),
        text: `It has been listed since it was staged, at ${amounts.join(' and ')}. Once that listing is taken off, it can be listed from here.`,
      };
    }
    case 'unchanged':
    case 'unpriced':
      return null;
  }
}
