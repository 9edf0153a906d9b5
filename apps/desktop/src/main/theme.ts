import type { WindowColours } from '#platform/platform.ts';
import type { AppearanceSettings } from '#shared/answers/settings.ts';
import { resolveTheme, windowColours } from '#shared/themes/themes.ts';

/** The colours around and behind the page, in either mode of the operating system. */
export function coloursOf({ theme }: AppearanceSettings): WindowColours {
  const inMode = (systemPrefersDark: boolean) => resolveTheme(theme, systemPrefersDark);
  return {
    scheme: theme === 'system' ? 'system' : inMode(true).scheme,
    background: {
      dark: windowColours(inMode(true)).background,
      light: windowColours(inMode(false)).background,
    },
  };
}
