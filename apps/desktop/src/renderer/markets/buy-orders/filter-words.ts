import type { AccessoryChoice, CsfloatItemClass } from '#shared/answers/catalogue.ts';
import type { AccessoryName, NamedConstraint } from '#shared/answers/named.ts';
import { wearTier } from '../../lib/words/items.ts';

/** The filters that can be changed on CSFloat, in the order in which they are shown. */
export const FILTER_FIELDS = ['float', 'pattern', 'stickers', 'charms', 'charm-pattern'] as const;

export type FilterField = (typeof FILTER_FIELDS)[number];

const CSFLOAT_FILTERS_BY_ITEM: Partial<Record<CsfloatItemClass, readonly FilterField[]>> = {
  gun: ['float', 'pattern', 'stickers', 'charms'],
  knife: ['float', 'pattern'],
  gloves: ['float', 'pattern'],
  agent: ['stickers'],
  'souvenir-package': ['stickers'],
  charm: ['charm-pattern'],
};

/** What this kind of item takes, and whatever the order carries already, so that it can go. */
export function filterFieldsFor(
  item: CsfloatItemClass | null,
  held: ReadonlySet<NamedConstraint['kind']>,
): FilterField[] {
  return FILTER_FIELDS.filter(
    (kind) => item === null || held.has(kind) || CSFLOAT_FILTERS_BY_ITEM[item]?.includes(kind),
  );
}

export function stickerOf(sticker: AccessoryName & { stickerId: number }): AccessoryChoice {
  const { stickerId: id, name, imageUrl } = sticker;
  return { id, name: name ?? `Sticker ${id}`, imageUrl };
}

export function charmOf(charm: AccessoryName & { charmId: number }): AccessoryChoice {
  const { charmId: id, name, imageUrl } = charm;
  return { id, name: name ?? `Charm ${id}`, imageUrl };
}

/** Under a label that says what they are, names need not say it again. */
export function withoutPrefix(name: string, word: string): string {
  const prefix = `${word} | `;
  return name.startsWith(prefix) ? name.slice(prefix.length) : name;
}

/** Never with an exponent, which nobody could type back. */
export function decimalText(value: number): string {
  return value.toLocaleString('en-US', { useGrouping: false, maximumFractionDigits: 20 });
}

export function floatText(value: number): string {
  const text = decimalText(value);
  const [, decimals = ''] = text.split('.');
  return value.toFixed(text.length > 7 ? 5 : Math.max(3, decimals.length));
}

/** A range that ends on a tier's limit stays in the tier below it. */
export function tierSpan(min: number, max: number): string {
  const [low, high] = [wearTier(min), wearTier(Math.max(min, max - 1e-9))];
  if (!low || !high) return '';
  return low === high ? low.label : `${low.code}–${high.code}`;
}

export function rangeText(min: number | null, max: number | null): string {
  const [low, high] = [min?.toLocaleString(), max?.toLocaleString()];
  if (low && high) return min === max ? low : `${low} – ${high}`;
  if (low) return `from ${low}`;
  return high ? `up to ${high}` : 'any';
}
