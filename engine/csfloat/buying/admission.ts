import { randomUUID } from 'node:crypto';
import type { CsfloatBuyOrderRow } from '#engine/db/csfloat/buy-orders.ts';
import { keyedConnection } from '#engine/db/csfloat/connections.ts';
import {
  constraintsEqual,
  constraintsWire,
  isPlainOrder,
  preservableConstraints,
  validateConstraints,
} from '#engine/db/csfloat/constraints.ts';
import { order } from '#engine/db/orders/orders.ts';
import { FRESH_MS } from '#engine/db/reads/age.ts';
import type { Authority, StepKind } from '#engine/db/schema/alphabets.ts';
import { parseJsonObject } from '#engine/db/stored-json.ts';
import type { StepRow } from '#engine/db/work/steps.ts';
import type { Fields } from '#shared/json.ts';
import { writtenDollars } from '#shared/money/written.ts';
import type { CsfloatConstraints } from '#shared/venues/csfloat.ts';
import { giveUpEarlier } from '../changes.ts';
import { requireConnected } from '../connection.ts';
import { type Admitted, admittedNow, type CsfloatContext, differentTermsText } from '../context.ts';
import { isCurrent } from '../evidence.ts';
import {
  type BuyOrderTerms,
  buyOrderTermsOf,
  giveBuyOrderAction,
  requireBuyOrderPrice,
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

export interface NewOrder {
  marketHashName: string;
  maxPriceCents: number;
  quantity: number;
}

export interface OrderEdit {
  maxPriceCents: number;
  quantity: number;
  /** Without them the order keeps its own. */
  constraints?: CsfloatConstraints;
}

/** `leftOutId` names an order that the latest list lacked when this one was asked for. */
export function queueCreate(
  context: CsfloatContext,
  asked: Asked,
  order: NewOrder,
  leftOutId?: string,
): StepRow {
  const { marketHashName: hashName, maxPriceCents, quantity } = order;
  const kind = 'CSFLOAT_BUY_ORDER_CREATE';
  const repeated = repeatOf(context, asked, kind, hashName, order);
  if (repeated) return repeated;
  if (asked.corrects === undefined) validateBook(context, asked.accountId);
  if (hashName === '' || hashName !== hashName.trim()) {
    throw new Error('A CSFloat buy order names its item by the exact market name');
  }
  requireBuyOrderPrice(maxPriceCents);
  if (!Number.isSafeInteger(quantity) || quantity < 1 || quantity > csfloatMaxBuyOrderQuantity) {
    throw new Error(`CSFloat takes a buy-order quantity from 1 to ${csfloatMaxBuyOrderQuantity}`);
  }
  if (leftOutId !== undefined && asked.corrects === undefined)
    requireEnded(context, asked.accountId, hashName, leftOutId);
  return insert(context, asked, kind, hashName, { hashName, maxPriceCents, quantity });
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

export function queueEdit(
  context: CsfloatContext,
  asked: Asked,
  orderId: string,
  edit: OrderEdit,
): StepRow {
  const { maxPriceCents, quantity } = edit;
  const kind = 'CSFLOAT_BUY_ORDER_EDIT';
  const repeated = repeatOf(context, asked, kind, orderId, edit);
  if (repeated) return repeated;
  const order = changeable(context, asked, orderId);
  requireBuyOrderPrice(maxPriceCents);
  if (!Number.isSafeInteger(quantity) || quantity < 1) {
    throw new Error('CSFloat buy-order quantity must be at least 1');
  }
  const constraints = constraintsAfter(order, edit);
  const own = constraintsOf(order);
  const isSame = maxPriceCents === order.price_cents && quantity === order.quantity;
  const isAlready = asked.corrects === undefined && isSame;
  if (isAlready && (!constraints || !own || constraintsEqual(constraints, own)))
    throw new Error('The buy order already has these terms');
  return insert(context, asked, kind, orderId, {
    ...about(order),
    maxPriceCents,
    quantity,
    constraints,
  });
}

/** What a cancel leaves of an order. */
export const nothing = { maxPriceCents: null, quantity: null, constraints: null };

export function queueCancel(context: CsfloatContext, asked: Asked, orderId: string): StepRow {
  const kind = 'CSFLOAT_BUY_ORDER_CANCEL';
  return (
    repeatOf(context, asked, kind, orderId, nothing) ??
    insert(context, asked, kind, orderId, {
      ...about(changeable(context, asked, orderId)),
      ...nothing,
    })
  );
}

/** What the edited order asks for. Null for one of which CSFloat tells no filters, nor takes any. */
function constraintsAfter(order: Reviewed, { constraints }: OrderEdit): CsfloatConstraints | null {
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

/**
 * An order that has lost a filter in a change of ours buys what nobody wants, and so does one that was
 * cancelled as far as anyone knew. Each is cancelled until no book shows it any more. Answers whether there
 * was one.
 */
export function queueUnwantedCancels(context: CsfloatContext, accountId: string): boolean {
  if (!keyedConnection(context.database, accountId)) return false;
  const { ledger } = context;
  const orders = [
    ...ledger.unfilteredOrders(accountId),
    ...ledger.ordersShownAgain(accountId, goneText),
  ];
  for (const order of orders) {
    const asked = { accountId, commandId: randomUUID(), authority: 'HUMAN' } as const;
    insert(context, asked, 'CSFLOAT_BUY_ORDER_CANCEL', order.order_id, {
      ...about(order),
      ...nothing,
      takesBack: true,
    });
  }
  return orders.length > 0;
}

/** Null for an order whose filters an edit would lose. */
export function constraintsOf({
  properties_json,
}: Pick<CsfloatBuyOrderRow, 'properties_json'>): CsfloatConstraints | null {
  return properties_json === null ? null : preservableConstraints(parseJsonObject(properties_json));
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

/** An order that the book leaves out, as an earlier change has noted it. */
export const reviewedBy = (terms: BuyOrderTerms, orderId: string): Reviewed => ({
  order_id: orderId,
  hash_name: terms.hashName,
  properties_json: terms.propertiesJson ?? null,
  price_cents: terms.priceCentsBefore ?? terms.maxPriceCents ?? 0,
  quantity: terms.quantityBefore ?? terms.quantity ?? 0,
});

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

/** What a change notes of the order that it is about. */
export type Reviewed = Pick<
  CsfloatBuyOrderRow,
  'order_id' | 'hash_name' | 'properties_json' | 'price_cents' | 'quantity'
>;

export const about = (order: Reviewed) => ({
  hashName: order.hash_name,
  orderId: order.order_id,
  propertiesJson: order.properties_json,
  priceCentsBefore: order.price_cents,
  quantityBefore: order.quantity,
});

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

export type Wanted = Pick<BuyOrderTerms, 'maxPriceCents' | 'quantity' | 'constraints'>;

export function hasTerms(terms: Wanted, { maxPriceCents, quantity, constraints }: Wanted): boolean {
  const hasFilters =
    !constraints || (terms.constraints && constraintsEqual(terms.constraints, constraints));
  return terms.maxPriceCents === maxPriceCents && terms.quantity === quantity && !!hasFilters;
}

/** The hop that this very request has made before. */
function repeatOf(
  context: CsfloatContext,
  { accountId, commandId }: Asked,
  kind: StepKind,
  targetId: string,
  wanted: Wanted,
): StepRow | undefined {
  if (context.database.command(commandId) === undefined) return undefined;
  const hop = context.steps.step(commandId);
  const isOfTarget =
    hop?.account_id === accountId && hop.kind === kind && hop.target_id === targetId;
  if (isOfTarget && hasTerms(buyOrderTermsOf(context, hop), wanted)) return hop;
  throw new Error(differentTermsText);
}

export function insert(
  context: CsfloatContext,
  { accountId, commandId, authority, corrects }: Asked,
  kind: StepKind,
  targetId: string,
  terms: Omit<BuyOrderTerms, keyof Admitted>,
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
