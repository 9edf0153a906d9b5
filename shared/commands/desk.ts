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
  command('release.status', 'always'),
  command('release.check', 'always'),
  command('release.install', 'always'),
  command('release.notes', 'always'),

  command('engine.status', 'local'),
  command('engine.connect', 'local', {
    url: hostUrlSchema,
    label: textOf(0, 64),
    // Left empty, the token stored for this address is used.
    token: textOf(0, 512),
  }),
  command('engine.disconnect', 'local'),
  command('engine.pages', 'local'),
  command('engine.showPage', 'local', { id: textOf(1, 64), bounds: hostPageBoundsSchema }),
  command('engine.hidePage', 'local'),

  command('settings.read', 'local'),
  command('settings.write', 'local', { appearance: appearanceSettingsSchema }),
  command('settings.launch', 'local', { accountId, launch: accountLaunchSchema }),
  command('settings.prompts', 'local', { prompts: promptsSettingsSchema }),
  command('settings.currency', 'local', { currency: currencySettingsSchema }),
  command('settings.time', 'local', { time: timeSettingsSchema }),
  command('settings.appliedValue', 'local', { appliedValue: appliedValueSettingsSchema }),

  // A person agrees that no stored sign-in can be read any more.
  command('vault.giveUp', 'local'),

  command('kestrova.status', 'local'),
  command('kestrova.signIn', 'local'),
  command('kestrova.cancelSignIn', 'local'),
  command('kestrova.verify', 'local'),
  command('kestrova.signOut', 'local'),

  command('notifications.state', 'local'),
  command('notifications.seen', 'local', { accountId, watermark: factCursorSchema.nullable() }),

  command('accounts.remove', 'local', { accountId }),
  command('accounts.reset', 'local', { accountId }),
] as const;
