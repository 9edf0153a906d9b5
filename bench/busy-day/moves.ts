import type { ActionRow } from '#engine/db/work/actions.ts';
import { attemptCount } from '#engine/db/work/attempts.ts';
import { casketRef } from '#engine/db/work/evidence.ts';
import { mirror, refuse } from '#engine/db/work/mirror.ts';
import { ObservationRequired } from '#engine/db/work/preconditions.ts';
import { resendPlan, resendPolicyOf } from '#engine/db/work/resend.ts';
import { openSteps } from '#engine/db/work/steps.ts';
import type { TradingEngine } from '#engine/kernel/engine.ts';
import type { MoveParams } from '#engine/steam/holdings/storage-moves.ts';
import { errorText } from '#shared/errors.ts';

const LOOK_EVERY_MS = 10_000;

/**
 * Carries an account's moves into and out of storage units to their end, in place of the service
 * that will carry whole commands: it sends what is READY, and again when its time has come.
 */
export async function carryMoves(engine: TradingEngine, accountId: string): Promise<never> {
  const { database, ports, now } = engine.context;
  for (;;) {
    for (const hop of openSteps(database, accountId, ['STORE', 'RETRIEVE'])) {
      const action = hop.action_id === null ? undefined : database.action(hop.action_id);
      if (action === undefined) continue;
      if (action.state === 'READY' && isTime(engine, action)) await sendMove(engine, action);
      mirror(database, action.id, now());
    }
    await ports.clock.sleep(LOOK_EVERY_MS);
  }
}

function isTime({ context: { database, now } }: TradingEngine, action: ActionRow): boolean {
  if (action.resolution !== 'OBSERVED_NOT_APPLIED') return true;
  const attempts = attemptCount(database, action.id);
  const plan = resendPlan(resendPolicyOf(action.kind), attempts, action.updated_at);
  return plan.kind === 'again' && plan.retryAt <= now();
}

async function sendMove({ context, services }: TradingEngine, action: ActionRow): Promise<void> {
  const { database, now } = context;
  try {
    await services.storageService?.execute(action.id);
  } catch (error) {
    if (error instanceof ObservationRequired) {
      // An item that nobody finds in the one place may lie in the other.
      const { casketId } = database.actionParams<MoveParams>(action);
      for (const ref of [error.want, casketRef(casketId)]) {
        const need = { ref, startedAfter: now(), priority: 'work' } as const;
        await services.reads?.need(action.account_id, need);
      }
    } else {
      refuse(database, action.id, errorText(error), now());
    }
  }
}
