import { amber } from './amber.ts';
import { dark } from './dark.ts';
import { light } from './light.ts';
import { neon } from './neon.ts';
import { THEME_IDS, type Theme, type ThemeId } from './theme.ts';

export const THEMES: Readonly<Record<ThemeId, Theme>> = { dark, light, amber, neon };

/** What the setting may hold, in the order the picker offers it. */
export const THEME_PREFERENCES = ['system', ...THEME_IDS] as const;

export type ThemePreference = (typeof THEME_PREFERENCES)[number];

export const DEFAULT_THEME_PREFERENCE: ThemePreference = 'dark';

/** The theme that "system" stands for in each mode of the operating system. */
export const SYSTEM_THEMES = { dark, light } as const;

export function resolveTheme(preference: ThemePreference, systemPrefersDark: boolean): Theme {
  if (preference === 'system') return systemPrefersDark ? SYSTEM_THEMES.dark : SYSTEM_THEMES.light;
  return THEMES[preference];
}

/** The colours of a window's frame, which the shell paints before and around the page. */
export function windowColours(theme: Theme): {
  background: string;
  titlebar: string;
  symbols: string;
} {
  return {
    background: theme.palette['--kv-bg'],
    titlebar: theme.palette['--kv-titlebar-bg'],
    symbols: theme.palette['--kv-titlebar-text'],
  };
}
