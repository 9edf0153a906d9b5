export interface StoreSheetEntry {
  entryKey: string;
  categoryTags: string;
  priceCents: number;
  salePriceCents: number | null;
}

/** What a purchase pays for one unit of the entry. */
export function unitPriceOf(entry: Pick<StoreSheetEntry, 'priceCents' | 'salePriceCents'>): number {
  return entry.salePriceCents ?? entry.priceCents;
}

/** What the CS2 store offers an account, in the currency of its wallet. */
export interface StoreSheetRecord<Entry = StoreSheetEntry> {
  accountId: string;
  version: number;
  currency: number;
  currencyLabel: string;
  observedAt: string;
  /** A sheet that could not be read leaves the entries of the last one that could. */
  parseState: 'PARSED' | 'UNPARSEABLE';
  observationComplete: boolean;
  entries: Entry[];
}

export interface NamedStoreEntry extends StoreSheetEntry {
  defIndex: number | null;
  name: string;
  imageUrl: string | null;
  purchasable: boolean;
  /** Why it cannot be bought. */
  reason: string | null;
}

export type NamedStoreSheet = StoreSheetRecord<NamedStoreEntry>;

const openStorePurchaseStates = [
  'ADMITTED',
  'INITIALISING',
  'AWAITING_APPROVAL',
  'FINALISING',
  'AWAITING_OBSERVATION',
  'CANCELLING',
  'UNRESOLVED',
] as const;

export type StorePurchaseState =
  (typeof openStorePurchaseStates)[number] | 'COMPLETED' | 'CANCELLED' | 'REJECTED';

export function isOpenPurchase({ state }: { state: StorePurchaseState }): boolean {
  return openStorePurchaseStates.some((open) => open === state);
}

export interface StorePurchaseLine {
  entryKey: string;
  defIndex: number;
  quantity: number;
  unitPriceCents: number;
}

export interface StorePurchaseRecord {
  id: string;
  commandId: string;
  accountId: string;
  state: StorePurchaseState;
  currency: number;
  requestedTotalCents: number;
  sheetVersion: number;
  txnId: string | null;
  itemIds: string[];
  createdAt: string;
  updatedAt: string;
  error: string | null;
  /** `observedQuantity` is what the inventory has shown so far. */
  lines: (StorePurchaseLine & { observedQuantity: number })[];
}

export interface StorePurchasesPage {
  accountId: string;
  rows: StorePurchaseRecord[];
  nextCursor: string | null;
  stalePage: boolean;
}
