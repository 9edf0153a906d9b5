import type { CsfloatItemClass, Named } from './catalogue.ts';
import type { BookRow, OrderConstraint } from './orders.ts';
import type {
  CsfloatTradeMatch,
  TradeEntryDetail,
  TradeItemGroup,
  TradeListRow,
} from './trades.ts';

// Rows that hold more than one item, as the window receives them. A row of one item is its
// engine's row as `Named`, such as `Named<ListingRow>`.

export type NamedTrade = Omit<Named<TradeListRow>, 'second'> & {
  second: Named<NonNullable<TradeListRow['second']>> | null;
};

export type NamedTradeDetail = Omit<Named<TradeEntryDetail>, 'groups' | 'csfloat'> & {
  groups: Named<TradeItemGroup>[];
  csfloat: Named<CsfloatTradeMatch>[];
};

export interface AccessoryName {
  /** None while the catalogue does not know it. */
  name: string | null;
  imageUrl: string | null;
}

export type NamedConstraint =
  | Exclude<OrderConstraint, { kind: 'stickers' | 'charms' }>
  | { kind: 'stickers'; stickers: ({ stickerId: number; slot: number | null } & AccessoryName)[] }
  | { kind: 'charms'; charms: ({ charmId: number } & AccessoryName)[] };

export type NamedBuyOrder = Omit<BookRow, 'filters' | 'editPending'> & {
  imageUrl: string | null;
  /** None when the catalogue does not know the item. */
  csfloatItem: CsfloatItemClass | null;
  filters: NamedConstraint[] | null;
  editPending:
    | (Omit<NonNullable<BookRow['editPending']>, 'filters'> & { filters: NamedConstraint[] | null })
    | null;
  /** Whether the filter of the request means the order; absent without a filter. */
  matches?: boolean;
};
