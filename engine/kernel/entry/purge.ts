import { AccountPurge } from '#engine/db/upkeep/purge.ts';
import type { PurgeRequest, PurgeResult } from '#shared/engine-process.ts';
import { errorText } from '#shared/errors.ts';
import type { TradingEngine } from '../engine.ts';

/**
 * Clears an account while nothing else runs yet: its sign-ins first, so that no secret outlives the
 * account it belongs to. A refusal or failure is an answer, and the engine goes on with its start.
 */
export async function runPurge(
  { context, services }: Pick<TradingEngine, 'context' | 'services'>,
  { mode, accountId }: PurgeRequest,
): Promise<PurgeResult> {
  const accounts = new AccountPurge(context.database);
  try {
    if (services.reads.keptCurrent().length) {
      throw new Error(
        'An account can only be removed or reset before any account is being kept current; the Engine Runtime does it as it starts.',
      );
    }
    const refusal = accounts.refusal(accountId);
    if (refusal !== null) throw new Error(refusal);
    if (mode === 'remove') {
      await context.ports.auth.forgetSignIn(accountId);
      await services.csfloatAccount.forgetKeys(accountId);
    }
    const { deleted } = accounts.purge(accountId, mode);
    const rows = Object.values(deleted).reduce((sum, count) => sum + count, 0);
    return { ok: true, accountId, mode, rows };
  } catch (error) {
    return { ok: false, accountId, mode, error: errorText(error) };
  }
}
