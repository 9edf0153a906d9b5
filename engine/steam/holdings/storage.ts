import type { Consent } from '#engine/db/holdings/use-guards.ts';
import type { ActionRow } from '#engine/db/work/actions.ts';
import type { EngineContext } from '#engine/kernel/context.ts';
import type { ProofNeeds, ProofOwner } from '#engine/kernel/refresh/demand.ts';
import type { MutationAnswer } from '#shared/venues/mutation.ts';
import { lookAtUnits, lookIntoUnit } from './storage-looks.ts';
import { queueRetrieveStep, queueStoreStep, sendMove } from './storage-moves.ts';
import { queueRename, sendRename } from './storage-names.ts';
import { judgeStorage, proofOf } from './storage-proof.ts';

/** The storage units of each account: what lies in them, what goes in and out, and their names. */
export class StorageService implements ProofOwner {
  constructor(private readonly context: EngineContext) {}

  /** Looks at the list of storage units, and answers the observation. */
  syncUnits(accountId: string): Promise<number> {
    return lookAtUnits(this.context, accountId);
  }

  syncCasket(
    accountId: string,
    casketId: string,
  ): Promise<{ observationId: number; transport: 'cache' | 'wire' }> {
    return lookIntoUnit(this.context, accountId, casketId);
  }

  queueStoreStep(
    accountId: string,
    localId: string,
    casketId: string,
    stepId: string,
    consent?: readonly Consent[],
  ): ActionRow {
    return queueStoreStep(this.context, accountId, localId, casketId, stepId, consent);
  }

  queueRetrieveStep(
    accountId: string,
    localId: string,
    casketId: string,
    stepId: string,
    forListing?: boolean,
  ): ActionRow {
    return queueRetrieveStep(this.context, accountId, localId, casketId, stepId, forListing);
  }

  queueRename(accountId: string, casketId: string, name: string): ActionRow {
    return queueRename(this.context, accountId, casketId, name);
  }

  /** Sends a move. Ends as soon as the request is on its way; the answer follows. */
  send(actionId: string): Promise<{ answer: Promise<MutationAnswer> }> {
    return sendMove(this.context, actionId);
  }

  /** Sends a move or a rename, and waits for the game's answer. */
  async execute(actionId: string): Promise<MutationAnswer> {
    const action = this.context.database.action(actionId);
    if (action?.kind === 'RENAME_CASKET') return sendRename(this.context, action);
    return (await this.send(actionId)).answer;
  }

  needs(action: ActionRow): ProofNeeds {
    return proofOf(this.context, action);
  }

  reconcile(accountId: string, itemIds?: readonly string[]): void {
    judgeStorage(this.context, accountId, itemIds, (actionId) => {
      // Whatever refuses it now has taken the rename off, or a person will ask for it again.
      this.execute(actionId).catch(() => {});
    });
  }
}
