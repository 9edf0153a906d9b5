import { connection } from '#engine/db/csfloat/connections.ts';
import {
  csfloatSurfaces,
  isGcSurface,
  latestOfRef,
  type Surface,
  type SurfaceRef,
  standingSurfaces,
} from '#engine/db/reads/surfaces.ts';
import { openTransferSends } from '#engine/db/reads/transfer-sends.ts';
import { sql } from '#engine/db/sql.ts';
import type { RefreshTier } from '#shared/answers/refresh.ts';
import type { EngineContext } from '../context.ts';
import { type DueVerdict, dueVerdict, type ProofDemand, proofDueAt } from './due.ts';
import type { Walkers } from './walkers.ts';

const second = 1000;

/** What the scheduler asks of the services around it. */
export interface ReadCollaborators {
  walkers: Walkers;
  /** Ends when all that was observed of the account has been judged. */
  settled(accountId: string): Promise<void>;
  /** A connect that is under way. */
  handshake(accountId: string): Promise<unknown> | undefined;
  /** Someone brings the account back to the game coordinator by himself. */
  supervises(accountId: string): boolean;
  demand(accountId: string): ProofDemand[];
  /** Throws away what is too old to prove anything. */
  sweep(accountId: string): void;
}

const STORAGE_UNITS = sql`SELECT casket_id FROM storage_unit WHERE account_id = ? ORDER BY casket_id`;

/** Everything that is read of an account the desk keeps current. */
export function scopeSet(
  { database }: EngineContext,
  { walkers }: ReadCollaborators,
  accountId: string,
  demand: readonly ProofDemand[],
): SurfaceRef[] {
  const account = (surface: Surface): SurfaceRef => ({ surface, scope: { kind: 'account' } });
  const refs = standingSurfaces.filter((surface) => surface !== 'gc-casket').map(account);
  if (hasCsfloat({ database }, accountId)) {
    refs.push(...csfloatSurfaces.map(account));
    const listings = demand.filter(({ ref }) => ref.surface === 'csfloat-listing');
    refs.push(...new Map(listings.map(({ ref }) => [ref.scope.id, ref])).values());
  }
  const units = database.statement<[string], { casket_id: string }>(STORAGE_UNITS).all(accountId);
  refs.push(
    ...units.map(
      ({ casket_id: id }): SurfaceRef => ({ surface: 'gc-casket', scope: { kind: 'casket', id } }),
    ),
  );
  return refs.filter(({ surface }) => walkers[surface]);
}

export function hasCsfloat({ database }: Pick<EngineContext, 'database'>, accountId: string) {
  const standing = connection(database, accountId, 'csfloat');
  return standing !== undefined && standing.status !== 'DISCONNECTED';
}

/** A surface of the game coordinator can be read only while the account is connected to it. */
export function isReadable({ ports }: EngineContext, accountId: string, surface: Surface): boolean {
  return !isGcSurface(surface) || ports.gc.connectionStatus(accountId).state === 'CONNECTED';
}

const UNENDED_ORDER = sql`
  SELECT 1 FROM venue_order WHERE account_id = ? AND state NOT GLOB 'ENDED_*' LIMIT 1
`;

/** Whether it is time to read a scope of an account that is kept current. */
export function verdictOf(
  { database, now }: EngineContext,
  accountId: string,
  tier: RefreshTier,
  ref: SurfaceRef,
  demand: readonly ProofDemand[],
): DueVerdict {
  const observation = latestOfRef(database, accountId, ref);
  const at = now();
  return dueVerdict({
    ref,
    tier,
    observation,
    now: at,
    hasOpenCommitment:
      ref.surface !== 'steam-wallet' ||
      database.statement<[string]>(UNENDED_ORDER).get(accountId) !== undefined,
    transferIntervalMs: transferIntervalMs({ database }, accountId, ref.surface),
    proofDueAtMs: proofDueAt(ref, demand, observation?.started_at, Date.parse(at)),
  });
}

/** Items on their way between own accounts are followed closely, whoever looks. */
function transferIntervalMs(
  { database }: Pick<EngineContext, 'database'>,
  accountId: string,
  surface: Surface,
): number {
  const intervals: Partial<Record<Surface, { everyMs: number; accepted: boolean }>> = {
    'steam-trade-offers': { everyMs: 30 * second, accepted: false },
    'gc-inventory': { everyMs: 30 * second, accepted: true },
    'steam-trade-history': { everyMs: 60 * second, accepted: true },
  };
  const interval = intervals[surface];
  if (interval === undefined) return Number.POSITIVE_INFINITY;
  const sends = openTransferSends(database, accountId);
  const followed = interval.accepted ? sends.some(({ accepted }) => accepted === 1) : sends.length;
  return followed ? interval.everyMs : Number.POSITIVE_INFINITY;
}
