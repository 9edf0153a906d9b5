import type { ItemVariantsAnswer } from '#shared/answers/market-data.ts';
import { WEAR_TIER_LIMITS } from '#shared/items/wear.ts';
import type { WearCode } from '../../lib/words/items.ts';

/** The stretch of the float axis that one wear takes: from `lo`, up to but without `hi`. */
export const WEAR_BANDS = WEAR_TIER_LIMITS.map(({ code, label, max }, index) => ({
  code,
  label,
  lo: WEAR_TIER_LIMITS[index - 1]?.max ?? 0,
  hi: Math.min(1, max),
}));

export interface CurveWear {
  code: WearCode;
  /** The market name of the item in this wear. */
  name: string;
  /** The wear of the page's own name. */
  current: boolean;
}

export function wearOfName(name: string): WearCode | null {
  const suffix = /\(([^()]*)\)\s*$/.exec(name)?.[1];
  return WEAR_BANDS.find(({ label }) => label === suffix)?.code ?? null;
}

export function wearAt(float: number): WearCode | null {
  return WEAR_BANDS.find(({ lo, hi }) => lo <= float && float < hi)?.code ?? null;
}

/** The wears whose curves an item's page shows; none for an item without a float. */
export function curveWears(
  name: string,
  item: Pick<ItemVariantsAnswer, 'variants'> | null,
): CurveWear[] {
  const wears = (item?.variants ?? []).flatMap((variant) => {
    const code = WEAR_BANDS.find((band) => band.code === variant.tier)?.code;
    return code ? { code, name: variant.name, current: variant.name === name } : [];
  });
  if (wears.some(({ current }) => current)) return wears;
  const code = wearOfName(name);
  return code ? [{ code, name, current: true }] : [];
}
