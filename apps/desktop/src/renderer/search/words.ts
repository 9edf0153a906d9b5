import type { SearchChip } from './chip.ts';

/** A condition that plain words name. */
interface Word {
  /** What its chip reads in the filter bar. */
  label: string;
  chip: SearchChip;
  /** What may be typed for it. */
  tokens: readonly string[];
}

/** Both bounds count, so a float of exactly 0.07 is found by Factory New and by Minimal Wear. */
function wear(code: string, name: string, minWear: number, maxWear: number): Word {
  const typed = name.toLowerCase();
  const spaced = typed.replace('-', ' ');
  return {
    label: `${name} ${minWear}–${maxWear}`,
    chip: { kind: 'wear', text: code, minWear, maxWear },
    tokens: [code, spaced, typed, spaced.replace(' ', ''), `(${typed})`],
  };
}

const rarity = (text: string, ...tokens: string[]): Word => ({
  label: text,
  chip: { kind: 'rarity', text },
  tokens,
});

/** A new condition is a row here and a case of `narrow`. */
export const WORDS: readonly Word[] = [
  wear('fn', 'Factory New', 0, 0.07),
  wear('mw', 'Minimal Wear', 0.07, 0.15),
  wear('ft', 'Field-Tested', 0.15, 0.38),
  wear('ww', 'Well-Worn', 0.38, 0.45),
  wear('bs', 'Battle-Scarred', 0.45, 1),
  {
    label: 'StatTrak™',
    chip: { kind: 'category', text: 'stattrak', quality: 'stattrak' },
    // "StatTrak™" folds to "stattraktm".
    tokens: ['st', 'stat', 'stattrak', 'stat trak', 'stattraktm'],
  },
  {
    label: 'Souvenir',
    chip: { kind: 'category', text: 'souvenir', quality: 'souvenir' },
    tokens: ['souv', 'souvenir'],
  },
  {
    label: 'Normal',
    chip: { kind: 'category', text: 'normal', quality: 'normal' },
    tokens: ['normal', 'norm'],
  },
  {
    label: 'In inventory',
    chip: { kind: 'where', text: 'inv', location: 'MAIN' },
    tokens: ['inv', 'inventory', 'in inventory'],
  },
  {
    label: 'In storage',
    chip: { kind: 'where', text: 'storage', location: 'CASKET' },
    tokens: ['storage', 'stored', 'crated', 'unit', 'in storage'],
  },
  {
    label: 'Listed',
    chip: { kind: 'where', text: 'market', listed: true },
    tokens: ['listed', 'market'],
  },
  {
    label: 'Market-locked',
    chip: { kind: 'lock', text: 'market', lock: 'market' },
    tokens: ['market-locked', 'marketlocked', 'market locked'],
  },
  {
    label: 'Trade-protected',
    chip: { kind: 'lock', text: 'trade', lock: 'trade' },
    tokens: ['trade-protected', 'tradeprotected', 'trade protected', 'locked'],
  },
  { label: 'Tradable', chip: { kind: 'tradable', text: 'tradable' }, tokens: ['tradable'] },
  {
    label: 'With stickers',
    chip: { kind: 'applied', text: 'stickers', accessory: 'sticker' },
    tokens: [
      'stickered',
      'stickers applied',
      'sticker applied',
      'with stickers',
      'with sticker',
      'has stickers',
      'has sticker',
    ],
  },
  {
    label: 'With a charm',
    chip: { kind: 'applied', text: 'charm', accessory: 'charm' },
    tokens: ['charmed', 'charm applied', 'with charm', 'with a charm', 'has charm', 'has a charm'],
  },
  rarity('Consumer Grade', 'consumer'),
  rarity('Industrial Grade', 'industrial'),
  rarity('Mil-Spec Grade', 'milspec', 'mil-spec', 'mil spec'),
  rarity('Restricted', 'restricted'),
  rarity('Classified', 'classified'),
  rarity('Covert', 'covert'),
  rarity('Contraband', 'contraband'),
];

export function wordOf({ kind, text }: Pick<SearchChip, 'kind' | 'text'>): Word | undefined {
  return WORDS.find(({ chip }) => chip.kind === kind && chip.text === text);
}
