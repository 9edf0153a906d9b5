import type { RecordConnection } from '#engine/db/connection.ts';
import { staleCsfloatRead } from '#engine/db/holdings/use-guards.ts';
import { FRESH_MS, isFreshWithin } from '#engine/db/reads/age.ts';
import { latestCompleteObservation, latestObservation } from '#engine/db/reads/observations.ts';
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
import { changeRule } from './change-kinds.ts';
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

/** Nothing tells how long an account will be away from the game, and without it no look even fails. */
function isGameAway(record: RecordConnection, accountId: string, now: string): boolean {
  const look = evidenceGrade(record, accountId, mainInventoryRef, now);
  const last = latestObservation(record, accountId, 'gc-event');
  const hasDropped = last?.complete === 0;
  return look.grade === 'UNKNOWN' || (hasDropped && last.id > look.observationId);
}

/** What an unsent change waits for, in words, when a look that it needs has failed or is overdue. */
export function awaitedLook(
  record: RecordConnection,
  change: UnsentChange,
  now: string,
): string | null {
  const { accountId, actionKind } = change;
  const looks = looksBefore(record, change, now);
  const failed = looks.find((ref) => latestOfRef(record, accountId, ref)?.complete === 0);
  const isMove = looks.length > 0 && changeRule(actionKind ?? '').goesTo === 'game';
  const isOverdue = isMove && isGameAway(record, accountId, now);
  const awaited = failed ?? (isOverdue ? mainInventoryRef : undefined);
  const what = awaited && NAMES[awaited.surface];
  return what === undefined ? null : `Waiting for ${what}`;
}
