import type { StepKind } from '#engine/db/schema/alphabets.ts';
import type { StepRow } from '#engine/db/work/steps.ts';
import { writtenDollars } from '#shared/money/written.ts';
import type { CsfloatConstraints } from '#shared/venues/csfloat.ts';
import { type Admitted, type CsfloatContext, giveAction, termsOf } from '../context.ts';

/** Each is a command with one hop of the same kind. */
export const buyOrderKinds: readonly StepKind[] = [
  'CSFLOAT_BUY_ORDER_CREATE',
  'CSFLOAT_BUY_ORDER_EDIT',
  'CSFLOAT_BUY_ORDER_CANCEL',
];

export interface BuyOrderTerms extends Admitted {
  hashName: string | null;
  /** For one item. Both are null for a cancel. */
  maxPriceCents: number | null;
  quantity: number | null;
  orderId?: string;
  /** Of an edit: the whole new set of filters, or null for an order that has none to tell. */
  constraints?: CsfloatConstraints | null;
  /** The order as it was when the change was reviewed. */
  propertiesJson?: string | null;
  priceCentsBefore?: number;
  quantityBefore?: number;
  /** The hop of earlier terms, or of their cancel, whose end this one waits for. */
  corrects?: string;
  /** The desk itself undoes what nobody wanted any more, and tries until that is done. */
  takesBack?: true;
}

export const buyOrderTermsOf = termsOf<BuyOrderTerms>;

export const WAITS_FOR_EARLIER = 'Waiting for CSFloat to show what became of the earlier request';

export function giveBuyOrderAction(context: CsfloatContext, hop: StepRow): void {
  const isNew = hop.kind === 'CSFLOAT_BUY_ORDER_CREATE';
  const resourceKey = `${isNew ? 'csfloat-buy-order-create' : 'csfloat-buy-order'}:${hop.target_id}`;
  const params = buyOrderTermsOf(context, hop);
  giveAction(context, hop, { targetId: resourceKey, resourceKey, params });
}

const csfloatMinBuyOrderCents = 3;

/** From which price on CSFloat takes only multiples of which step, the highest first. */
const PRICE_STEPS = [
  [100_000, 1000],
  [50_000, 500],
  [10_000, 100],
  [1000, 10],
  [500, 5],
] as const;

const csfloatPriceStep = (cents: number): number =>
  PRICE_STEPS.find(([from]) => cents >= from)?.[1] ?? 1;

export function requireBuyOrderPrice(cents: number): void {
  if (!Number.isSafeInteger(cents) || cents < csfloatMinBuyOrderCents) {
    throw new Error('CSFloat takes no buy-order price under $0.03 each');
  }
  const step = csfloatPriceStep(cents);
  const lower = cents - (cents % step);
  if (lower === cents) return;
  const [price, by, below, above] = [cents, step, lower, lower + step].map(writtenDollars);
  throw new Error(
    `CSFloat takes a buy-order price of ${price} only in steps of ${by}: ${below} or ${above}`,
  );
}
