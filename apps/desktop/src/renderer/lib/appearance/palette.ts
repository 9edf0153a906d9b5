import type { CSSProperties } from 'react';
import { PALETTE_TOKENS, type Theme } from '#shared/themes/theme.ts';

/** Gives the whole page a theme. */
export function paint(theme: Theme): void {
  const root = document.documentElement;
  for (const token of PALETTE_TOKENS) root.style.setProperty(token, theme.palette[token]);
  root.style.colorScheme = theme.scheme;
  root.dataset.theme = theme.id;
}

/** Gives one element a theme of its own, whatever the page shows. */
export function paletteStyle(theme: Theme): CSSProperties {
  return { colorScheme: theme.scheme, ...theme.palette } as CSSProperties;
}
