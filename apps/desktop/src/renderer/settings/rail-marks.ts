import type { AccountState } from '../accounts/account-state.ts';
import { hasKey } from '../accounts/csfloat/status.ts';
import type { Tone } from '../kit/marks.tsx';
import type { VenueId } from '../lib/marketplaces.ts';

/** The tone of the dot beside a venue's page; none while nothing is known of the venue. */
export function venueDot(id: VenueId, account: AccountState): Tone | null {
  return id === 'steam' ? steamDot(account) : csfloatDot(account);
}

function steamDot({ connection, connecting, queued }: AccountState): Tone | null {
  if (!connection) return null;
  if (connecting) return 'connecting';
  if (connection.phase === 'CONNECTED') return 'live';
  if (connection.phase === 'BLOCKED_ELSEWHERE') return 'blocked';
  return queued || connection.steam.kind === 'authenticated' ? 'partial' : 'offline';
}

function csfloatDot({ venue }: AccountState): Tone | null {
  if (!hasKey(venue)) return null;
  if (venue.restriction && venue.restriction.state !== 'ended') return 'offline';
  if (venue.status === 'CONNECTED') return venue.stall.away ? 'blocked' : 'live';
  return venue.status === 'INVALID_KEY' ? 'offline' : 'partial';
}
