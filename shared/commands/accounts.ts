import { z } from 'zod';
import { accountId, accountIds, accountScope, command, text, textOf, uuid } from './fields.ts';

const accountName = textOf(1, 64);

/** Signing in, the accounts the engine holds, their sessions, and how eagerly they are read. */
export const accountCommands = [
  // Named, the account is the only one whose phone may approve.
  command('auth.beginQr', 'local', { accountId: accountId.optional() }),
  command('auth.pollQr', 'local', { sessionHandle: uuid }),
  command('auth.credentials', 'local', { username: text, password: text }),
  command('auth.guard', 'local', { sessionHandle: uuid, code: textOf(4, 10) }),
  command('auth.cancel', 'local', { sessionHandle: uuid }),
  command('auth.refresh', 'local', { accountId }),

  command('accounts.list', 'local'),
  command('accounts.add', 'local', {
    accountId: accountName,
    steamId64: z.string().regex(/^7656119\d{10}$/),
    accountName,
  }),
  command('accounts.clearable', 'local', { accountId }),

  command('session.status', 'local', { accountIds: accountScope }),
  command('session.connect', 'local', {
    accountId,
    cs2: z.boolean().optional(),
    // A person has pressed Connect, and may be asked to open their keyring.
    asked: z.boolean().optional(),
  }),
  command('session.signOut', 'local', { accountId }),

  command('refresh.now', 'local', { accountIds: accountScope }),
  command('refresh.resume', 'local'),
  command('refresh.status', 'local', { accountIds: accountScope }),
  // The accounts on screen. None at all is an answer too: nobody is looking.
  command('refresh.scope', 'local', { accountIds }),
] as const;
