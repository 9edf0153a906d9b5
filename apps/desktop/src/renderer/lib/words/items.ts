import { WEAR_TIER_LIMITS } from '#shared/items/wear.ts';

export type WearCode = (typeof WEAR_TIER_LIMITS)[number]['code'];

/** The style variable that holds a wear's colour in every theme. */
export function wearVariable(code: WearCode): string {
  return `--wear-${code.toLowerCase()}`;
}

const TIERS = WEAR_TIER_LIMITS.map((tier) => ({ ...tier, variable: wearVariable(tier.code) }));

type WearTier = (typeof TIERS)[number];

export function wearTier(float: number | null | undefined): WearTier | null {
  if (float === null || float === undefined) return null;
  return TIERS.find((tier) => float < tier.max) ?? null;
}

const WEAR = new RegExp(` \\((${TIERS.map(({ label }) => label).join('|')})\\)`);

/** The name of a skin, where its wear is told beside it or differs from copy to copy. */
export function withoutWear(name: string): string {
  return name.replace(WEAR, '');
}

export function formatFloat(float: number | null | undefined): string {
  return float === null || float === undefined ? '—' : float.toFixed(5);
}

export function qualityLabel(quality: number | null | undefined): string | null {
  if (quality === 9) return 'StatTrak™';
  return quality === 12 ? 'Souvenir' : null;
}

interface FloatRange {
  minFloat?: number | null;
  maxFloat?: number | null;
}

/** Where a float stands within its skin's own range, from 0 to 1. */
export function realToNorm(float: number | null | undefined, range: FloatRange): number | null {
  const span = spanOf(range);
  if (span === null || typeof float !== 'number' || Number.isNaN(float)) return null;
  return Math.min(1, Math.max(0, (float - (range.minFloat ?? 0)) / span));
}

function spanOf({ minFloat, maxFloat }: FloatRange): number | null {
  if (typeof minFloat !== 'number' || typeof maxFloat !== 'number') return null;
  const span = maxFloat - minFloat;
  return span > 0 ? span : null;
}
