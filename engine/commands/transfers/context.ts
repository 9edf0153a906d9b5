import { AssetEvidenceStore } from '#engine/db/trades/evidence.ts';
import { TransferBatches } from '#engine/db/trades/transfer-batches.ts';
import type { ActionRow } from '#engine/db/work/actions.ts';
import { WorkSteps } from '#engine/db/work/work-steps.ts';
import type { CommandsFacade, EngineContext, ReadsFacade } from '#engine/kernel/context.ts';
import type { MutationAnswer } from '#shared/venues/mutation.ts';
import type { CommandNeighbours } from '../context.ts';
import type { TransferPlanner } from './planner.ts';

/** What transfers ask of the trade service. `validate` throws to keep a request back. */
interface Trades {
  syncTradeLink(accountId: string): Promise<void>;
  syncHold(accountId: string, destinationAccountId: string): Promise<void>;
  sendOffer(action: ActionRow, validate: () => void): Promise<MutationAnswer>;
  acceptOffer(action: ActionRow, validate: () => void): Promise<MutationAnswer>;
  cancelOffer(action: ActionRow, validate: () => void): Promise<MutationAnswer>;
  postObservedDelivery(accountId: string, tradeId: string): void;
}

export interface TransferNeighbours {
  planner: TransferPlanner;
  trades: Trades;
  inventory: { connectGc(accountId: string): Promise<unknown> };
  storage: Pick<CommandNeighbours['storage'], 'queueRetrieveStep'>;
  reads: ReadsFacade;
  commands: CommandsFacade;
}

/** What every step of a transfer works with. */
export function transferContext(engine: EngineContext, neighbours: TransferNeighbours) {
  return {
    ...engine,
    ...neighbours,
    batches: new TransferBatches(engine.database),
    steps: new WorkSteps(engine.database),
    evidence: new AssetEvidenceStore(engine.database),
  };
}

export type TransferContext = ReturnType<typeof transferContext>;

/**
 * Whether Steam would take a request as that very account's. One sent without a sign-in goes
 * nowhere, and would still have to be treated as one that may have arrived.
 */
export async function isSignedIn(
  { database, ports }: EngineContext,
  accountId: string,
): Promise<boolean> {
  const status = await ports.auth.status(accountId);
  return (
    status.kind === 'authenticated' && status.steamId64 === database.account(accountId)?.steam_id64
  );
}
