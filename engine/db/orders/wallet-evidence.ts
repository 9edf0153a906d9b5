/*
 * Decides whether an account's wallet has room for new spending, and refuses by throwing an error
 * that carries a code. One check asks only how fresh the observations are, and the other does the
 * sums on the newest wallet snapshot. The sums don't look at age, so the freshness check belongs
 * before them. Nothing here writes to the record or holds money.
 */
import type { RecordConnection } from '#engine/db/connection.ts';
import { externalOrderCommitmentCents, reservedWalletCents } from '#engine/db/ledger/buy-orders.ts';
import { latestObservation } from '#engine/db/reads/observations.ts';
import { freshnessOf } from '#engine/db/reads/surfaces.ts';
import { sql } from '#engine/db/sql.ts';
import type { BuyOrderRequest } from '#shared/venues/steam-market.ts';
import {
  type BuyOrderAdmission,
  commitmentCapCents,
  defaultBuyOrderAdmission,
} from './admission.ts';
import { countStandingSteamBuyOrders } from './buy-orders.ts';

type RefusalCode =
  | 'STALE_MONEY_EVIDENCE'
  | 'CURRENCY'
  | 'UNIT_ABOVE_WALLET'
  | 'COMMITMENT_CAP'
  | 'OPEN_ORDER_CAP'
  | 'NAME_IN_FLIGHT';

/** The wallet, as far as the desk knows it, does not allow the spending. Nothing was written. */
export class AdmissionRefused extends Error {
  override readonly name = 'AdmissionRefused';
  /**
   * Lets a caller tell refusals apart without reading the message, whose wording contains changing
   * amounts.
   */
  readonly code: RefusalCode;

  constructor(code: RefusalCode, message: string) {
    super(message);
    this.code = code;
  }
}

/** Money is spent only on a fresh look at the wallet, and at the orders that draw on it. */
export function requireMoneyEvidence(
  record: RecordConnection,
  accountId: string,
  what: string,
  now: string,
): void {
  // The wallet gives the balance and the market gives the orders that draw on it, so one stale
  // surface is enough to refuse. The first that fails is the one named in the error.
  for (const surface of ['steam-wallet', 'steam-market']) {
    const freshness = freshnessOf(latestObservation(record, accountId, surface), surface, now);
    if (freshness === 'FRESH') continue;
    throw new AdmissionRefused(
      'STALE_MONEY_EVIDENCE',
      `${what} requires a complete, fresh ${surface} observation (${freshness})`,
    );
  }
}

interface WalletEvidence {
  balanceCents: number;
  /** Held for the desk's own orders and purchases. */
  reservedCents: number;
  /** Held by orders that were placed elsewhere. */
  externalCents: number;
  capCents: number;
  /**
   * May be negative, when the cap has dropped below what is already held.
   */
  availableCents: number;
}

const LATEST_BALANCE = sql`
  SELECT balance_cents AS balanceCents, currency FROM wallet_snapshot
  WHERE account_id = ? ORDER BY id DESC LIMIT 1
`;

/**
 * Throws rather than assume a balance of zero when there is no snapshot. No currency is converted:
 * cents of two currencies can't be subtracted from each other, so a mismatch is refused before any
 * sum.
 */
export function walletEvidence(
  record: RecordConnection,
  accountId: string,
  currency: number,
  policy: BuyOrderAdmission = defaultBuyOrderAdmission,
): WalletEvidence {
  const wallet = record
    .statement<[string], { balanceCents: number; currency: number }>(LATEST_BALANCE)
    .get(accountId);
  if (wallet === undefined)
    throw new AdmissionRefused('STALE_MONEY_EVIDENCE', 'No wallet snapshot');
  if (wallet.currency !== currency) {
    throw new AdmissionRefused('CURRENCY', 'Wallet and order currency differ');
  }
  const { balanceCents } = wallet;
  const reservedCents = reservedWalletCents(record, accountId);
  const externalCents = externalOrderCommitmentCents(record, accountId);
  const capCents = commitmentCapCents(balanceCents, policy);
  // With a cap of 10000, 2500 reserved and 1500 held by orders placed elsewhere, 6000 is left.
  const availableCents = capCents - reservedCents - externalCents;
  return { balanceCents, reservedCents, externalCents, capCents, availableCents };
}

/** Refuses a buy order that the wallet or the account's policy has no room for. */
export function requireRoomForBuyOrder(
  record: RecordConnection,
  accountId: string,
  { currency, priceTotalCents, quantity }: BuyOrderRequest,
  policy: BuyOrderAdmission,
): void {
  const { balanceCents, availableCents } = walletEvidence(record, accountId, currency, policy);
  const { reserveCents, maxOpenOrders } = policy;
  // Rounded down to whole cents: 1000 for 3 units gives 333.
  const unitCents = Math.floor(priceTotalCents / quantity);
  const heldCents = balanceCents - reserveCents;
  // Compares one unit with the balance itself, not with what is uncommitted. With a balance of
  // 5000 and 500 set aside, a unit of 4500 still passes and one of 4501 is refused.
  if (unitCents > heldCents) {
    const setAside = reserveCents > 0 ? ` after ${reserveCents} set aside` : '';
    throw new AdmissionRefused(
      'UNIT_ABOVE_WALLET',
      `A unit of ${unitCents} costs more than the wallet holds: ${heldCents}${setAside}`,
    );
  }
  // Here the whole order counts, against what other commitments leave of the cap. An exact fit is
  // allowed.
  if (availableCents < priceTotalCents) {
    throw new AdmissionRefused(
      'COMMITMENT_CAP',
      `Insufficient unreserved wallet balance: ${availableCents}`,
    );
  }
  // The new order is not yet among those counted, so reaching the maximum already refuses it.
  const standing = countStandingSteamBuyOrders(record, accountId);
  if (standing >= maxOpenOrders) {
    throw new AdmissionRefused(
      'OPEN_ORDER_CAP',
      `${standing} buy orders already stand, the most this account allows`,
    );
  }
}
