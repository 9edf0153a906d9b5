import { LOCATION, locationLabel } from '../../lib/words/states.ts';
import type { SearchChip } from './chip.ts';
import { WEAR_TIERS } from './vocabulary.ts';

/** What a chip reads in the filter bar. */
export function chipLabel(chip: SearchChip): string {
  switch (chip.kind) {
    case 'wear':
      return wearLabel(chip);
    case 'float':
      return floatLabel(chip);
    case 'norm':
      return normLabel(chip);
    case 'seed':
      return `Pattern ${chip.text}`;
    case 'category':
      if (chip.quality === 'stattrak') return 'StatTrak™';
      return chip.quality === 'souvenir' ? 'Souvenir' : 'Normal';
    case 'collection':
      return `Collection: ${chip.text}`;
    case 'unit':
      return `Storage unit: ${chip.text}`;
    case 'account':
      return `Account: ${chip.text}`;
    case 'where':
      if (chip.listed) return 'Listed';
      return chip.location && chip.location in LOCATION
        ? locationLabel(chip.location).label
        : chip.text;
    case 'tradable':
      return 'Tradable';
    case 'lock':
      return chip.lock === 'market' ? 'Market-locked' : 'Trade-protected';
    case 'applied':
      if (chip.accessory === 'sticker') return 'With stickers';
      return chip.accessory === 'charm' ? 'With a charm' : `With ${chip.text}`;
    case 'rarity':
    case 'item':
    case 'name':
    case 'weapon':
    case 'type':
      return chip.text;
  }
}

function wearLabel({ text, minWear, maxWear }: SearchChip): string {
  const tier = WEAR_TIERS.find(({ code }) => code.toLowerCase() === text);
  const label = tier?.label ?? text.toUpperCase();
  return minWear === undefined || maxWear === undefined
    ? label
    : `${label} ${rounded(minWear, 4)}–${rounded(maxWear, 4)}`;
}

function floatLabel({ op, value, minWear, maxWear }: SearchChip): string {
  if (!op && minWear !== undefined && maxWear !== undefined) {
    return `Float ${rounded(minWear, 4)}–${rounded(maxWear, 4)}`;
  }
  if (value === undefined) return 'Float';
  const relation = op?.startsWith('>') ? 'above' : op?.startsWith('<') ? 'below' : 'about';
  return `Float ${relation} ${rounded(value, 4)}`;
}

function normLabel({ op, value }: SearchChip): string {
  if (value === undefined) return 'Norm float';
  const percent = Math.round(value * 1000) / 10;
  if (op?.startsWith('<')) return `Top ${rounded(percent, 2)} % of its range`;
  if (op?.startsWith('>')) return `Bottom ${rounded(100 - percent, 2)} % of its range`;
  return `About ${rounded(percent, 2)} % into its range`;
}

/** Without trailing zeros. */
function rounded(value: number, decimals: number): number {
  return Number(value.toFixed(decimals));
}
