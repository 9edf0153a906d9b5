import type { Rarity } from '#shared/answers/catalogue.ts';
import type { ItemRow } from './table.ts';

type Family = 'weapon' | 'character' | 'other';

/** By colour: the rarity's word, then its names on weapons, on agents and on all else. */
const RARITIES: Readonly<Record<string, readonly [string, Readonly<Record<Family, string>>]>> = {
  '#ded6cc': ['default', { weapon: 'Stock', character: 'Stock', other: 'Stock' }],
  '#b0c3d9': ['common', { weapon: 'Consumer Grade', character: 'Base Grade', other: 'Base Grade' }],
  '#5e98d9': [
    'uncommon',
    { weapon: 'Industrial Grade', character: 'Medium Grade', other: 'Medium Grade' },
  ],
  '#4b69ff': [
    'rare',
    { weapon: 'Mil-Spec Grade', character: 'Distinguished', other: 'High Grade' },
  ],
  '#8847ff': ['mythical', { weapon: 'Restricted', character: 'Exceptional', other: 'Remarkable' }],
  '#d32ce6': ['legendary', { weapon: 'Classified', character: 'Superior', other: 'Exotic' }],
  '#eb4b4b': ['ancient', { weapon: 'Covert', character: 'Master', other: 'Extraordinary' }],
  '#e4ae39': ['contraband', { weapon: 'Contraband', character: 'Contraband', other: 'Contraband' }],
};

export function rarityOf({ type, rarityColour: colour }: ItemRow): Rarity {
  const rarity = RARITIES[colour];
  if (!rarity) throw new Error(`The item table has a rarity of unknown colour ${colour}.`);
  const [word, names] = rarity;
  const family =
    type === 'agent' ? 'character' : type === 'weapon' || type === 'melee' ? 'weapon' : 'other';
  // Names that all families share stand for one rarity, not for three.
  const isShared = names.weapon === names.other;
  const suffix = isShared || family === 'other' ? '' : `_${family}`;
  return { id: `rarity_${word}${suffix}`, name: names[family], colour };
}
