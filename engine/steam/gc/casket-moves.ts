import type { MutationAnswer } from '#shared/venues/mutation.ts';
import type { Recognise } from './waits.ts';

const CASKET_FULL = 1011;
const CASKET_ADDED = 1013;
const CASKET_REMOVED = 1014;
const INVENTORY_FULL = 1015;

export interface CasketMove {
  /** Into the storage unit, or out of it. */
  adding: boolean;
  casketId: string;
  itemId: string;
}

/** What shows that the game made the move, or names the storage unit as the reason why not. */
export function moveProof({ adding, casketId, itemId }: CasketMove): Recognise<number> {
  const made = adding ? CASKET_ADDED : CASKET_REMOVED;
  const refused = adding ? CASKET_FULL : INVENTORY_FULL;
  return (news) => {
    switch (news.kind) {
      case 'removed':
        return adding && news.itemId === itemId ? made : undefined;
      case 'acquired':
        // An item that still names the storage unit was only seen in there.
        return !adding && news.item.id === itemId && news.item.casket_id !== casketId
          ? made
          : undefined;
      case 'changed': {
        const isInside = news.item.casket_id === casketId;
        return news.item.id === itemId && isInside === adding ? made : undefined;
      }
      case 'notice':
        return news.type === refused && news.itemIds[0] === casketId ? refused : undefined;
    }
  };
}

export function answerOfMove(proof: number): MutationAnswer {
  switch (proof) {
    case CASKET_FULL:
      return { kind: 'DEFINITIVELY_REJECTED', reason: 'casket-full', raw: proof };
    case INVENTORY_FULL:
      return { kind: 'DEFINITIVELY_REJECTED', reason: 'inventory-full', raw: proof };
    default: {
      const notice = proof === CASKET_ADDED ? 'CasketAdded' : 'CasketRemoved';
      return { kind: 'SUBMITTED', evidence: `${notice} notification`, raw: proof };
    }
  }
}
