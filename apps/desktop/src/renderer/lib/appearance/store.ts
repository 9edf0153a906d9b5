import type { Theme } from '#shared/themes/theme.ts';
import {
  DEFAULT_THEME_PREFERENCE,
  resolveTheme,
  type ThemePreference,
} from '#shared/themes/themes.ts';
import { engine } from '../engine.ts';
import { createStore, useStore } from '../store.ts';
import { paint } from './palette.ts';

interface Appearance {
  preference: ThemePreference;
  theme: Theme;
}

const READ_DEADLINE_MS = 2000;

const appearance = createStore<Appearance>({
  preference: DEFAULT_THEME_PREFERENCE,
  theme: resolveTheme(DEFAULT_THEME_PREFERENCE, true),
});

const systemIsDark = () => window.matchMedia('(prefers-color-scheme: dark)');

function show(preference: ThemePreference): void {
  const theme = resolveTheme(preference, systemIsDark().matches);
  paint(theme);
  appearance.publish({ preference, theme });
}

/** Paints the stored theme before anything is drawn; a shell that is slow to answer gets 2 seconds. */
export async function startAppearance(): Promise<void> {
  let preference = appearance.read().preference;
  try {
    preference = await Promise.race([
      engine.settings().then((settings) => settings.appearance.theme),
      new Promise<never>((_, reject) => {
        setTimeout(() => reject(new Error('settings.read timed out')), READ_DEADLINE_MS);
      }),
    ]);
  } catch {
    // The default theme stands in until the window is opened again.
  }
  show(preference);
  systemIsDark().addEventListener('change', () => {
    if (appearance.read().preference === 'system') show('system');
  });
}

export const useAppearance = () => useStore(appearance);
