import { z } from 'zod';
import {
  accountLaunchSchema,
  appearanceSettingsSchema,
  appliedValueSettingsSchema,
  currencySettingsSchema,
  factCursorSchema,
  hostUrlSchema,
  promptsSettingsSchema,
  timeSettingsSchema,
} from '../answers/settings-schemas.ts';
import { accountId, command, textOf } from './fields.ts';

/** Where a page of the engine host is laid over the window, in window pixels. */
const hostPageBoundsSchema = z.strictObject({
  x: z.number(),
  y: z.number(),
  width: z.number().min(0),
  height: z.number().min(0),
});

/** The desk itself: its release, its engine, its settings and the maker's member account. */
export const deskCommands = [
  command('release.status'),
  command('release.check'),
  command('release.install'),
  command('release.notes'),

  command('engine.status'),
  command('engine.connect', {
    url: hostUrlSchema,
    label: textOf(0, 64),
    // Left empty, the token stored for this address is used.
    token: textOf(0, 512),
  }),
  command('engine.disconnect'),
  command('engine.pages'),
  command('engine.showPage', { id: textOf(1, 64), bounds: hostPageBoundsSchema }),
  command('engine.hidePage'),

  command('settings.read'),
  command('settings.write', { appearance: appearanceSettingsSchema }),
  command('settings.launch', { accountId, launch: accountLaunchSchema }),
  command('settings.prompts', { prompts: promptsSettingsSchema }),
  command('settings.currency', { currency: currencySettingsSchema }),
  command('settings.time', { time: timeSettingsSchema }),
  command('settings.appliedValue', { appliedValue: appliedValueSettingsSchema }),

  command('kestrova.status'),
  command('kestrova.signIn'),
  command('kestrova.cancelSignIn'),
  command('kestrova.verify'),
  command('kestrova.signOut'),

  command('notifications.state'),
  command('notifications.seen', { accountId, watermark: factCursorSchema.nullable() }),

  command('accounts.remove', { accountId }),
  command('accounts.reset', { accountId }),
] as const;
