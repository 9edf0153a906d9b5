import type { ActionRow } from '#engine/db/work/actions.ts';
import { isProvenAbsent } from '#engine/db/work/chain-ends.ts';
import { resendPlanOf, resendPolicyOf } from '#engine/db/work/resend.ts';
import type { Stage } from '#engine/db/work/stages.ts';
import type { CommandContext } from '../context.ts';

/** When the command sends again what was proven absent; never, where another service does that. */
function resendAtMs({ database }: CommandContext, absent: ActionRow): number {
  if (resendPolicyOf(absent.kind).resend !== 'owner') return Number.POSITIVE_INFINITY;
  const plan = resendPlanOf(database, absent);
  return plan.kind === 'again' ? Date.parse(plan.retryAt) : Number.POSITIVE_INFINITY;
}

/** Whether an action that is ready may go out now: for the first time, or again. */
export function isDue(context: CommandContext, ready: ActionRow): boolean {
  return !isProvenAbsent(ready) || resendAtMs(context, ready) <= Date.parse(context.now());
}

/** The times at which something of the stage is to be sent again, the earliest first. */
export function resendTimesMs(context: CommandContext, stage: Stage): number[] {
  return context.work
    .absentActionsOfStage(stage)
    .map((absent) => resendAtMs(context, absent))
    .filter(Number.isFinite)
    .sort((a, b) => a - b);
}
