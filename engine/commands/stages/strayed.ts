import { latestOfRef, mainInventoryRef } from '#engine/db/reads/surfaces.ts';
import { isProvenAbsent } from '#engine/db/work/chain-ends.ts';
import { casketRef } from '#engine/db/work/evidence.ts';
import type { HopParams } from '../admission/hops.ts';
import type { CommandContext } from '../context.ts';
import { reflect } from './reflect.ts';
import type { StageRound, Turn } from './round.ts';

/**
 * Deals with a move whose item has left its place meanwhile, and answers whether it was one. The
 * game may make a move after a look has shown it unmade, and an item may be traded away.
 */
export function settleStrayed(context: CommandContext, round: StageRound, turn: Turn): boolean {
  const { database, steps, now } = context;
  const { member, hop, action } = turn;
  const { account_id: accountId, local_id: localId } = member;
  const item = database.itemByLocalId(accountId, localId);
  const casketId = steps.params<HopParams>(hop)?.casketId;
  if (item === undefined || casketId === undefined) return false;
  const isRetrieval = hop.kind === 'RETRIEVE';

  if (item.location === 'MISSING') {
    // Of an item that went into a storage unit, the game tells only that it left.
    const goal = isRetrieval ? mainInventoryRef : casketRef(casketId);
    const look = latestOfRef(database, accountId, goal);
    if (look?.complete !== 1 || look.id < (item.location_obs ?? 0)) {
      round.waiting.add(goal);
      return true;
    }
    database.transaction(() => {
      steps.refuse(action.id, `Item ${localId} is missing`, now());
      reflect(context, hop);
    });
    return true;
  }

  const hasArrived = isRetrieval
    ? item.location === 'MAIN'
    : item.location === 'CASKET' && item.casket_id === casketId;
  if (!hasArrived || !isProvenAbsent(action)) return false;
  database.transaction(() => {
    database.resolveAction(action, item.location_obs, true, now());
    database.releaseSlot(accountId, action.id, isRetrieval);
    reflect(context, hop);
  });
  return true;
}
