import type { CsfloatBuyOrderRow } from '#engine/db/csfloat/buy-orders.ts';
import {
  constraintsEqual,
  constraintsWire,
  isPlainOrder,
  validateConstraints,
} from '#engine/db/csfloat/constraints.ts';
import { order } from '#engine/db/orders/orders.ts';
import { FRESH_MS } from '#engine/db/reads/age.ts';
import type { Authority, StepKind } from '#engine/db/schema/alphabets.ts';
import type { StepRow } from '#engine/db/work/steps.ts';
import type { Fields } from '#shared/json.ts';
import { writtenDollars } from '#shared/money/written.ts';
import type { CsfloatConstraints } from '#shared/venues/csfloat.ts';
import { requireConnected } from '../connection.ts';
import { type Admitted, admittedNow, type CsfloatContext, differentTermsText } from '../context.ts';
import { giveUpEarlier } from '../corrections.ts';
import { isCurrent } from '../evidence.ts';
import {
  about,
  type BuyOrderTerms,
  buyOrderTermsOf,
  constraintsOf,
  giveBuyOrderAction,
  hasTerms,
  nothing,
  type Reviewed,
  requireBuyOrderPrice,
  reviewedBy,
  WAITS_FOR_EARLIER,
} from './terms.ts';

const csfloatMaxBuyOrderQuantity = 249;
const staleBookText = 'Refresh CSFloat buy orders first';
export const goneText =
  'CSFloat shows this buy order no more: it has bought everything or was cancelled there';

/** Who asks for a change, and under which id. */
export interface Asked {
  accountId: string;
  commandId: string;
  authority: Authority;
  /** The hop of an earlier wish that this one corrects. */
  corrects?: string | undefined;
}

/** What is wanted now: of a new order for the item `targetId`, or of the order that goes by that id. */
export type OrderWish =
  | {
      kind: 'CSFLOAT_BUY_ORDER_CREATE';
      targetId: string;
      maxPriceCents: number;
      quantity: number;
      /** An order for the item that the latest list lacked when this one was asked for. */
      leftOutId: string | undefined;
    }
  | {
      kind: 'CSFLOAT_BUY_ORDER_EDIT';
      targetId: string;
      maxPriceCents: number;
      quantity: number;
      /** Without them the order keeps its own. */
      constraints?: CsfloatConstraints;
    }
  | ({ kind: 'CSFLOAT_BUY_ORDER_CANCEL'; targetId: string } & typeof nothing);

type Wish<Kind extends OrderWish['kind']> = Extract<OrderWish, { kind: Kind }>;
type OrderTerms = Omit<BuyOrderTerms, keyof Admitted>;

/** Takes a wish on, or answers the hop that this very request has made before. */
export function queue(context: CsfloatContext, asked: Asked, wish: OrderWish): StepRow {
  return (
    repeatOf(context, asked, wish) ??
    insert(context, asked, wish.kind, wish.targetId, checkedTerms(context, asked, wish))
  );
}

function checkedTerms(context: CsfloatContext, asked: Asked, wish: OrderWish): OrderTerms {
  switch (wish.kind) {
    case 'CSFLOAT_BUY_ORDER_CREATE':
      return newOrder(context, asked, wish);
    case 'CSFLOAT_BUY_ORDER_EDIT':
      return editedOrder(context, asked, wish);
    case 'CSFLOAT_BUY_ORDER_CANCEL':
      return { ...about(changeable(context, asked, wish.targetId)), ...nothing };
  }
}

function newOrder(
  context: CsfloatContext,
  { accountId, corrects }: Asked,
  { targetId: hashName, maxPriceCents, quantity, leftOutId }: Wish<'CSFLOAT_BUY_ORDER_CREATE'>,
): OrderTerms {
  if (corrects === undefined) validateBook(context, accountId);
  if (hashName === '' || hashName !== hashName.trim()) {
    throw new Error('A CSFloat buy order names its item by the exact market name');
  }
  requireBuyOrderPrice(maxPriceCents);
  if (!Number.isSafeInteger(quantity) || quantity < 1 || quantity > csfloatMaxBuyOrderQuantity) {
    throw new Error(`CSFloat takes a buy-order quantity from 1 to ${csfloatMaxBuyOrderQuantity}`);
  }
  if (leftOutId !== undefined && corrects === undefined)
    requireEnded(context, accountId, hashName, leftOutId);
  return { hashName, maxPriceCents, quantity };
}

function requireEnded(
  { database, ledger }: CsfloatContext,
  accountId: string,
  hashName: string,
  leftOutId: string,
): void {
  const left = order(database, accountId, leftOutId);
  const price = writtenDollars(left?.price_cents ?? 0);
  if (left?.state === 'OPEN') {
    throw new Error(
      `CSFloat had left out your buy order for this item at ${price} and shows it again. Place another only if you want both`,
    );
  }
  // The book that was read for this press may be the second to lack it. The purchases need not be read.
  if (ledger.perhapsLeftOutOrder(accountId, hashName) === leftOutId) {
    throw new Error(
      `CSFloat has just stopped showing your buy order for this item at ${price}, and may only have left it out. Try again in 5 minutes, or you may buy twice`,
    );
  }
}

function editedOrder(
  context: CsfloatContext,
  asked: Asked,
  edit: Wish<'CSFLOAT_BUY_ORDER_EDIT'>,
): OrderTerms {
  const { maxPriceCents, quantity } = edit;
  const order = changeable(context, asked, edit.targetId);
  requireBuyOrderPrice(maxPriceCents);
  if (!Number.isSafeInteger(quantity) || quantity < 1) {
    throw new Error('CSFloat buy-order quantity must be at least 1');
  }
  const constraints = constraintsAfter(order, edit.constraints);
  const own = constraintsOf(order);
  const isSame = maxPriceCents === order.price_cents && quantity === order.quantity;
  const isAlready = asked.corrects === undefined && isSame;
  if (isAlready && (!constraints || !own || constraintsEqual(constraints, own)))
    throw new Error('The buy order already has these terms');
  return { ...about(order), maxPriceCents, quantity, constraints };
}

/** What the edited order asks for. Null for one of which CSFloat tells no filters, nor takes any. */
function constraintsAfter(
  order: Reviewed,
  constraints: CsfloatConstraints | undefined,
): CsfloatConstraints | null {
  const own = constraintsOf(order);
  if (own !== null) return constraints ? withPlaces(validateConstraints(constraints), own) : own;
  if (!isPlainOrder(order.hash_name, order.properties_json)) {
    throw new Error(
      'This buy order carries constraints this app cannot preserve through an edit; change it on CSFloat instead',
    );
  }
  if (constraints && Object.keys(constraintsWire(constraints)).length > 0) {
    throw new Error(
      'CSFloat tells no filters of this buy order; only its price and quantity can be changed here',
    );
  }
  return null;
}

export function validateBook(context: CsfloatContext, accountId: string): void {
  requireConnected(context, accountId);
  const book = context.database.latestCompleteObservation(accountId, 'csfloat-buy-orders');
  if (!isCurrent(context, book, FRESH_MS)) throw new Error(staleBookText);
}

export function validateOpen(
  context: CsfloatContext,
  accountId: string,
  orderId: string,
): CsfloatBuyOrderRow {
  requireConnected(context, accountId);
  const order = context.ledger.buyOrder(accountId, orderId);
  const seen = context.database.observation(accountId, order?.last_seen_obs);
  if (order !== undefined && isCurrent(context, seen, FRESH_MS)) return order;
  const book = context.database.latestCompleteObservation(accountId, 'csfloat-buy-orders');
  const isGone = order === undefined && isCurrent(context, book, FRESH_MS);
  throw new Error(isGone ? goneText : staleBookText);
}

function changeable(
  context: CsfloatContext,
  { accountId, corrects }: Asked,
  orderId: string,
): Reviewed {
  const corrected = context.steps.step(corrects ?? '');
  if (corrected === undefined) return validateOpen(context, accountId, orderId);
  // It passed when the first change went out, and is looked into again before this one does. The book may
  // leave it out just now.
  return (
    context.ledger.buyOrder(accountId, orderId) ??
    reviewedBy(buyOrderTermsOf(context, corrected), orderId)
  );
}

/** What is under way for a new order of an item, or for an order that stands, the latest last. */
export function openHops(
  { steps }: CsfloatContext,
  accountId: string,
  kind: StepKind,
  targetId: string,
): StepRow[] {
  const isNew = kind === 'CSFLOAT_BUY_ORDER_CREATE';
  const kinds = isNew ? [kind] : (['CSFLOAT_BUY_ORDER_EDIT', 'CSFLOAT_BUY_ORDER_CANCEL'] as const);
  return kinds.flatMap((one) => steps.openForTarget(accountId, one, targetId));
}

/** A person names stickers and charms by kind alone. Those that stay keep where they must sit. */
function withPlaces(wanted: CsfloatConstraints, own: CsfloatConstraints): CsfloatConstraints {
  const placed = (entries: Fields[] | null, before: Fields[] | null) => {
    const left = [...(before ?? [])];
    const kept = entries?.map((entry) => {
      const index = left.findIndex(({ sId }) => sId === entry.sId);
      return (index >= 0 && left.splice(index, 1)[0]) || entry;
    });
    return kept ?? null;
  };
  return {
    ...wanted,
    appliedStickers: placed(wanted.appliedStickers, own.appliedStickers),
    appliedKeychains: placed(wanted.appliedKeychains, own.appliedKeychains),
  };
}

/** The hop that this very request has made before. */
function repeatOf(
  context: CsfloatContext,
  { accountId, commandId }: Asked,
  wish: OrderWish,
): StepRow | undefined {
  if (context.database.command(commandId) === undefined) return undefined;
  const hop = context.steps.step(commandId);
  const isOfTarget =
    hop?.account_id === accountId && hop.kind === wish.kind && hop.target_id === wish.targetId;
  if (isOfTarget && hasTerms(buyOrderTermsOf(context, hop), wish)) return hop;
  throw new Error(differentTermsText);
}

export function insert(
  context: CsfloatContext,
  { accountId, commandId, authority, corrects }: Asked,
  kind: StepKind,
  targetId: string,
  terms: OrderTerms,
): StepRow {
  const { database, steps, now } = context;
  const params: BuyOrderTerms = { ...admittedNow(context, accountId, commandId), ...terms };
  if (corrects !== undefined) params.corrects = corrects;
  return database.transaction(() => {
    if (corrects !== undefined)
      giveUpEarlier(context, openHops(context, accountId, kind, targetId));
    steps.adoptCommand(commandId, kind, now(), authority);
    const hop = steps.insert({
      id: commandId,
      commandId,
      accountId,
      ordinal: 0,
      kind,
      targetId,
      params,
      reason: corrects === undefined ? null : WAITS_FOR_EARLIER,
      now: now(),
    });
    if (corrects === undefined) giveBuyOrderAction(context, hop);
    return hop;
  });
}
