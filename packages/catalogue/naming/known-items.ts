import type { CatalogueIndex } from '../catalogue-index.ts';
import type { CsfloatKinds } from '../csfloat-kinds.ts';
import type { CatalogueEntry } from '../entries.ts';
import type { Steps } from '../gradual.ts';
import { addTo } from '../lists.ts';
import { foldText } from '../text.ts';
import { QUALITY_ORDER, qualityOf, stripQuality, stripWearSuffix } from './names.ts';

/** All that naming looks into. */
export interface KnownItems {
  readonly catalogue: CatalogueIndex;
  readonly csfloat: Pick<CsfloatKinds, 'support' | 'itemClass'>;
  readonly names: () => NameIndex;
}

/** The catalogue by market name; every map has folded names as its keys. */
export interface NameIndex {
  /** Name without a wear → an entry of that name, with a picture when one of them has any. */
  entries: ReadonlyMap<string, CatalogueEntry>;
  /** Name without a wear → the match keys it covers: a market name says nothing of phases. */
  keys: ReadonlyMap<string, readonly string[]>;
  /** Name without wear and quality → the names of all its qualities, the plain one first. */
  qualities: ReadonlyMap<string, readonly string[]>;
}

export function* nameIndexOf(catalogue: CatalogueIndex): Steps<NameIndex> {
  const entries = new Map<string, CatalogueEntry>();
  const keys = new Map<string, string[]>();
  const qualities = new Map<string, string[]>();
  for (const entry of catalogue.allEntries()) {
    const name = foldText(entry.marketHashNameBase);
    const kept = entries.get(name);
    if (!kept || (!kept.image && entry.image)) entries.set(name, entry);
    addTo(keys, name, entry.key);

    const plain = foldText(stripQuality(entry.marketHashNameBase));
    if (!qualities.get(plain)?.includes(entry.marketHashNameBase)) {
      addTo(qualities, plain, entry.marketHashNameBase);
    }
    yield;
  }
  const rank = (name: string) => QUALITY_ORDER.indexOf(qualityOf(name));
  for (const names of qualities.values()) {
    names.sort((one, other) => rank(one) - rank(other));
    yield;
  }
  return { entries, keys, qualities };
}

export function entryByName({ names }: KnownItems, name: string | null): CatalogueEntry | null {
  return names().entries.get(foldText(stripWearSuffix(name ?? ''))) ?? null;
}

export function keysByName({ names }: KnownItems, name: string): readonly string[] {
  return names().keys.get(foldText(stripWearSuffix(name))) ?? [];
}
