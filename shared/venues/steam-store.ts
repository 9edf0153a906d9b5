/** The price sheet of the CS2 in-game store, as the game coordinator sends it. */
interface StorePriceSheet {
  version: number;
  currencies: Record<string, number>;
  entries: StorePriceSheetEntry[];
}

interface StorePriceSheetEntry {
  key: string;
  itemLink: string;
  categoryTags: string;
  /** Cents by currency code. */
  prices: Record<string, number>;
  salePrices?: Record<string, number>;
}

export type PriceSheetAnswer =
  | { kind: 'sheet'; sheet: StorePriceSheet; currency: number; observedAt: string }
  | { kind: 'not-modified'; version: number; currency: number; observedAt: string };

export interface StorePurchaseRequest {
  language: number;
  currency: number;
  lines: { itemDefId: number; quantity: number; costInLocalCurrencyCents: number }[];
}
