import { isFinalStep } from '#engine/db/schema/alphabets.ts';
import type { StepRow } from '#engine/db/work/steps.ts';
import type { CommandContext } from '../context.ts';

/** Brings a hop in step with its action. */
export function reflect({ work, now }: CommandContext, hop: StepRow): StepRow {
  return isFinalStep(hop) ? hop : work.follow(hop, now());
}

/** Brings every open hop of the account in step with its action. */
export function reflectOpen(context: CommandContext, accountId: string): void {
  const lagging = context.work.laggingHops(accountId);
  if (lagging.length === 0) return;
  context.database.transaction(() => {
    for (const hop of lagging) reflect(context, hop);
  });
}
