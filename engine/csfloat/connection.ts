import { connection, type VenueConnectionRow } from '#engine/db/csfloat/connections.ts';
import type { EngineContext } from '#engine/kernel/context.ts';
import type { CsfloatReadFailure } from '#shared/venues/csfloat.ts';

/** A connection that has a key to ask with, whatever CSFloat last made of that key. */
export type KeyedConnection = VenueConnectionRow & { credential_ref: string };

export function keyedConnection(
  { database }: EngineContext,
  accountId: string,
): KeyedConnection | undefined {
  const row = connection(database, accountId);
  if (row === undefined || row.status === 'DISCONNECTED') return undefined;
  const { credential_ref } = row;
  return credential_ref === null ? undefined : { ...row, credential_ref };
}

/** The connection of an account that may change something on CSFloat just now. */
export function requireConnected(context: EngineContext, accountId: string): KeyedConnection {
  const connected = keyedConnection(context, accountId);
  if (connected?.status !== 'CONNECTED') throw new Error('Connect CSFloat first');
  return connected;
}

/** Whether nobody connected or disconnected the account since it stood like this. */
export function isStill({ database }: EngineContext, noted: VenueConnectionRow): boolean {
  return connection(database, noted.account_id)?.generation === noted.generation;
}

/** Why a read gave nothing, as the record keeps it. */
export function csfloatReadReason(failure: CsfloatReadFailure): string {
  switch (failure.kind) {
    case 'rejected':
      return `csfloat-${failure.reason}`;
    case 'throttled':
      return 'csfloat-throttled';
    case 'unavailable':
      return `csfloat-${failure.cause}`;
  }
}

/** For a request that could not even be sent: the vault has no key, or does not answer. */
export const unavailable = (): CsfloatReadFailure => ({ kind: 'unavailable', cause: 'transport' });
