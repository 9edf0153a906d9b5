/*
 * Checks the shell's settings and its notifications state at run time, and derives each static
 * type from its schema through `z.infer`, so that check and type change together. The section
 * schemas are constants that `desktopSettingsSchema` composes, so they have to stand above it.
 * Objects are strict and no field has a default: an unknown key or a missing section fails the
 * parse instead of being dropped or filled in.
 */
import { z } from 'zod';
import { textOf } from '#shared/commands/fields.ts';
import { THEME_PREFERENCES } from '#shared/themes/themes.ts';

// The strict forms of the shell's own documents, from which the commands that change them take
// their fields. Pages import only types, through settings.ts, so the validator stays out of them.

export const appearanceSettingsSchema = z.strictObject({
  theme: z.enum(THEME_PREFERENCES),
});
export type AppearanceSettings = z.infer<typeof appearanceSettingsSchema>;

/**
 * Both switches are required, because `launchFor` takes an account's entry whole and does not fill
 * a missing one from the default.
 */
export const accountLaunchSchema = z.strictObject({
  signIn: z.boolean(),
  cs2: z.boolean(),
});
export type AccountLaunch = z.infer<typeof accountLaunchSchema>;

/**
 * The pattern checks only the shape: "EUR" passes, "eur" and "EURO" fail, and three capitals that
 * name no currency pass too. Null means that no base is set, which `baseCurrencyOf` reads as USD.
 */
export const currencySettingsSchema = z.strictObject({
  base: z
    .string()
    .regex(/^[A-Z]{3}$/)
    .nullable(),
  baseSource: z.enum(['first-account', 'chosen']),
  showAccountPagesInBase: z.boolean(),
});
export type CurrencySettings = z.infer<typeof currencySettingsSchema>;

export const csfloatSettingsSchema = z.strictObject({
  protection: z.boolean(),
});

export const hostUrlSchema = z
  .string()
  .refine((url) => url.length <= 512 && /^https?:\/\//i.test(url) && URL.canParse(url), {
    error: 'An engine host URL starts with http:// or https://',
  });

/**
 * Each kind is strict by itself, so a `url` left on a "local" connection fails the parse.
 */
export const engineConnectionSchema = z.discriminatedUnion('kind', [
  z.strictObject({ kind: z.literal('local') }),
  z.strictObject({ kind: z.literal('remote'), url: hostUrlSchema, label: textOf(0, 64) }),
]);
export type EngineConnection = z.infer<typeof engineConnectionSchema>;

export const promptsSettingsSchema = z.strictObject({
  kestrovaSignIn: z.enum(['show', 'hidden']),
});
export type PromptsSettings = z.infer<typeof promptsSettingsSchema>;

function isTimeZone(zone: string): boolean {
  try {
    // The constructor throws a RangeError for a zone that the runtime does not know; the formatter
    // itself is not kept. "UTC" passes, "Mars/Base" does not.
    new Intl.DateTimeFormat('en', { timeZone: zone });
    return true;
  } catch {
    return false;
  }
}

/**
 * Null goes past all the checks on the string, since `nullable` wraps the whole chain.
 */
export const timeSettingsSchema = z.strictObject({
  zone: z
    .string()
    .min(1)
    .max(64)
    .refine(isTimeZone, { error: 'Not a time zone this build knows' })
    .nullable(),
});
export type TimeSettings = z.infer<typeof timeSettingsSchema>;

/**
 * Whole percents with both ends allowed: a fifth is 20, while 0.2 passes as a fifth of one
 * percent.
 */
const sharePercent = z.number().min(0).max(100);

export const appliedValueSettingsSchema = z.strictObject({
  sameStickerPercent: sharePercent,
  mixedStickerPercent: sharePercent,
  charmPercent: sharePercent,
});
export type AppliedValueSettings = z.infer<typeof appliedValueSettingsSchema>;

export const desktopSettingsSchema = z.strictObject({
  version: z.literal(1),
  appearance: appearanceSettingsSchema,
  accounts: z.record(z.string().min(1), accountLaunchSchema),
  currency: currencySettingsSchema,
  csfloat: csfloatSettingsSchema,
  engine: engineConnectionSchema,
  prompts: promptsSettingsSchema,
  time: timeSettingsSchema,
  appliedValue: appliedValueSettingsSchema,
});
export type DesktopSettings = z.infer<typeof desktopSettingsSchema>;

/** Where an account's facts have been announced up to; the engine's cursor, kept as it came. */
export const factCursorSchema = z.strictObject({ at: z.string(), id: z.string() });
export type FactCursor = z.infer<typeof factCursorSchema>;

/**
 * An account can be missing here or be present with a null watermark; both forms pass, so a reader
 * has to handle each.
 */
export const notificationsStateSchema = z.strictObject({
  version: z.literal(1),
  accounts: z.record(z.string().min(1), z.strictObject({ watermark: factCursorSchema.nullable() })),
});
export type NotificationsState = z.infer<typeof notificationsStateSchema>;
