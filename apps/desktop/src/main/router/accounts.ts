import type { PurgeRequest, PurgeResult } from '#shared/engine-process.ts';
import type { Answers } from './answers.ts';
import type { ShellServices } from './services.ts';

export function accountAnswers(services: ShellServices): Answers {
  async function purge(request: PurgeRequest): Promise<PurgeResult> {
    const result = await services.engineHost.restartWithPurge(request);
    services.holdingsCounts.forget(request.accountId);
    if (result.ok && request.mode === 'remove') forget(request.accountId);
    return result;
  }

  // The account is gone by now, so what cannot be tidied up after it must not read as a failure.
  function forget(accountId: string): void {
    try {
      services.settings.forgetAccount(accountId);
    } catch (error) {
      console.warn("Could not forget the removed account's settings", error);
    }
    try {
      services.notifications.forgetAccount(accountId);
    } catch (error) {
      console.warn("Could not forget the removed account's notifications watermark", error);
    }
  }

  return {
    'accounts.remove': ({ accountId }) => purge({ accountId, mode: 'remove' }),
    'accounts.reset': ({ accountId }) => purge({ accountId, mode: 'reset' }),
    'refresh.scope': (command) => {
      services.onScope(command.accountIds[0] ?? null);
      return services.engineHost.invoke(command);
    },
  };
}
