import { type ZodObject, z } from 'zod';
import {
  DEFAULT_LAUNCH,
  DEFAULT_SETTINGS,
  type DesktopSettings,
} from '#shared/answers/settings.ts';
import {
  accountLaunchSchema,
  appearanceSettingsSchema,
  appliedValueSettingsSchema,
  csfloatSettingsSchema,
  currencySettingsSchema,
  engineConnectionSchema,
  promptsSettingsSchema,
  timeSettingsSchema,
} from '#shared/answers/settings-schemas.ts';
import { isObject } from '#shared/json.ts';
import { readEntries } from './document.ts';

/**
 * Reads a document that another build or an editor may have written. Whatever fails takes its
 * default and all else is kept; null means that this is no settings document at all.
 */
export function readSettingsLeniently(value: unknown): DesktopSettings | null {
  if (!isObject(value) || typeof value.version !== 'number') return null;
  const defaults = DEFAULT_SETTINGS;
  return {
    version: 1,
    appearance: fieldByField(appearanceSettingsSchema, value.appearance, defaults.appearance),
    accounts: readEntries(value.accounts, (launch) =>
      fieldByField(accountLaunchSchema, launch, DEFAULT_LAUNCH),
    ),
    currency: fieldByField(currencySettingsSchema, value.currency, defaults.currency),
    csfloat: fieldByField(csfloatSettingsSchema, value.csfloat, defaults.csfloat),
    // Half an address or half a zone is worse than none, so these two stand or fall whole.
    engine: wholeOr(engineConnectionSchema, value.engine, defaults.engine),
    prompts: fieldByField(promptsSettingsSchema, value.prompts, defaults.prompts),
    time: wholeOr(timeSettingsSchema, value.time, defaults.time),
    appliedValue: fieldByField(
      appliedValueSettingsSchema,
      value.appliedValue,
      defaults.appliedValue,
    ),
  };
}

function fieldByField<T extends object>(
  schema: ZodObject & z.ZodType<T>,
  value: unknown,
  defaults: T,
): T {
  const fields = isObject(value) ? value : {};
  const kept = Object.entries(schema.shape)
    .filter(([field, form]) => z.safeParse(form, fields[field]).success)
    .map(([field]) => [field, fields[field]]);
  return schema.parse({ ...defaults, ...Object.fromEntries(kept) });
}

function wholeOr<T>(schema: z.ZodType<T>, value: unknown, fallback: T): T {
  const read = schema.safeParse(value);
  return read.success ? read.data : fallback;
}
