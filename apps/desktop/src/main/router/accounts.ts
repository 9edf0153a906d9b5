/*
 * Answers the commands that remove or reset an account, and those about refreshing. Removal and
 * reset share one purge, which restarts the engine. Only a removal that succeeded goes on to tidy
 * what the desk itself keeps about the account, one step after another, and a step that fails is
 * logged and passed over. The refresh status hands on the engine's rows and, with a local engine,
 * also tells the market when accounts need Steam.
 */
import type { PurgeRequest, PurgeResult } from '#shared/engine-process.ts';
import type { Answers } from './answers.ts';
import type { ShellServices } from './services.ts';

export function accountAnswers(services: ShellServices) {
  async function purge(request: PurgeRequest): Promise<PurgeResult> {
    const result = await services.engineHost.restartWithPurge(request);
    // The counts are dropped whether or not the purge succeeded.
    services.holdingsCounts.forget(request.accountId);
    return result;
  }

  async function remove(accountId: string): Promise<PurgeResult> {
    // Afterwards nobody can say which picture was the account's.
    const avatar = await ownAvatarOf(accountId).catch(() => null);
    const result = await purge({ accountId, mode: 'remove' });
    if (!result.ok) return result;
    await forget('settings', () => services.settings.forgetAccount(accountId));
    await forget('notifications watermark', () => services.notifications.forgetAccount(accountId));
    await forget('value history', () =>
      services.market.host.store.write('forgetValuations', accountId),
    );
    if (avatar) await forget('picture', () => services.images.forget(avatar));
    return result;
  }

  /** None where another account shows the same picture. */
  async function ownAvatarOf(accountId: string): Promise<string | null> {
    const accounts = await services.engineHost.invoke({ type: 'accounts.list' });
    const avatar = accounts.find(({ id }) => id === accountId)?.avatarRef ?? null;
    // Without a picture avatar is null, and the answer is null whichever way this turns out.
    const isShared = accounts.some(({ id, avatarRef }) => id !== accountId && avatarRef === avatar);
    return isShared ? null : avatar;
  }

  return {
    'accounts.remove': ({ accountId }) => remove(accountId),
    'accounts.reset': ({ accountId }) => purge({ accountId, mode: 'reset' }),
    'refresh.status': async (command) => {
      const rows = await services.engineHost.invoke(command);
      // A remote engine's Steam counts another address than this computer's.
      if (services.engineHost.status().kind === 'remote') return rows;
      if (rows.some(({ needsSteam }) => needsSteam)) services.market.host.giveWay();
      for (const { reason, heldUntil } of rows) {
        if (reason !== 'steam-rests' || !heldUntil) continue;
        services.market.host.letAccountsFirst(Date.parse(heldUntil));
      }
      return rows;
    },
    'refresh.scope': (command) => {
      // Only the first account is passed on, or null when the list is empty.
      services.onScope(command.accountIds[0] ?? null);
      return services.engineHost.invoke(command);
    },
  } satisfies Answers;
}

/** The account is gone by now, so what cannot be tidied up after it must not read as a failure. */
async function forget(what: string, tidy: () => unknown): Promise<void> {
  // The await inside the try catches a tidy that throws at once as well as one whose promise
  // rejects.
  try {
    await tidy();
  } catch (error) {
    console.warn(`Could not forget the removed account's ${what}`, error);
  }
}
