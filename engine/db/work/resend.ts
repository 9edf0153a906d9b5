import type { RecordConnection } from '#engine/db/connection.ts';
import { later } from '#engine/db/instants.ts';
import type { ActionRow } from './actions.ts';
import { attemptCount, putOffUntil } from './attempts.ts';

/** Who sends a change again that the venue is proven not to have taken, when, and how often. */
type ResendPolicy =
  | { resend: 'never' }
  | { resend: 'retry-service'; delaysMs: readonly number[] }
  | { resend: 'owner'; delaysMs: readonly number[]; limit: number };

const SECOND = 1000;

const never: ResendPolicy = { resend: 'never' };
const retried: ResendPolicy = {
  resend: 'retry-service',
  delaysMs: [5 * SECOND, 30 * SECOND, 60 * SECOND],
};
const byOwner = (limit: number): ResendPolicy => ({ resend: 'owner', delaysMs: [], limit });
const casketMove: ResendPolicy = {
  resend: 'owner',
  delaysMs: [2 * SECOND, 10 * SECOND, 30 * SECOND],
  limit: 4,
};
// A person needs time to find the phone, and Steam keeps a confirmation for long.
const confirmDelaysMs = [120 * SECOND, 240 * SECOND, ...new Array<number>(9).fill(480 * SECOND)];

/** By action kind. A kind that is not here is sent once. */
const resendPolicies: Readonly<Record<string, ResendPolicy>> = {
  REMOVE_SELL_LISTING: retried,
  CANCEL_BUY_ORDER: retried,
  CREATE_SELL_LISTING: byOwner(2),
  UPDATE_SELL_LISTING_PRICE: byOwner(2),
  DISCARD_SELL_LISTING_PRICE_CHANGE: never,
  RENAME_CASKET: byOwner(2),
  // Only what Steam put off goes out again.
  CREATE_BUY_ORDER: { resend: 'retry-service', delaysMs: [] },
  STORE_IN_CASKET: casketMove,
  RETRIEVE_FROM_CASKET: casketMove,
  CSFLOAT_CANCEL: never,
  CSFLOAT_REPRICE: never,
  CONFIRM: { resend: 'owner', delaysMs: confirmDelaysMs, limit: confirmDelaysMs.length + 1 },
  CSFLOAT_ACCEPT: byOwner(4),
  CSFLOAT_SEND: byOwner(3),
  'trade.accept': byOwner(4),
  'trade.cancel': byOwner(4),
};

export function resendPolicyOf(actionKind: string): ResendPolicy {
  return resendPolicies[actionKind] ?? never;
}

/** How often an action may be sent in all. */
export function attemptLimit(policy: ResendPolicy): number {
  switch (policy.resend) {
    case 'never':
      return 1;
    case 'retry-service':
      return policy.delaysMs.length + 1;
    case 'owner':
      return policy.limit;
  }
}

export type ResendPlan =
  | { kind: 'exhausted'; attempt: number; limit: number }
  | { kind: 'again'; retryAt: string; attempt: number; limit: number };

/**
 * What comes after that many attempts, counted from the instant that proved the last one absent. A
 * venue that said "not now" is left alone until its own time.
 */
export function resendPlan(
  policy: ResendPolicy,
  attempts: number,
  from: string,
  notBefore: string | null = null,
): ResendPlan {
  const limit = attemptLimit(policy);
  if (policy.resend === 'never' || attempts >= limit) {
    return { kind: 'exhausted', attempt: attempts, limit };
  }
  const again = later(from, policy.delaysMs[attempts - 1] ?? 0);
  const retryAt = notBefore !== null && notBefore > again ? notBefore : again;
  return { kind: 'again', retryAt, attempt: attempts + 1, limit };
}

/** When a change that is proven absent goes out again, if it does. */
export function resendPlanOf(
  record: RecordConnection,
  { id, kind, updated_at: provenAt }: Pick<ActionRow, 'id' | 'kind' | 'updated_at'>,
): ResendPlan {
  const notBefore = putOffUntil(record, id);
  const plan = resendPlan(resendPolicyOf(kind), attemptCount(record, id), provenAt, notBefore);
  const now = record.now();
  // A pause that began later than now is from before the clock was set back.
  const isOver = plan.kind === 'again' && provenAt > now;
  return isOver ? { ...plan, retryAt: notBefore ?? now } : plan;
}
