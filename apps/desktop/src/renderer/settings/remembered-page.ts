import type { SettingsPageId } from '../app/sections.ts';
import { readLocal, writeLocal } from '../lib/local-storage.ts';

const PAGE_KEY = 'kestrova.settings.page';

export function rememberSettingsPage(id: SettingsPageId): void {
  writeLocal(PAGE_KEY, id);
}

/** The page to open with, of those that can be shown now. */
export function rememberedPage(usable: readonly SettingsPageId[]): SettingsPageId {
  const stored = readLocal(PAGE_KEY);
  return (
    usable.find((id) => id === stored) ?? (usable.includes('overview') ? 'overview' : 'general')
  );
}
