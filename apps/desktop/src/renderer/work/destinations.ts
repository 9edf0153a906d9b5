import type { GlyphName } from '../kit/icon.tsx';
import { VENUE_NAME, type VenueId } from '../lib/marketplaces.ts';
import type { WorkRow } from './row.ts';

/** What a command, or one hop of it, does and where. */
export interface WorkDestination {
  icon: GlyphName;
  verb: string;
  /** The verb once it is done. */
  done?: string;
  venue?: VenueId;
  /** The word before the venue's name; "on" when left out. */
  joiner?: string;
  /** What is counted; "item" when left out. */
  noun?: string;
}

const STORING = { icon: 'archive', verb: 'Storing', done: 'Stored' } as const;
const RETRIEVING = { icon: 'download', verb: 'Retrieving', done: 'Retrieved' } as const;
const TRANSFERRING = { icon: 'send', verb: 'Transferring', done: 'Transferred' } as const;
const LISTING = { icon: 'tag', verb: 'Listing', done: 'Listed' } as const;
const REPRICING = { icon: 'pencil', verb: 'Repricing', done: 'Repriced' } as const;
const DELISTING = { icon: 'trash', verb: 'Delisting', done: 'Delisted', joiner: 'from' } as const;
const PLACING = { icon: 'shopping-cart', verb: 'Placing', done: 'Placed' } as const;
const CANCELLING = { icon: 'trash', verb: 'Cancelling', done: 'Cancelled' } as const;
const SENDING = { icon: 'send', verb: 'Sending', done: 'Sent' } as const;
const ACCEPTING = { icon: 'check', verb: 'Accepting', done: 'Accepted' } as const;

/** By the kind of the command. */
const DESTINATION: Readonly<Record<string, WorkDestination>> = {
  STORE: STORING,
  RETRIEVE: RETRIEVING,
  TRANSFER: TRANSFERRING,
  ACCOUNT_TRANSFER: TRANSFERRING,
  LIST: { ...LISTING, venue: 'steam' },
  REPRICE: { ...REPRICING, venue: 'steam' },
  RELIST: { icon: 'refresh', verb: 'Relisting', done: 'Relisted', venue: 'steam' },
  DELIST: { ...DELISTING, venue: 'steam' },
  DELIST_TO_STORE: { ...DELISTING, icon: 'undo', venue: 'steam' },
  // The outbox's name and the engine's for the same work.
  CSFLOAT_LIST: { ...LISTING, venue: 'csfloat' },
  CSFLOAT_CREATE: { ...LISTING, venue: 'csfloat' },
  CSFLOAT_REPRICE: { ...REPRICING, venue: 'csfloat' },
  CSFLOAT_CANCEL: { ...DELISTING, venue: 'csfloat' },
  CSFLOAT_DELIVER: {
    icon: 'send',
    verb: 'Delivering',
    done: 'Delivered',
    venue: 'csfloat',
    joiner: 'sold on',
  },
  CONFIRM: {
    icon: 'smartphone',
    verb: 'Confirming',
    done: 'Confirmed',
    venue: 'steam',
    noun: 'confirmation',
  },
  STORE_PURCHASE: {
    icon: 'shopping-cart',
    verb: 'Buying',
    done: 'Bought',
    venue: 'steam',
    joiner: 'from the store on',
    noun: 'store purchase',
  },
  BUY_ORDER_CREATE: { ...PLACING, venue: 'steam', noun: 'buy order' },
  BUY_ORDER_CANCEL: { ...CANCELLING, venue: 'steam', noun: 'buy order' },
  CSFLOAT_BUY_ORDER_CREATE: { ...PLACING, venue: 'csfloat', noun: 'buy order' },
  CSFLOAT_BUY_ORDER_EDIT: {
    icon: 'pencil',
    verb: 'Changing',
    done: 'Changed',
    venue: 'csfloat',
    noun: 'buy order',
  },
  CSFLOAT_BUY_ORDER_CANCEL: { ...CANCELLING, venue: 'csfloat', noun: 'buy order' },
  LISTING_STRATEGY: { icon: 'route', verb: 'Handing over', done: 'Handed over' },
};

/** By the kind of the action that carries a hop. */
const ACTION_DESTINATION: Readonly<Record<string, WorkDestination>> = {
  STORE_IN_CASKET: STORING,
  RETRIEVE_FROM_CASKET: RETRIEVING,
  CREATE_SELL_LISTING: { ...LISTING, venue: 'steam' },
  REMOVE_SELL_LISTING: { ...DELISTING, icon: 'undo', venue: 'steam' },
  UPDATE_SELL_LISTING_PRICE: { ...REPRICING, venue: 'steam' },
  DISCARD_SELL_LISTING_PRICE_CHANGE: {
    icon: 'undo',
    verb: 'Cancelling the price change',
    done: 'Cancelled the price change',
    venue: 'steam',
  },
  SEND_TRADE_OFFER: SENDING,
  ACCEPT_TRADE_OFFER: ACCEPTING,
  'trade.send': SENDING,
  'trade.accept': ACCEPTING,
  'trade.cancel': { ...CANCELLING, icon: 'undo' },
  CSFLOAT_CREATE: { ...LISTING, venue: 'csfloat' },
  CSFLOAT_REPRICE: { ...REPRICING, venue: 'csfloat' },
  CSFLOAT_CANCEL: { ...DELISTING, venue: 'csfloat' },
};

const UNKNOWN_WORK: WorkDestination = { icon: 'package', verb: 'Working on' };

/** The hop wins over the command: a listing out of storage reads "Retrieving" at first. */
export function destinationOf(commandKind: string, actionKind?: string | null): WorkDestination {
  return ACTION_DESTINATION[actionKind ?? ''] ?? DESTINATION[commandKind] ?? UNKNOWN_WORK;
}

/** The marketplace that a row's work is about, also while its hop is about none. */
export function venueOfWork({ commandKind, actionKind }: WorkRow): VenueId | undefined {
  return destinationOf(commandKind, actionKind).venue ?? destinationOf(commandKind).venue;
}

/** "on Steam", "from CSFloat". */
export function venuePhrase({ venue, joiner = 'on' }: WorkDestination): string {
  return venue ? `${joiner} ${VENUE_NAME[venue]}` : '';
}

export interface WorkHop extends WorkDestination {
  kind: string;
}

type Member = Pick<WorkRow, 'commandKind' | 'actionKind' | 'actionState'>;

const RELIST_CHAIN = ['REMOVE_SELL_LISTING', 'CREATE_SELL_LISTING'];

/** The hops that a member walks, where its command and its action tell them. */
export function chainFor(member: Member): WorkHop[] {
  return hopKindsOf(member).map((kind) => ({ kind, ...destinationOf(member.commandKind, kind) }));
}

function hopKindsOf({ commandKind, actionKind }: Member): string[] {
  const isRetrieving = actionKind === 'RETRIEVE_FROM_CASKET';
  switch (commandKind) {
    case 'LIST':
      return isRetrieving ? [actionKind, 'CREATE_SELL_LISTING'] : [];
    case 'CSFLOAT_CREATE':
      return isRetrieving ? [actionKind, 'CSFLOAT_CREATE'] : [];
    case 'DELIST_TO_STORE':
      return ['REMOVE_SELL_LISTING', 'STORE_IN_CASKET'];
    case 'RELIST':
      return RELIST_CHAIN;
    case 'REPRICE':
      return RELIST_CHAIN.includes(actionKind ?? '') ? RELIST_CHAIN : ['UPDATE_SELL_LISTING_PRICE'];
    default:
      return [];
  }
}

/** A hop that has no action yet is told by the finished action of the hop before it. */
export function currentHop(
  { actionKind = null, actionState }: Member,
  hops: readonly WorkHop[],
): string | null {
  const at = hops.findIndex(({ kind }) => kind === actionKind);
  return actionState === 'DONE' && at >= 0 ? (hops[at + 1]?.kind ?? actionKind) : actionKind;
}
