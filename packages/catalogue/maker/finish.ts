import type { ItemRow } from './table.ts';

/** The two tones between which a stand-in picture is painted. */
export interface Finish {
  from: string;
  to: string;
}

/** Finishes that traders know at a glance, and phases, which nothing but their colours tells apart. */
const KNOWN: Readonly<Record<string, Finish>> = {
  'Doppler Phase 1': { from: '#a184dc', to: '#62479c' },
  'Doppler Phase 2': { from: '#e583d2', to: '#a94fb4' },
  'Doppler Phase 3': { from: '#5cb5a6', to: '#4a6cc4' },
  'Doppler Phase 4': { from: '#6fa8f5', to: '#5b62dc' },
  'Doppler Black Pearl': { from: '#8f88b0', to: '#56507f' },
  'Gamma Doppler Phase 1': { from: '#62b98c', to: '#40808c' },
  'Gamma Doppler Phase 2': { from: '#71cf79', to: '#3b8db2' },
  'Gamma Doppler Phase 3': { from: '#50bbb4', to: '#37749e' },
  'Gamma Doppler Phase 4': { from: '#a5d65c', to: '#3f9f72' },
  Asiimov: { from: '#f3b98c', to: '#e8792b' },
  'Case Hardened': { from: '#7aa9e6', to: '#4a6fc0' },
  Gungnir: { from: '#6fb8ea', to: '#3f74b8' },
  'Hyper Beast': { from: '#4fc9b4', to: '#4a7fd6' },
  'Kill Confirmed': { from: '#dd8d84', to: '#b8433f' },
  'Lightning Strike': { from: '#c58af0', to: '#6a4bd0' },
  Medusa: { from: '#9fadc8', to: '#5c72a0' },
  Printstream: { from: '#c9d2de', to: '#8f8fd0' },
  'The Emperor': { from: '#5b8bea', to: '#3c55b4' },
  Vice: { from: '#f07ab8', to: '#4fbfd8' },
  Vulcan: { from: '#b9cbdc', to: '#3f8fcc' },
  'Wild Lotus': { from: '#8ccf66', to: '#3f9f86' },
};

/** Words in the names of finishes that say a colour, the most telling first. */
const WORDS: readonly [RegExp, Finish][] = [
  [/\bgold|lore\b|\bbrass|treasure|lion/i, { from: '#e8b94a', to: '#b8812a' }],
  [/ruby|crimson|\bred|scarlet|blood|rouge|slaughter|howl/i, { from: '#e0574f', to: '#a52f3f' }],
  [/sapphire|blue|cobalt|azure|ocean|water|navy/i, { from: '#5b8df0', to: '#3457b5' }],
  [/emerald|green|jungle|forest|moss|jade|olive|toxic|gamma/i, { from: '#55b96f', to: '#2f7d5a' }],
  [/\bfade\b|spectrum|neon|rainbow/i, { from: '#e5b04c', to: '#b455c9' }],
  [/doppler|violet|purple|amethyst|indigo/i, { from: '#a06be8', to: '#5a57c9' }],
  [/orange|tiger|blaze|copper|autumn|fire|magma|flame/i, { from: '#ee8a44', to: '#c0522f' }],
  [/pink|fuchsia|candy|rose\b|cherry/i, { from: '#ee7fb0', to: '#b84f8f' }],
  [/teal|aqua|mint|turquoise|ice\b|frost|arctic/i, { from: '#5cc4c8', to: '#3884a0' }],
  [
    /black|carbon|graphite|night|shadow|urban|steel|chrome|silver|ash/i,
    { from: '#9aa7b8', to: '#66738a' },
  ],
  [/white|snow|bone|pearl|ivory|foil/i, { from: '#c9d2de', to: '#8e9bb0' }],
  [
    /rust|wood|walnut|mahogany|safari|boreal|sand|desert|bronze/i,
    { from: '#c0935f', to: '#8a6238' },
  ],
];

/** Things without a finish, such as a plain knife or a storage unit. */
const BARE: Finish = { from: '#a9b6c6', to: '#6f7c90' };

const HUES = 24;

/** Paints by what the name says, and otherwise by a hue that always is the same for a finish. */
export function finishOf(row: ItemRow): Finish {
  if (row.isDefault || row.kitIndex === 0 || row.type === 'tool') return BARE;
  const [, ...finish] = row.marketName.split(' | ');
  const text = [finish.join(' ') || row.marketName, row.phase].filter(Boolean).join(' ');
  const named = KNOWN[text] ?? WORDS.find(([word]) => word.test(text))?.[1];
  if (named) return named;
  const hue = (hashOf(text) % HUES) * (360 / HUES);
  return { from: `hsl(${hue} 62% 64%)`, to: `hsl(${(hue + 35) % 360} 48% 46%)` };
}

function hashOf(text: string): number {
  let hash = 0;
  for (const character of text) hash = (hash * 31 + (character.codePointAt(0) ?? 0)) >>> 0;
  return hash;
}
