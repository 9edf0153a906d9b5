/*
 * Sorts a table row into the category it is listed under. Types other than weapons map straight to
 * a name, and the `Exclude` makes a type without one a compile error; weapons are told apart by
 * definition index.
 */
import type { ItemRow, ItemType } from './table.ts';

const BY_TYPE: Readonly<Record<Exclude<ItemType, 'weapon'>, string>> = {
  melee: 'Knife',
  glove: 'Gloves',
  utility: 'Equipment',
  sticker: 'Sticker',
  patch: 'Patch',
  graffiti: 'Graffiti',
  keychain: 'Charm',
  musickit: 'Music Kit',
  agent: 'Agent',
  case: 'Container',
  key: 'Key',
  collectible: 'Collectible',
  tool: 'Tool',
};

const PISTOLS = new Set([1, 2, 3, 4, 30, 32, 36, 61, 63, 64]);
const SMGS = new Set([17, 19, 23, 24, 26, 33, 34]);
const HEAVY = new Set([14, 25, 27, 28, 29, 35]);
const ZEUS = 31;
const C4 = 49;

/** The category a trader looks under, as the game's buy menu groups its weapons. */
export function categoryOf({ type, definitionIndex }: ItemRow): string {
  if (type !== 'weapon') return BY_TYPE[type];
  if (PISTOLS.has(definitionIndex)) return 'Pistol';
  if (SMGS.has(definitionIndex)) return 'SMG';
  if (HEAVY.has(definitionIndex)) return 'Heavy';
  // An index that stands in no set lands here, so 7 gives 'Rifle', and so would a new weapon that
  // nobody has listed above.
  return definitionIndex === ZEUS || definitionIndex === C4 ? 'Equipment' : 'Rifle';
}
