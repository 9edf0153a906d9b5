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
