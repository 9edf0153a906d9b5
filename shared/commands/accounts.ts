import { z } from 'zod';
import { accountId, accountIds, accountScope, command, text, textOf, uuid } from './fields.ts';

const accountName = textOf(1, 64);

/** Signing in, the accounts the engine holds, their sessions, and how eagerly they are read. */
export const accountCommands = [
  command('auth.beginQr'),
  command('auth.pollQr', { sessionHandle: uuid }),
  command('auth.credentials', { username: text, password: text }),
  command('auth.guard', { sessionHandle: uuid, code: textOf(4, 10) }),
  command('auth.cancel', { sessionHandle: uuid }),
  command('auth.refresh', { accountId }),

  command('accounts.list'),
  command('accounts.add', {
    accountId: accountName,
    steamId64: z.string().regex(/^7656119\d{10}$/),
    accountName,
  }),
  command('accounts.clearable', { accountId }),

  command('session.status', { accountIds: accountScope }),
  command('session.connect', {
    accountId,
    cs2: z.boolean().optional(),
    // A person has pressed Connect, and may be asked to open their keyring.
    asked: z.boolean().optional(),
  }),
  command('session.signOut', { accountId }),

  command('refresh.now', { accountIds: accountScope }),
  command('refresh.resume'),
  command('refresh.status', { accountIds: accountScope }),
  // The accounts on screen. None at all is an answer too: nobody is looking.
  command('refresh.scope', { accountIds }),
] as const;
