import { type NamedStoreSheet, unitPriceOf } from '#shared/answers/store.ts';

export const MOST_UNITS = 100;

/** How many of each entry are chosen, by its key. */
export type Quantities = ReadonlyMap<string, number>;

export function quantityOf(typed: string): number {
  return Math.min(MOST_UNITS, Math.max(0, Math.trunc(Number(typed)) || 0));
}

/** What is chosen at the prices shown, and whether it may be bought. */
export function basketOf(
  sheet: NamedStoreSheet | null,
  quantities: Quantities,
  availableCents: number | null,
) {
  const lines = (sheet?.entries ?? [])
    .map((entry) => ({
      entryKey: entry.entryKey,
      quantity: quantities.get(entry.entryKey) ?? 0,
      unitPriceCents: unitPriceOf(entry),
    }))
    .filter(({ quantity }) => quantity > 0);
  const totalCents = lines.reduce((sum, line) => sum + line.unitPriceCents * line.quantity, 0);
  const exceeds = availableCents !== null && totalCents > availableCents;
  const isUsable = sheet?.parseState === 'PARSED' && sheet.observationComplete;
  return { lines, totalCents, exceeds, canBuy: isUsable && totalCents > 0 && !exceeds };
}
