import {
  AUTOMATIC_SHARE_SPENT,
  RATION_SPENT,
  type RefreshStatus,
  type ScopeStatus,
} from '#shared/answers/refresh.ts';
import { FAMILY_VIEW_ON } from '#shared/answers/told-apart.ts';
import { STEAM_RESTS } from '#shared/answers/work.ts';
import { formatClock } from '../lib/time/format.ts';
import { readFaultText } from '../lib/words/reads.ts';

export const HELD_SURFACE_WORDS: Readonly<Record<string, string>> = {
  'steam-market-history': 'sales history',
  'steam-market': 'listings',
  'steam-wallet': 'the wallet',
  'steam-persona': 'the profile',
  'steam-trade-offers': 'trade offers',
  'steam-trade-history': 'trade history',
  'steam-trade-inventory': 'the trade inventory',
  'gc-inventory': 'the inventory',
  'gc-storage-units': 'storage units',
  'gc-casket': 'a storage unit',
  'gc-store-price-sheet': 'the store',
  'csfloat-account-status': 'CSFloat',
  'csfloat-stall': 'CSFloat listings',
  'csfloat-trades': 'CSFloat sales',
  'csfloat-inventory': 'the CSFloat inventory',
  'csfloat-buy-orders': 'CSFloat buy orders',
  'csfloat-listing': 'a CSFloat listing',
  'csfloat-trade': 'a CSFloat trade',
  'csfloat-trade-history': 'past CSFloat sales',
};

type RefreshHold = Pick<RefreshStatus, 'heldUntil' | 'heldSurface'> & { reason: string };

/**
 * Why the account on screen is not being read, or null while it is. With all of them on screen, only
 * what one's person has to mend.
 */
export function holdOf(
  rows: readonly RefreshStatus[],
  scope: string | null,
): (RefreshHold & { accountId: string }) | null {
  const row = rows.find(({ accountId, reason }) =>
    scope === null ? reason === FAMILY_VIEW_ON : accountId === scope && reason,
  );
  return row?.reason ? { ...row, reason: row.reason } : null;
}

/** Until when Steam, which counts by address, wants to hear of no account, or shows none its listings. */
export function steamRestOf(rows: readonly RefreshStatus[]): string | undefined {
  const isOfListings = ({ ref, reason }: ScopeStatus) =>
    ref.surface === 'steam-market' && reason === STEAM_RESTS;
  const ends = rows.flatMap(({ reason, heldUntil, scopes }) => [
    reason === 'steam-rests' ? heldUntil : undefined,
    scopes.find(isOfListings)?.until,
  ]);
  const known = ends.filter((end) => end !== undefined);
  return known.sort().at(-1);
}

export function describeHold({ reason, heldUntil, heldSurface }: RefreshHold): string {
  if (reason === 'blocked-elsewhere') return 'CS2 is open on another computer';
  if (reason === FAMILY_VIEW_ON) return reason;
  if (reason === 'gc-disconnected') return 'reconnecting to the Game Coordinator';
  if (heldUntil && reason === 'steam-rests') {
    return `Steam asked this computer to wait until ${formatClock(heldUntil)}`;
  }
  const words = heldSurface && (HELD_SURFACE_WORDS[heldSurface] ?? heldSurface);
  if (heldUntil && (reason === RATION_SPENT || reason === AUTOMATIC_SHARE_SPENT)) {
    return `${words || 'reads'} paused until ${formatClock(heldUntil)} (${reason})`;
  }
  const fault = readFaultText(reason);
  return words ? `${words} is retrying after ${fault}` : `retrying after ${fault}`;
}

/** When a venue is asked again about what it was not asked about now; null for all that it was. */
export function describeSpent({ ref, reason, until }: ScopeStatus): string | null {
  if (reason !== RATION_SPENT || !until) return null;
  const words = HELD_SURFACE_WORDS[ref.surface] ?? ref.surface;
  return `${words} can be read again at ${formatClock(until)} (${reason})`;
}
