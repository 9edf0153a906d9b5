import table from '#catalogue/maker/items/items.tsv?raw';
import { type ItemRow, parseItemTable } from '#catalogue/maker/table.ts';

/** These came out after the desk was built, whose own table lacks them. */
export const NEW_STICKER = 99_001;
export const NEW_PAINT = 1999;
const NEWEST = [
  ['sticker', 1209, NEW_STICKER, 'Sticker | Kestrels (Gold) | Cologne 2027', '', '', '#eb4b4b'],
  ['weapon', 7, NEW_PAINT, 'AK-47 | Aloft', '', '', '#d32ce6', '', 0, 1, 1],
];

let items: readonly ItemRow[] | undefined;

/** All that the game has, as the venues know it. */
export function gameItems(): readonly ItemRow[] {
  items ??= parseItemTable([table.trimEnd(), ...NEWEST.map((row) => row.join('\t'))].join('\n'));
  return items;
}
