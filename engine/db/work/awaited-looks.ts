import type { RecordConnection } from '#engine/db/connection.ts';
import { staleCsfloatRead } from '#engine/db/holdings/use-guards.ts';
import { FRESH_MS, isFreshWithin } from '#engine/db/reads/age.ts';
import { latestCompleteObservation } from '#engine/db/reads/observations.ts';
import {
  accountRef,
  communityRef,
  latestOfRef,
  mainInventoryRef,
  marketRef,
  type Surface,
  type SurfaceRef,
  walletRef,
} from '#engine/db/reads/surfaces.ts';
import { casketRef, evidenceGrade } from './evidence.ts';

/** All that a listing on CSFloat goes by, but for CSFloat's inventory, whose reads are rationed. */
export const csfloatListingLooks: readonly Surface[] = [
  'csfloat-account-status',
  'gc-inventory',
  'csfloat-stall',
  'csfloat-trades',
  'steam-trade-inventory',
  'steam-trade-offers',
  'steam-market',
];

const NAMES: Partial<Record<Surface, string>> = {
  'steam-wallet': 'Steam to show the wallet, without which no price is sure of its currency',
  'steam-market': 'Steam to show what is listed',
  'steam-trade-inventory': 'Steam to show the inventory',
  'steam-trade-offers': 'Steam to show its trade offers',
  'gc-inventory': 'CS2 to show the inventory',
  'gc-casket': 'CS2 to show what is in the storage unit',
  'csfloat-account-status': 'CSFloat to answer',
  'csfloat-stall': 'CSFloat to show what is listed',
  'csfloat-trades': 'CSFloat to show what is sold',
  'csfloat-buy-orders': 'CSFloat to show the buy orders',
};

interface UnsentChange {
  accountId: string;
  actionKind: string | null;
  /** The storage unit that a move goes into or comes out of. */
  casketId: string | null;
}

/** The looks without which a change is not sent. */
function looksBefore(
  record: RecordConnection,
  { accountId, actionKind, casketId }: UnsentChange,
  now: string,
): SurfaceRef[] {
  switch (actionKind) {
    case 'UPDATE_SELL_LISTING_PRICE':
      return needsWallet(record, accountId, now) ? [walletRef] : [];
    case 'CREATE_SELL_LISTING': {
      const lacking = staleCsfloatRead(record, accountId, 'steam-list', now);
      return [
        ...(needsWallet(record, accountId, now) ? [walletRef] : []),
        marketRef,
        // While its owner plays, the Community stands in for the game.
        ...(evidenceGrade(record, accountId, mainInventoryRef, now).grade === 'UNKNOWN'
          ? [communityRef]
          : []),
        ...(lacking === null ? [] : [accountRef(lacking.surface)]),
      ];
    }
    case 'STORE_IN_CASKET':
    case 'RETRIEVE_FROM_CASKET':
      return [mainInventoryRef, ...(casketId === null ? [] : [casketRef(casketId)])];
    case 'CSFLOAT_CREATE':
      return csfloatListingLooks.map(accountRef);
    case 'CSFLOAT_REPRICE':
    case 'CSFLOAT_CANCEL':
      return [accountRef('csfloat-account-status'), accountRef('csfloat-stall')];
    case 'CSFLOAT_BUY_ORDER_CREATE':
    case 'CSFLOAT_BUY_ORDER_EDIT':
    case 'CSFLOAT_BUY_ORDER_CANCEL':
      return [accountRef('csfloat-account-status'), accountRef('csfloat-buy-orders')];
    default:
      return [];
  }
}

/** Whether the latest look at the wallet is too old for a price to go out. One never seen keeps none back. */
export function needsWallet(record: RecordConnection, accountId: string, now: string): boolean {
  const wallet = latestCompleteObservation(record, accountId, walletRef.surface);
  return wallet !== undefined && !isFreshWithin(wallet, now, FRESH_MS);
}

/** Steam is asked for them at its own pace, and with many accounts that may take a minute. */
const TAKE_TURNS: readonly Surface[] = ['steam-market', 'steam-wallet'];

/**
 * What an unsent change waits for, in words, when a look that it needs has failed. Where it `isOverdue`, one that
 * Steam has yet to be asked for tells it as well.
 */
export function awaitedLook(
  record: RecordConnection,
  change: UnsentChange,
  now: string,
  isOverdue: boolean,
): string | null {
  const { accountId } = change;
  const isLacking = (ref: SurfaceRef) =>
    latestOfRef(record, accountId, ref)?.complete === 0 ||
    (isOverdue &&
      TAKE_TURNS.includes(ref.surface) &&
      evidenceGrade(record, accountId, ref, now).grade === 'UNKNOWN');
  const lacking = looksBefore(record, change, now).find(isLacking);
  const what = lacking && NAMES[lacking.surface];
  return what === undefined ? null : `Waiting for ${what}`;
}
