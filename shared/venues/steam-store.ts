/** The price sheet of the CS2 in-game store, as the game coordinator sends it. */
export interface StorePriceSheet {
  version: number;
  currencies: Record<string, number>;
  entries: StorePriceSheetEntry[];
}

export interface StorePriceSheetEntry {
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

/** A price sheet arrived, and cannot be decoded. */
export class StoreSheetError extends Error {
  override readonly name = 'StoreSheetError';
  readonly stage: 'lzma' | 'keyvalues' | 'shape';

  constructor(stage: StoreSheetError['stage'], message: string) {
    super(message);
    this.stage = stage;
  }
}

/** What the game coordinator answered to a step of a purchase. Each step tells only some of it. */
export interface StoreAnswer {
  result: number;
  txnId?: string;
  itemIds?: string[];
}
