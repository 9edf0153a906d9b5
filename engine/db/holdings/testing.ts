import type { GcItem } from '#shared/venues/gc-items.ts';

/** A rifle skin as the game coordinator shows it. */
export function skin(id: string, fields: Partial<GcItem> = {}): GcItem {
  return {
    id,
    defIndex: 7,
    quality: 4,
    paintIndex: 44,
    paintWear: 0.25,
    paintSeed: 661,
    ...fields,
  };
}

/** A case: nothing tells one copy from another. */
export function weaponCase(id: string, fields: Partial<GcItem> = {}): GcItem {
  return { id, defIndex: 4001, quality: 4, ...fields };
}
