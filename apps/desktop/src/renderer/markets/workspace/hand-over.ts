import type { VenueId } from '../../lib/marketplaces.ts';
import type { WorkspaceEntry } from './entry.ts';
import type { IntentBatch } from './intents.ts';
import type { WorkspaceRow } from './staged-row.ts';

/** An automatic seller that lists an item and keeps repricing it. */
export interface StrategyOption {
  id: string;
  label: string;
  /** Describes it. */
  title: string;
  venues: readonly VenueId[];
  /** It needs a typed price to start from. */
  takesPrice: boolean;
}

/** The strategy that an item is under now. */
export interface CurrentStrategy extends Pick<StrategyOption, 'id' | 'label' | 'title'> {
  /** The item was handed to it; otherwise it lists the item by default. */
  assigned: boolean;
  /** The default one, which takes the item when this one lets it go. */
  fallback: Pick<StrategyOption, 'id' | 'label'> | null;
  /** None where it lists on any. */
  venue: VenueId | null;
  /** The price it was given. */
  buyerCents: number | null;
}

/** What a row's strategy would list it at now. */
export interface StrategyPreview {
  state: 'reading' | 'priced' | 'waiting' | 'failed';
  buyerCents: number | null;
  receiveCents: number | null;
  currency: number | null;
  why: string;
}

/** Its maps and its set go by the keys of rows. */
export interface StrategyView {
  /** None until they are read. */
  options: readonly StrategyOption[] | null;
  current: ReadonlyMap<string, CurrentStrategy>;
  reading: ReadonlySet<string>;
  previews: ReadonlyMap<string, StrategyPreview>;
  error: string | null;
}

export interface ViewedRow extends Pick<WorkspaceRow, 'key' | 'entry' | 'venue'> {
  chosen: WorkspaceRow['listingStrategy'];
}

interface AssignedItem extends Pick<WorkspaceRow, 'entry' | 'venue'> {
  strategy: string;
  /** Given where the strategy takes a price. */
  buyerCents: number | null;
}

/** After "none" nothing lists the item; after "fallback" its default strategy does. */
export type ReleaseTo = 'none' | 'fallback';

/** What an extension brings that offers listing strategies. */
export interface ListingStrategyExtension {
  useView(rows: readonly ViewedRow[], open: boolean): StrategyView;
  release(entries: readonly WorkspaceEntry[], to: ReleaseTo): Promise<unknown>;
  assign(items: readonly AssignedItem[]): IntentBatch[];
}

/** The kind of a send that changes an item's strategy, and no price. */
export const LISTING_STRATEGY_KIND = 'LISTING_STRATEGY';

export const NO_STRATEGY_VIEW: StrategyView = {
  options: null,
  current: new Map(),
  reading: new Set(),
  previews: new Map(),
  error: null,
};

/** The id of the strategy that a row stands under; null for none. */
export function rowListingStrategy(
  chosen: WorkspaceRow['listingStrategy'],
  current: CurrentStrategy | undefined,
): string | null {
  return chosen === undefined ? (current?.id ?? null) : chosen;
}

function labelOfStrategy(
  id: string | null,
  options: readonly StrategyOption[],
  current: CurrentStrategy | undefined,
): string {
  if (id === null) return 'None';
  return [...options, current, current?.fallback].find((known) => known?.id === id)?.label ?? id;
}

/** What the view says of one row. */
export interface RowStrategy {
  id: string | null;
  label: string;
  options: readonly StrategyOption[];
  option: StrategyOption | undefined;
  current: CurrentStrategy | undefined;
  preview: StrategyPreview | undefined;
  /** The row has chosen nothing, and what it is under is not known yet. */
  isReading: boolean;
  /** No typed price counts for the row. */
  setsPrice: boolean;
}

export function strategyOf(
  { key, listingStrategy: chosen }: WorkspaceRow,
  view: StrategyView,
): RowStrategy {
  const options = view.options ?? [];
  const current = view.current.get(key);
  const id = rowListingStrategy(chosen, current);
  const option = options.find((offered) => offered.id === id);
  return {
    id,
    label: labelOfStrategy(id, options, current),
    options,
    option,
    current,
    preview: view.previews.get(key),
    isReading: chosen === undefined && view.reading.has(key),
    setsPrice: id !== null && !option?.takesPrice,
  };
}
