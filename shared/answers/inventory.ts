import type { Page, PageTotals } from './page.ts';
import type { WorkAuthority } from './work.ts';

/** One page of what accounts hold. */
export interface InventoryPage<Row> extends Page<Row> {
  /**
   * The `itemsRevision` that each account had when the page was read, one after the other. An engine
   * host may not tell them.
   */
  itemsRevisions?: string[];
}

/** A page of single items. */
export interface ItemsPage extends InventoryPage<InventoryRow> {
  /** What is applied to each of them. An engine host may not tell it before it is asked. */
  accessories?: ItemAccessories[];
}

/** One unit, or one stack of units that stand in for one another. */
export interface InventoryRow {
  accountId: string;
  /** The unit's local id; pages are ordered and resumed by it. */
  rowKey: string;
  localId: string;
  unitKind: 'individual' | 'fungible';
  location: 'MAIN' | 'CASKET';
  casketId: string | null;
  quantity: number;
  defIndex: number;
  quality: number;
  paintIndex: number | null;
  paintWear: number | null;
  paintSeed: number | null;
  tradableAfter: string | null;
  tradeProtectedUntil: string | null;
  matchKey: string;
  assetId: string | null;
  steamListed: 0 | 1;
  csfloatListed: 0 | 1;
  /** What Steam Community says of the asset; null when it has not said. */
  marketable: 0 | 1 | null;
  cannotTrade: 0 | 1;
}

interface KindTotals {
  accountId: string;
  matchKey: string;
  defIndex: number;
  paintIndex: number | null;
  quality: number;
  quantity: number;
  /** How many of them lie in the main inventory, in storage units, and on the Steam market. */
  main: number;
  storage: number;
  listed: number;
  minWear: number | null;
  /** 1 only when no unit can be traded. */
  cannotTrade: 0 | 1;
  /** 1 when any unit can be sold on the market; null when Steam has not said of any. */
  anyMarketable: 0 | 1 | null;
}

/** What an account holds of one kind. */
export interface InventoryGroupRow extends KindTotals {
  /** Rows that the units take, a stack counting once. */
  handles: number;
  maxWear: number | null;
}

export function groupTotals(groups: readonly InventoryGroupRow[]): PageTotals {
  return {
    handles: groups.reduce((total, { handles }) => total + handles, 0),
    quantity: groups.reduce((total, { quantity }) => total + quantity, 0),
    groups: groups.length,
    rows: groups.length,
  };
}

/** What an account holds of one kind and wear. */
export interface InventoryPositionRow extends KindTotals {
  wearBand: 0 | 1 | 2 | 3 | 4 | null;
  floats: number[];
  /** Told in place of a match key of what only Steam's market has shown. */
  hashName?: string;
}

export interface InventoryPositions {
  kind: 'positions';
  revision: string;
  rows: InventoryPositionRow[];
  total: { quantity: number; positions: number; groups: number };
  /** What is applied to anything that can be sold, each kind once. Only told of whole accounts. */
  applied?: AppliedAccessory[];
}

export interface StorageUnitRow {
  accountId: string;
  casketId: string;
  /** The storage unit as an item of the account. */
  localId: string | null;
  label: string | null;
  /** What the game coordinator counts in it, and what the desk has seen of it. */
  reportedCount: number;
  knownQuantity: number;
  /** Whether the last read of its contents was complete. */
  complete: boolean;
}

export interface AppliedAccessory {
  kind: 'sticker-slot' | 'charm-slot';
  slot: number;
  kitId: number;
  wear: number | null;
  pattern: number | null;
  highlight: number | null;
  /** The sticker that a charm holds. */
  wrappedKitId: number | null;
}

export interface ItemAccessories {
  localId: string;
  accessories: AppliedAccessory[];
}

/** What a venue called a unit of this kind, its wear included. */
export interface MarketNameTold {
  matchKey: string;
  marketName: string;
  /** Every such unit stays with its owner. */
  neverTrades: 0 | 1;
}

/** How far a storage unit's new name has come, as "storage.rename" answers it. */
export interface RenameAnswer {
  actionId: string;
  outcome: 'SUBMITTED' | 'AMBIGUOUS' | 'DEFINITIVELY_REJECTED';
  /** "DONE" once Steam shows the name. */
  state: string | null;
  /** The name that the unit has now. */
  label: string | null;
}

export interface HoldingAuthority {
  localId: string;
  /** Null for an item that nobody has decided about yet. */
  authority: WorkAuthority | null;
  since: string | null;
  commandId: string | null;
}
