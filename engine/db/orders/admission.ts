/** How much of a wallet standing buy orders may commit. */
export interface BuyOrderAdmission {
  /** Steam lets orders together exceed the balance; at least 1. */
  multiple: number;
  /** The share of that to use; above 0 and at most 1. */
  safety: number;
  /** Cents that are never committed. */
  reserveCents: number;
  maxOpenOrders: number;
}

export const defaultBuyOrderAdmission: BuyOrderAdmission = {
  multiple: 1,
  safety: 1,
  reserveCents: 0,
  maxOpenOrders: Number.POSITIVE_INFINITY,
};

export type BuyOrderAdmissionHook = (accountId: string) => BuyOrderAdmission | undefined;

export function buyOrderAdmissionPolicy(
  hook: BuyOrderAdmissionHook | undefined,
  accountId: string,
): BuyOrderAdmission {
  const policy = hook?.(accountId) ?? defaultBuyOrderAdmission;
  const { multiple, safety, reserveCents, maxOpenOrders } = policy;
  // Written so that a missing value fails as well.
  if (multiple >= 1 && safety > 0 && safety <= 1 && reserveCents >= 0 && maxOpenOrders >= 0) {
    return policy;
  }
  throw new Error(
    'A buy-order admission policy needs a multiple of at least 1, a safety in (0, 1], and a reserve and a count of at least 0',
  );
}

export function commitmentCapCents(
  balanceCents: number,
  { multiple, safety, reserveCents }: BuyOrderAdmission,
): number {
  return Math.floor(multiple * Math.max(0, balanceCents - reserveCents) * safety);
}
