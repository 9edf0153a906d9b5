import type { Accessory, LockKind, Quality } from './chip.ts';

/** Both bounds count, so a float of exactly 0.07 is found by Factory New and by Minimal Wear. */
export const WEAR_TIERS = [
  { code: 'FN', label: 'Factory New', min: 0, max: 0.07 },
  { code: 'MW', label: 'Minimal Wear', min: 0.07, max: 0.15 },
  { code: 'FT', label: 'Field-Tested', min: 0.15, max: 0.38 },
  { code: 'WW', label: 'Well-Worn', min: 0.38, max: 0.45 },
  { code: 'BS', label: 'Battle-Scarred', min: 0.45, max: 1 },
].map((tier) => ({ ...tier, tokens: tierTokens(tier) }));

/** "ft", "field tested", "field-tested", "fieldtested". */
function tierTokens({ code, label }: { code: string; label: string }): string[] {
  const name = label.toLowerCase();
  const spaced = name.replace('-', ' ');
  return [...new Set([code.toLowerCase(), spaced, name, spaced.replace(' ', '')])];
}

export const FLOAT_KEYWORDS = ['float', 'fl', 'f'];
export const NORM_KEYWORDS = ['nfloat', 'normfloat', 'normalised', 'normalized', 'nf', 'norm'];
export const SEED_KEYWORDS = ['seed', 'pattern', 'paintseed'];

export const WHERE: readonly (
  | { location: 'MAIN' | 'CASKET'; tokens: [string, ...string[]] }
  | { listed: true; tokens: [string, ...string[]] }
)[] = [
  { location: 'MAIN', tokens: ['inv', 'inventory'] },
  { location: 'CASKET', tokens: ['storage', 'stored', 'crated', 'unit'] },
  { listed: true, tokens: ['listed', 'market'] },
];

// "StatTrak™" folds to "stattraktm".
export const QUALITY: readonly { quality: Quality; tokens: string[] }[] = [
  { quality: 'stattrak', tokens: ['st', 'stat', 'stattrak', 'stat trak', 'stattraktm'] },
  { quality: 'souvenir', tokens: ['souv', 'souvenir'] },
  { quality: 'normal', tokens: ['normal'] },
];

export const LOCKS: readonly { lock: LockKind; tokens: string[] }[] = [
  { lock: 'market', tokens: ['market-locked', 'marketlocked', 'market locked'] },
  { lock: 'trade', tokens: ['trade-protected', 'tradeprotected', 'trade protected', 'locked'] },
];

export const APPLIED: readonly { accessory: Accessory; tokens: string[] }[] = [
  {
    accessory: 'sticker',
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
    accessory: 'charm',
    tokens: ['charmed', 'charm applied', 'with charm', 'with a charm', 'has charm', 'has a charm'],
  },
];

export const RARITIES = [
  { name: 'Consumer Grade', tokens: ['consumer'] },
  { name: 'Industrial Grade', tokens: ['industrial'] },
  { name: 'Mil-Spec Grade', tokens: ['milspec', 'mil-spec', 'mil spec'] },
  { name: 'Restricted', tokens: ['restricted'] },
  { name: 'Classified', tokens: ['classified'] },
  { name: 'Covert', tokens: ['covert'] },
  { name: 'Contraband', tokens: ['contraband'] },
];
