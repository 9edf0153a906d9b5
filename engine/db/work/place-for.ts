import type { ItemRow } from '#engine/db/holdings/items.ts';

/** Of an item that its owner has changed, put away or used up while he plays. */
export const CHANGED_UNSEEN =
  'Steam no longer finds this item as the desk knew it. It is looked for once the desk is back in CS2.';

/** A way into a storage unit, or out of it into the inventory. */
export interface ItemMove {
  kind: 'STORE_IN_CASKET' | 'RETRIEVE_FROM_CASKET';
  casketId: string;
}

/** How an item lies to a move: still to be moved, there already, in another storage unit, or gone. */
type MovePlace = 'to-do' | 'done' | 'elsewhere' | 'gone';

/** The one answer to where an item should be and whether it is there, as far as the record knows. */
export function placeFor({ kind, casketId }: ItemMove, item: ItemRow | undefined): MovePlace {
  if (item === undefined || item.location === 'MISSING' || item.asset_id === null) return 'gone';
  const isStore = kind === 'STORE_IN_CASKET';
  if (item.location === 'MAIN') return isStore ? 'to-do' : 'done';
  if (item.casket_id !== casketId) return 'elsewhere';
  return isStore ? 'done' : 'to-do';
}

/** Why an item is not where a move or a listing needs it, in a sentence. */
export function misplaced({ location }: Pick<ItemRow, 'location'>): string {
  switch (location) {
    case 'MAIN':
      return 'Item is in your inventory, not in a storage unit';
    case 'CASKET':
      return 'Item lies in a storage unit';
    case 'MISSING':
      return 'Item is no longer on the account';
  }
}
