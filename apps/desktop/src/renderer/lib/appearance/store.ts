import type { Theme } from '#shared/themes/theme.ts';
import {
  DEFAULT_THEME_PREFERENCE,
  resolveTheme,
  type ThemePreference,
} from '#shared/themes/themes.ts';
import { withDeadline } from '../deadline.ts';
import { engine } from '../engine.ts';
import { createStore, useStore } from '../store.ts';
import { paint } from './palette.ts';

interface Appearance {
  /** What the trader chose; "system" leaves the theme to the operating system. */
  preference: ThemePreference;
  theme: Theme;
}

/** How long the window waits for the stored theme before it draws in the default one. */
const READ_DEADLINE_MS = 2000;

const appearance = createStore<Appearance>({
  preference: DEFAULT_THEME_PREFERENCE,
  theme: resolveTheme(DEFAULT_THEME_PREFERENCE, true),
});

const darkQuery = globalThis.matchMedia?.('(prefers-color-scheme: dark)');

/** Paints the stored theme and follows the operating system from then on. Never fails. */
export async function startAppearance(): Promise<void> {
  let { preference } = appearance.read();
  try {
    preference = (await withDeadline(engine.settings(), READ_DEADLINE_MS)).appearance.theme;
  } catch {
    // The default theme stands in until the trader chooses one or the window loads again.
  }
  refreshAppearance(preference);
  darkQuery?.addEventListener('change', () => {
    if (appearance.read().preference === 'system') refreshAppearance('system');
  });
}

/** Paints a theme once the shell has stored it, so that a failure changes nothing. */
export async function chooseTheme(preference: ThemePreference): Promise<void> {
  const stored = await engine.writeAppearance({ theme: preference });
  refreshAppearance(stored.appearance.theme);
}

function refreshAppearance(preference: ThemePreference): void {
  // Where the page cannot tell, the system counts as dark.
  const theme = resolveTheme(preference, darkQuery?.matches ?? true);
  paint(theme);
  appearance.publish({ preference, theme });
}

export function useAppearance(): Appearance {
  return useStore(appearance);
}
