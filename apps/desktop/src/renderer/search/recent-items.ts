import { readLocal, writeLocal } from '../lib/local-storage.ts';
import { withoutWear } from '../lib/words/items.ts';

const RECENT_ITEMS_KEY = 'kestrova.items.recent';
const MAX = 8;

interface RecentItem {
  /** Its market name. */
  name: string;
  imageUrl: string | null;
}

/** The items that were opened last, the newest first. */
export function recentItems(): RecentItem[] {
  return oncePerSkin(storedEntries().flatMap(itemIn));
}

export function rememberItem(item: RecentItem): RecentItem[] {
  const items = oncePerSkin([item, ...recentItems()]);
  writeLocal(RECENT_ITEMS_KEY, JSON.stringify(items));
  return items;
}

function storedEntries(): unknown[] {
  try {
    const stored: unknown = JSON.parse(readLocal(RECENT_ITEMS_KEY) ?? '[]');
    return Array.isArray(stored) ? stored : [];
  } catch {
    return [];
  }
}

function itemIn(entry: unknown): RecentItem[] {
  const { name, imageUrl } = (entry ?? {}) as Record<string, unknown>;
  if (typeof name !== 'string') return [];
  return [{ name, imageUrl: typeof imageUrl === 'string' ? imageUrl : null }];
}

/** A skin that was opened in two wears stands once, under the name it had last. */
function oncePerSkin(items: readonly RecentItem[]): RecentItem[] {
  const skins = items.map(({ name }) => withoutWear(name));
  return items.filter(({ name }, at) => skins.indexOf(withoutWear(name)) === at).slice(0, MAX);
}
