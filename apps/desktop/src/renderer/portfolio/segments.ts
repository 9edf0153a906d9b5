import type { PortfolioValuation } from '#shared/answers/valuation.ts';

/** One part of the holdings, in the base currency. */
export interface HoldingsSegment {
  key: string;
  label: string;
  /** The style token of its colour. */
  variable: string;
  /** Has not cleared yet, and is drawn hatched. */
  pending: boolean;
  cents: number;
}

const WALLET_SEGMENTS = [
  { key: 'steam', label: 'Steam wallet', variable: '--kv-hold-wallet', pending: false },
  { key: 'steamPending', label: 'Steam pending', variable: '--kv-hold-wallet', pending: true },
  { key: 'csfloat', label: 'CSFloat balance', variable: '--kv-hold-csfloat', pending: false },
  { key: 'csfloatPending', label: 'CSFloat pending', variable: '--kv-hold-csfloat', pending: true },
] as const;

export const INVENTORY_SEGMENT = {
  key: 'inventory',
  label: 'Inventory',
  variable: '--kv-hold-inventory',
  pending: false,
};

/** Listings lie inside the inventory and buy orders inside the Steam wallet, so neither is a part. */
export function holdingsSegments(
  inBase: PortfolioValuation['observedInBase'],
  inventoryCents: number | null,
): HoldingsSegment[] {
  const wallets = WALLET_SEGMENTS.map((row) => ({ ...row, cents: inBase[row.key].cents ?? 0 }));
  if (inventoryCents === null) return wallets;
  return [...wallets, { ...INVENTORY_SEGMENT, cents: inventoryCents }];
}

export function totalHoldingsCents(segments: readonly HoldingsSegment[]): number {
  return segments.reduce((total, { cents }) => total + cents, 0);
}

/** In percent. */
export function shareOfTotal(cents: number, total: number): number {
  return total > 0 ? (Math.max(0, cents) / total) * 100 : 0;
}
