import type { AccessoryName, NamedBuyOrder, NamedConstraint } from '#shared/answers/named.ts';
import type { BookRow, OrderConstraint } from '#shared/answers/orders.ts';
import type { CatalogueIndex } from '../catalogue-index.ts';
import { pictureOf } from '../pictures.ts';
import { accessoryKey, type Candidates, findAccessory, stickerKeys } from './accessories.ts';
import { entryByName, type KnownItems } from './known-items.ts';
import { displayNameOf } from './names.ts';

export function enrichBuyOrder(items: KnownItems, row: BookRow): NamedBuyOrder {
  const { catalogue, csfloat } = items;
  const { hashName, filters, editPending } = row;
  const entry = entryByName(items, hashName);
  const named = (constraints: OrderConstraint[] | null) =>
    constraints?.map((constraint) => nameConstraint(catalogue, constraint)) ?? null;
  return {
    ...row,
    imageUrl: pictureOf(entry),
    csfloatItem: entry && csfloat.itemClass(entry.key, hashName ?? ''),
    filters: named(filters),
    editPending: editPending && { ...editPending, filters: named(editPending.filters) },
  };
}

function nameConstraint(catalogue: CatalogueIndex, constraint: OrderConstraint): NamedConstraint {
  const named = <Applied>(applied: Applied, keys: Candidates): Applied & AccessoryName => {
    const entry = findAccessory(catalogue, keys)?.entry;
    const name = entry ? displayNameOf(entry) : null;
    return { ...applied, name, imageUrl: pictureOf(entry) };
  };
  switch (constraint.kind) {
    case 'stickers': {
      const { kind, stickers } = constraint;
      return { kind, stickers: stickers.map((one) => named(one, stickerKeys(one.stickerId))) };
    }
    case 'charms': {
      const { kind, charms } = constraint;
      return { kind, charms: charms.map((one) => named(one, charmKeys(one.charmId))) };
    }
    default:
      return constraint;
  }
}

function charmKeys(id: number): Candidates {
  return [accessoryKey('charm', id)];
}

/** The keys of everything that an order wants applied to its item. */
export function accessoryKeys(filters: readonly OrderConstraint[] | null): string[] {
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
