import type { CsfloatItemClass } from '#shared/answers/catalogue.ts';
import { cachedImageUrl } from '#shared/images.ts';
import type { CatalogueIndex } from '../catalogue-index.ts';
import { accessoryKey, type Candidates, findAccessory, stickerKeys } from './accessories.ts';
import { entryByName, type KnownItems } from './known-items.ts';
import { displayNameOf } from './names.ts';

/** What a buy order asks for beyond the item: a float, a pattern, what must be applied. */
export type OrderFilter =
  | { kind: 'float'; min: number | null; max: number | null }
  | { kind: 'pattern'; seeds: readonly number[] }
  | { kind: 'stickers'; stickers: readonly { stickerId: number }[] }
  | { kind: 'charms'; charms: readonly { charmId: number }[] }
  | { kind: 'charm-pattern' | 'unrecognised' };

export interface BuyOrderRow {
  buyOrderId: string;
  hashName: string | null;
  /** None when the venue did not say what the order asks for. */
  filters: readonly OrderFilter[] | null;
  editPending: { filters: readonly OrderFilter[] | null } | null;
}

interface AccessoryNames {
  name: string | null;
  imageUrl: string | null;
}

export function enrichBuyOrder<Row extends BuyOrderRow>(items: KnownItems, row: Row) {
  const { catalogue, csfloat } = items;
  const entry = entryByName(items, row.hashName);
  const csfloatItem: CsfloatItemClass | null =
    entry && csfloat.itemClass(entry.key, row.hashName ?? '');
  return {
    ...row,
    imageUrl: cachedImageUrl(entry?.image),
    csfloatItem,
    filters: nameFilters(catalogue, row.filters),
    editPending: row.editPending && {
      ...row.editPending,
      filters: nameFilters(catalogue, row.editPending.filters),
    },
  };
}

function nameFilters(catalogue: CatalogueIndex, filters: readonly OrderFilter[] | null) {
  const named = <Applied>(applied: Applied, keys: Candidates): Applied & AccessoryNames => {
    const entry = findAccessory(catalogue, keys)?.entry;
    return {
      ...applied,
      name: entry ? displayNameOf(entry) : null,
      imageUrl: cachedImageUrl(entry?.image),
    };
  };
  return (
    filters?.map((filter) => {
      switch (filter.kind) {
        case 'stickers': {
          const stickers = filter.stickers.map((one) => named(one, stickerKeys(one.stickerId)));
          return { ...filter, stickers };
        }
        case 'charms':
          return {
            ...filter,
            charms: filter.charms.map((one) => named(one, charmKeys(one.charmId))),
          };
        default:
          return filter;
      }
    }) ?? null
  );
}

function charmKeys(id: number): Candidates {
  return [accessoryKey('charm', id)];
}

/** The keys of everything that an order wants applied to its item. */
export function wantedAccessoryKeys(filters: readonly OrderFilter[] | null): string[] {
  return (filters ?? []).flatMap((filter): string[] => {
    switch (filter.kind) {
      case 'stickers':
        return filter.stickers
          .flatMap(({ stickerId }) => stickerKeys(stickerId))
          .map(({ key }) => key);
      case 'charms':
        return filter.charms.flatMap(({ charmId }) => charmKeys(charmId)).map(({ key }) => key);
      default:
        return [];
    }
  });
}
