/*
 * Keeps the desk's settings as one JSON document with a writer for each section. A writer copies
 * the settings in force, swaps its own section and hands the whole to the inherited write, which
 * checks it, replaces the file and only then puts it in force. A write that throws therefore
 * leaves the settings in force as they were. Call load before the first write, or the defaults are
 * what gets copied over a stored document.
 */
import {
  type AccountLaunch,
  type AppearanceSettings,
  type AppliedValueSettings,
  type CurrencySettings,
  DEFAULT_SETTINGS,
  type DesktopSettings,
  type EngineConnection,
  type PromptsSettings,
  type TimeSettings,
} from '#shared/answers/settings.ts';
import { desktopSettingsSchema } from '#shared/answers/settings-schemas.ts';
import { StoredDocument } from './document.ts';
import { readSettingsLeniently } from './lenient.ts';

/** The trader's settings; each write changes one section and answers the whole document. */
export class SettingsStore extends StoredDocument<DesktopSettings> {
  constructor(file: string, now: () => Date) {
    const form = {
      schema: desktopSettingsSchema,
      readLeniently: readSettingsLeniently,
      initial: DEFAULT_SETTINGS,
      consequence: 'the defaults apply',
    };
    super(file, form, now);
  }

  writeAppearance(appearance: AppearanceSettings): DesktopSettings {
    return this.write({ ...this.current(), appearance });
  }

  writeLaunch(accountId: string, launch: AccountLaunch): DesktopSettings {
    const accounts = { ...this.current().accounts, [accountId]: launch };
    return this.write({ ...this.current(), accounts });
  }

  /**
   * Copies the section first, so that its other fields survive the change of this one.
   */
  writeCsfloatProtection(protection: boolean): DesktopSettings {
    const csfloat = { ...this.current().csfloat, protection };
    return this.write({ ...this.current(), csfloat });
  }

  writeCurrency(currency: CurrencySettings): DesktopSettings {
    return this.write({ ...this.current(), currency });
  }

  writeEngine(engine: EngineConnection): DesktopSettings {
    return this.write({ ...this.current(), engine });
  }

  writePrompts(prompts: PromptsSettings): DesktopSettings {
    return this.write({ ...this.current(), prompts });
  }

  writeTime(time: TimeSettings): DesktopSettings {
    return this.write({ ...this.current(), time });
  }

  writeAppliedValue(appliedValue: AppliedValueSettings): DesktopSettings {
    return this.write({ ...this.current(), appliedValue });
  }

  /** Values need a currency: the first account's wallet gives one until the trader chooses. */
  pinBaseCurrency(code: string): DesktopSettings {
    const { currency } = this.current();
    // Only the first pin counts: with 'GBP' in place, a later 'EUR' gets the current settings back
    // and nothing is written.
    if (currency.base !== null) return this.current();
    return this.writeCurrency({ ...currency, base: code, baseSource: 'first-account' });
  }

  forgetAccount(accountId: string): DesktopSettings {
    // An account without an entry of its own causes no write. The check for ownership keeps
    // inherited names from passing as accounts.
    if (!Object.hasOwn(this.current().accounts, accountId)) return this.current();
    const { [accountId]: _forgotten, ...accounts } = this.current().accounts;
    return this.write({ ...this.current(), accounts });
  }
}
