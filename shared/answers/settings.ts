/*
 * Gives pages the settings types without loading the validator, along with the default document
 * and two lookups that fall back where a setting is not there.
 */
import { DEFAULT_THEME_PREFERENCE } from '#shared/themes/themes.ts';
import type { DesktopSettings } from './settings-schemas.ts';

export type {
  AccountLaunch,
  AppearanceSettings,
  AppliedValueSettings,
  CurrencySettings,
  DesktopSettings,
  EngineConnection,
  FactCursor,
  NotificationsState,
  PromptsSettings,
  TimeSettings,
} from './settings-schemas.ts';

/**
 * `Readonly` guards only the top level, so copy a nested section before changing it.
 */
export const DEFAULT_SETTINGS: Readonly<DesktopSettings> = {
  version: 1,
  appearance: { theme: DEFAULT_THEME_PREFERENCE },
  accounts: {},
  currency: { base: null, baseSource: 'first-account', showAccountPagesInBase: false },
  csfloat: { protection: true },
  engine: { kind: 'local' },
  prompts: { kestrovaSignIn: 'show' },
  time: { zone: null },
  appliedValue: { sameStickerPercent: 20, mixedStickerPercent: 10, charmPercent: 80 },
};

export const DEFAULT_LAUNCH = { signIn: true, cs2: true } as const;

export function launchFor(
  settings: Pick<DesktopSettings, 'accounts'>,
  accountId: string,
): { signIn: boolean; cs2: boolean } {
  // An account may be called "constructor"; only the map's own entries are settings.
  const own = Object.hasOwn(settings.accounts, accountId) ? settings.accounts[accountId] : null;
  // The fallback replaces the entry as a whole: a stored `{ signIn: false, cs2: false }` stays as
  // it is, and only a missing entry gives the shared default object, which callers must not
  // change.
  return own ?? DEFAULT_LAUNCH;
}

export function baseCurrencyOf(settings: Pick<DesktopSettings, 'currency'>): string {
  // `baseSource` plays no part here; a null base gives USD whichever source is stored.
  return settings.currency.base ?? 'USD';
}
