import type { TradingDatabase } from '#engine/db/database.ts';
import type { Authority } from '#engine/db/schema/alphabets.ts';
import { loneStep } from '#engine/db/work/lone.ts';
import type { StepRow } from '#engine/db/work/steps.ts';

/** Who asks, and the id by which the same request is known when it comes again. */
export interface Decided {
  commandId?: string;
  authority?: Authority;
}

const NAMES = { BUY_ORDER_CREATE: 'a buy order', BUY_ORDER_CANCEL: 'a buy-order cancel' };

/** The hop of a command that was admitted before. */
export function admittedHop(
  database: TradingDatabase,
  accountId: string,
  kind: keyof typeof NAMES,
  { commandId }: Decided,
): StepRow | undefined {
  if (commandId === undefined || !database.command(commandId)) return undefined;
  const hop = loneStep(database, commandId);
  if (hop?.account_id !== accountId || hop.kind !== kind) {
    throw new Error(`Command ${commandId} is not ${NAMES[kind]} of this account`);
  }
  return hop;
}
