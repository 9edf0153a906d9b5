import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import type { TradingDatabase } from '#engine/db/database.ts';
import { AccountPurge } from '#engine/db/upkeep/purge.ts';
import type { PurgeRequest, PurgeResult } from '#shared/engine-process.ts';
import { errorText } from '#shared/errors.ts';
import { removeSync } from '#shared/files.ts';
import type { TradingEngine } from '../engine.ts';
import type { Teller } from './open-record.ts';

/**
 * Clears an account while nothing else runs yet: its sign-ins first, so that no secret outlives the
 * account it belongs to. A refusal or failure is an answer, and the engine goes on with its start.
 */
export async function runPurge(
  { context, services }: Pick<TradingEngine, 'context' | 'services'>,
  { mode, accountId }: PurgeRequest,
): Promise<PurgeResult> {
  const { database } = context;
  const accounts = new AccountPurge(database);
  const mark = markOf(database);
  try {
    if (services.reads.keptCurrent().length) {
      throw new Error(
        'An account can only be removed or reset before any account is being kept current; the Engine Runtime does it as it starts.',
      );
    }
    const refusal = accounts.refusal(accountId, mode);
    if (refusal !== null) throw new Error(refusal);
    leaveMark(mark, accountId);
    if (mode === 'remove') {
      await context.ports.auth.forgetSignIn(accountId);
      await services.csfloatAccount.forgetKeys(accountId);
    }
    const { deleted } = accounts.purge(accountId, mode);
    const rows = Object.values(deleted).reduce((sum, count) => sum + count, 0);
    return { ok: true, accountId, mode, rows };
  } catch (error) {
    return { ok: false, accountId, mode, error: errorText(error) };
  } finally {
    removeSync(mark);
  }
}

/** Names the account for as long as it is being cleared, and longer only if that was cut off. */
const markOf = ({ raw }: TradingDatabase) => `${raw.name}.clearing`;

function leaveMark(mark: string, accountId: string): void {
  try {
    writeFileSync(mark, accountId);
  } catch {
    // On a full disk, clearing an account may be just what makes room.
  }
}

/** The record takes back by itself what a killed engine had deleted. A person has to hear of it. */
export function tellCutOffPurge(database: TradingDatabase, tell: Teller): void {
  const mark = markOf(database);
  if (!existsSync(mark)) return;
  const accountId = readFileSync(mark, 'utf8');
  removeSync(mark);
  if (database.latestObservation(accountId, 'gc-inventory') === undefined) return;
  const name = database.account(accountId)?.account_name ?? accountId;
  tell.news(
    `The data of ${name} was not deleted`,
    'Kestrova ended while it did that, so all of it is still there. Reset or remove the account again if you still want to.',
  );
}
