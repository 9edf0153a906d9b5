import { unpaintedMatchKey } from '#shared/items/keys.ts';
import type { CsfloatNames, KindList } from './csfloat-kinds-index.ts';
import type { CatalogueEntry } from './entries.ts';
import {
  CHARM,
  CHARM_ATTRIBUTE,
  MUSIC_ATTRIBUTE,
  MUSIC_KIT,
  PATCH,
  SLAB,
  SLAB_ATTRIBUTE,
  STICKER,
  STICKER_ATTRIBUTE,
} from './match-keys.ts';
import { isSoldCollectible, packageQuality, slabName, stripWearSuffix } from './naming/names.ts';

// Of what came out since the catalogue was made, venues tell what the market calls it, and little else.

/** The name by which the market sells items of a key. */
export interface ToldName {
  key: string;
  marketName: string;
  category: string;
  phase?: string | null;
  marketable?: boolean;
}

export function entryTold(told: ToldName): CatalogueEntry {
  const { key, marketName, category, phase = null, marketable = null } = told;
  const marketHashNameBase = stripWearSuffix(marketName);
  return {
    key,
    marketHashNameBase,
    wearSuffixed: marketHashNameBase !== marketName,
    category,
    marketable,
    rarity: null,
    collectionId: null,
    phase,
    minFloat: null,
    maxFloat: null,
    image: null,
  };
}

const UNIQUE = 4;
const STATTRAK = 9;

/** What CSFloat's list names, each with what is derived from it. */
export function namesFromCsfloat(names: CsfloatNames): ToldName[][] {
  return Object.entries(names).flatMap(([list, byId]) =>
    Object.entries(byId).map(([id, name]) => namesOf(list as KindList, id, name)),
  );
}

function namesOf(list: KindList, id: string, name: string): ToldName[] {
  const told = (
    category: string,
    marketName: string,
    defIndex: number,
    kit = '',
    quality = UNIQUE,
  ) => ({ category, marketName, key: unpaintedMatchKey({ defIndex, quality, kit }) });
  switch (list) {
    case 'stickers': {
      const kit = `${STICKER_ATTRIBUTE}=${id}`;
      // Patches share the numbers of stickers.
      if (name.startsWith('Patch | ')) return [told('Patch', name, PATCH, kit)];
      if (!name.startsWith('Sticker | ')) return [];
      const slab = `${CHARM_ATTRIBUTE}=${SLAB},${SLAB_ATTRIBUTE}=${id}`;
      return [told('Sticker', name, STICKER, kit), told('Charm', slabName(name), CHARM, slab)];
    }
    case 'keychains':
      if (!name.startsWith('Charm | ')) return [];
      return [told('Charm', name, CHARM, `${CHARM_ATTRIBUTE}=${id}`)];
    case 'musicKits': {
      if (!name.startsWith('Music Kit | ')) return [];
      const kit = `${MUSIC_ATTRIBUTE}=${id}`;
      return [
        told('Music Kit', name, MUSIC_KIT, kit),
        told('Music Kit', `StatTrak™ ${name}`, MUSIC_KIT, kit, STATTRAK),
      ];
    }
    case 'agents':
      return [told('Agent', name, Number(id))];
    case 'containers':
      return [told('Container', name, Number(id), '', packageQuality(name))];
    case 'collectibles':
      return [{ ...told('Collectible', name, Number(id)), marketable: isSoldCollectible(name) }];
    case 'highlightReels':
      // The key of its charm begins with the charm's own number, which the list does not tell.
      return [];
  }
}
