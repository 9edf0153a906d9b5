import { expect, test } from 'vitest';
import type { PaletteToken, Theme } from './theme.ts';
import { THEMES } from './themes.ts';

type Colour = number[];

/** Red, green, blue and opacity of "#rrggbb" or "rgb(r g b / a)". */
function colourOf(text: string): Colour {
  if (!text.startsWith('#')) return text.match(/[\d.]+/g)!.map(Number);
  return text.match(/\w\w/g)!.map((pair) => Number.parseInt(pair, 16));
}

/** What shows when these are laid on one another, the lowest first. */
function laid({ palette }: Theme, tokens: PaletteToken[]): Colour {
  return tokens
    .map((token) => colourOf(palette[token]))
    .reduce((below, above) => {
      const opacity = above[3] ?? 1;
      return below.map((value, channel) => value * (1 - opacity) + above[channel]! * opacity);
    });
}

function luminance(colour: Colour): number {
  const [red, green, blue] = colour
    .map((value) => value / 255)
    .map((value) => (value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4));
  return 0.2126 * red! + 0.7152 * green! + 0.0722 * blue!;
}

function contrast(theme: Theme, text: PaletteToken, ground: PaletteToken[]): number {
  const both = [laid(theme, ground), laid(theme, [...ground, text])].map(luminance);
  return (Math.max(...both) + 0.05) / (Math.min(...both) + 0.05);
}

const TEXTS: PaletteToken[] = [
  '--kv-text',
  '--kv-text-muted',
  '--kv-text-faint',
  '--kv-text-strong',
  '--kv-accent-text',
  '--kv-positive',
  '--kv-negative',
];
const SURFACES: PaletteToken[] = [
  '--kv-bg',
  '--kv-surface',
  '--kv-surface-raised',
  '--kv-surface-inset',
  '--kv-field',
  '--kv-titlebar-bg',
];

const PAIRS: [text: PaletteToken, ...ground: PaletteToken[]][] = [
  ['--kv-text-on-accent', '--kv-accent'],
  ['--kv-text-on-accent', '--kv-accent-hover'],
];
for (const surface of SURFACES) {
  for (const text of TEXTS) PAIRS.push([text, surface], [text, surface, '--kv-hover']);
  PAIRS.push(
    ['--kv-accent-text', surface, '--kv-accent-wash'],
    ['--kv-positive', surface, '--kv-positive-wash'],
    ['--kv-negative', surface, '--kv-negative-wash'],
  );
}

// A checker in the browser gives up over a gradient, and never holds the pointer over anything.
test.each(Object.values(THEMES))('every text of "$id" stands out 4.5 to 1', (theme) => {
  const faint = PAIRS.filter(([text, ...ground]) => !(contrast(theme, text, ground) >= 4.5));
  expect(faint).toEqual([]);
});
