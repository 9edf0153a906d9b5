import type { ItemRow } from './table.ts';

/** What is made for an event names it, and the table has no other collection for it. */
export function collectionOf({ type, collection, marketName }: ItemRow): string | null {
  const [, made = '', event] = marketName.split(' | ');
  if (collection || !event) return collection;
  switch (type) {
    case 'sticker':
      return `${event} Stickers`;
    case 'patch':
      return `${event} Patches`;
    case 'keychain':
      // "Charm | Cologne 2026 Highlight | magixx 1v4 Clutch"
      return `${made}s`;
    default:
      return null;
  }
}
