import { type ItemMove, misplaced, placeFor } from '#engine/db/work/place-for.ts';
import type { CommandContext } from '../context.ts';
import { reflect } from './reflect.ts';
import { noteForProof, type StageRound, searchFor, type Turn } from './round.ts';

/**
 * Deals with a move whose item no longer lies where the move begins, and answers whether it was one.
 * The game may make a move after a look has shown it unmade, and the owner moves, uses up and trades
 * away items himself.
 */
export function settleStrayed(context: CommandContext, round: StageRound, turn: Turn): boolean {
  const { database, steps, now } = context;
  const { member, hop, action } = turn;
  const { account_id: accountId, local_id: localId } = member;
  const item = database.itemByLocalId(accountId, localId);
  const { casketId } = database.actionParams<ItemMove>(action);
  const kind = action.kind as ItemMove['kind'];
  if (item === undefined) return false;
  const end = (write: () => void) => {
    database.transaction(() => {
      write();
      reflect(context, hop);
    });
    return true;
  };
  const arrived = () =>
    end(() => {
      database.resolveAction(action, item.location_obs, true, now());
      database.releaseSlot(accountId, action.id, item.location === 'MAIN');
    });
  switch (placeFor({ kind, casketId }, item)) {
    case 'to-do':
      return false;
    case 'done':
      return arrived();
    case 'elsewhere':
      // It is fetched from wherever it lies, but what its owner has put away is left there.
      if (kind === 'RETRIEVE_FROM_CASKET' && item.casket_id !== member.destination) return false;
      if (kind === 'RETRIEVE_FROM_CASKET') return arrived();
      return end(() => steps.refuse(action.id, misplaced(item), now()));
    case 'gone':
      if (searchFor(context, round, item, casketId)) return true;
      if (database.latestAttempt(action.id) === undefined) {
        return end(() => steps.refuse(action.id, misplaced(item), now()));
      }
      // The game may have made the move when it was last asked, and tell minutes late where the item is.
      round.inFlight += 1;
      noteForProof(context, round, turn);
      return end(() => database.setActionState(action.id, 'AWAITING_OBSERVATION', now()));
  }
}
