import type { Accessory, AccessoryFamily } from '#shared/answers/accessories.ts';
import type { AppliedAccessory } from '#shared/answers/inventory.ts';
import { unpaintedMatchKey } from '#shared/items/keys.ts';
import type { CatalogueIndex } from '../catalogue-index.ts';
import type { CatalogueEntry } from '../entries.ts';
import {
  CHARM,
  CHARM_ATTRIBUTE,
  HIGHLIGHT_ATTRIBUTE,
  PATCH,
  STICKER,
  STICKER_ATTRIBUTE,
} from '../match-keys.ts';
import { pictureOf } from '../pictures.ts';
import { displayNameOf, marketHashNameOf, slabName } from './names.ts';

/** Which entries stand for something that is put on another item. */
export const ACCESSORY_FAMILIES = {
  sticker: { defIndex: STICKER, attribute: STICKER_ATTRIBUTE },
  patch: { defIndex: PATCH, attribute: STICKER_ATTRIBUTE },
  charm: { defIndex: CHARM, attribute: CHARM_ATTRIBUTE },
} as const satisfies Record<AccessoryFamily, { defIndex: number; attribute: number }>;

export const ACCESSORY_QUALITY = 4;
const HIGHLIGHT_QUALITY = 12;

interface AccessoryKey {
  family: AccessoryFamily;
  key: string;
}

/** The keys under which the catalogue may know something, the likeliest first. */
export type Candidates = readonly [AccessoryKey, ...AccessoryKey[]];

export function accessoryKey(family: AccessoryFamily, id: number): AccessoryKey {
  const { defIndex, attribute } = ACCESSORY_FAMILIES[family];
  const kit = `${attribute}=${id}`;
  return { family, key: unpaintedMatchKey({ defIndex, quality: ACCESSORY_QUALITY, kit }) };
}

/** Neither a slot nor a buy order says whether it means a sticker or a patch. */
export function stickerKeys(id: number): Candidates {
  return [accessoryKey('sticker', id), accessoryKey('patch', id)];
}

function slotKeys({ kind, kitId, highlight }: AppliedAccessory): Candidates {
  if (kind === 'sticker-slot') return stickerKeys(kitId);
  const charm = `${CHARM_ATTRIBUTE}=${kitId}`;
  const kit = highlight === null ? charm : `${charm},${HIGHLIGHT_ATTRIBUTE}=${highlight}`;
  const keyOf = (quality: number): AccessoryKey => ({
    family: 'charm',
    key: unpaintedMatchKey({ defIndex: CHARM, quality, kit }),
  });
  return highlight === null
    ? [keyOf(ACCESSORY_QUALITY), keyOf(HIGHLIGHT_QUALITY)]
    : [keyOf(HIGHLIGHT_QUALITY), keyOf(ACCESSORY_QUALITY)];
}

/** The first that the catalogue knows. When it knows none, the likeliest is noted. */
export function findAccessory(
  catalogue: CatalogueIndex,
  candidates: Candidates,
): { family: AccessoryFamily; entry: CatalogueEntry } | null {
  for (const { family, key } of candidates) {
    const entry = catalogue.entry(key);
    if (!entry) continue;
    catalogue.noteMiss(key);
    return { family, entry };
  }
  const [{ key }] = candidates;
  const lookup = catalogue.lookup(key);
  if (lookup.kind === 'unresolved') catalogue.noteMiss(key, lookup.reason);
  return null;
}

export function nameAccessory<Applied extends AppliedAccessory>(
  catalogue: CatalogueIndex,
  accessory: Applied,
): Applied & Accessory {
  // Not a spread: it takes ten times longer, and a page has a thousand stickers.
  return Object.assign({ referencePrice: null }, accessory, namesOf(catalogue, accessory));
}

type AccessoryNames = Pick<Accessory, 'family' | 'name' | 'marketHashName' | 'imageUrl'>;

function namesOf(catalogue: CatalogueIndex, accessory: AppliedAccessory): AccessoryNames {
  const { kind, wrappedKitId } = accessory;
  if (kind === 'charm-slot' && wrappedKitId !== null) {
    const wrapped = findAccessory(catalogue, [accessoryKey('sticker', wrappedKitId)]);
    if (wrapped) {
      const name = slabName(displayNameOf(wrapped.entry));
      const imageUrl = pictureOf(wrapped.entry);
      return { family: 'charm', name, marketHashName: name, imageUrl };
    }
  }
  const found = findAccessory(catalogue, slotKeys(accessory));
  const isSold = found !== null && found.entry.marketable !== false;
  return {
    family: found?.family ?? (kind === 'sticker-slot' ? 'sticker' : 'charm'),
    name: found && displayNameOf(found.entry),
    marketHashName: isSold ? marketHashNameOf(found.entry, null) : null,
    imageUrl: pictureOf(found?.entry),
  };
}
