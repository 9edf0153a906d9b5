import type { Sql } from '../sql.ts';

/** The schema version that this build writes and understands. */
export const currentSchemaVersion = 39;

export const stepKinds = [
  'DELIST',
  'LIST',
  'RETRIEVE',
  'STORE',
  'BUY_ORDER_CREATE',
  'BUY_ORDER_CANCEL',
  'SEND',
  'ACCEPT',
  'CANCEL',
  'CSFLOAT_CREATE',
  'CSFLOAT_AWAIT_VENUE',
  'CSFLOAT_REPRICE',
  'CSFLOAT_CANCEL',
  'CSFLOAT_ACCEPT',
  'CSFLOAT_SEND',
  'CSFLOAT_NOTIFY',
  'CSFLOAT_CANNOT_DELIVER',
  'CSFLOAT_BUY_ORDER_EDIT',
  'CSFLOAT_BUY_ORDER_CANCEL',
  'STORE_INIT',
  'STORE_APPROVE',
  'STORE_FINALIZE',
  'STORE_CANCEL',
  'CONFIRM',
  'CSFLOAT_BUY_ORDER_CREATE',
  'EDIT_PRICE',
] as const;
export type StepKind = (typeof stepKinds)[number];

const openStepStates = ['QUEUED', 'SENT', 'AWAITING_OBSERVATION', 'RETRYING'] as const;
export const finalStepStates = ['DONE', 'FAILED', 'STOPPED'] as const;
export const stepStates = [...openStepStates, ...finalStepStates] as const;
export type StepState = (typeof stepStates)[number];

export const actionStates = ['READY', 'RUNNING', 'AWAITING_OBSERVATION', 'DONE', 'FAILED'] as const;
export type ActionState = (typeof actionStates)[number];

/** An action that keeps its resource busy. */
export const actionInFlightSql = `state IN ('READY', 'RUNNING', 'AWAITING_OBSERVATION')` as Sql;

export const authorities = ['HUMAN', 'STRATEGY'] as const;
export type Authority = (typeof authorities)[number];

export const commandStates = [
  'DRAFT',
  'REJECTED',
  'ADMITTED',
  'RUNNING',
  'PARTIAL',
  'COMPLETE',
  'STOPPED',
] as const;
export type CommandState = (typeof commandStates)[number];

export const memberStates = ['DRAFT', 'PREPARED', 'QUEUED', 'REJECTED', 'STOPPED', 'SOLD'] as const;
export type MemberState = (typeof memberStates)[number];

export const reservationStates = [
  'ACTIVE',
  'SUBMITTED_UNOBSERVED',
  'RELEASED',
  'CONSUMED',
] as const;

export const storageUnitStates = ['ACTIVE', 'FULL', 'DISABLED'] as const;
export type StorageUnitState = (typeof storageUnitStates)[number];

export const parseStates = ['PARSED', 'UNPARSEABLE'] as const;

export const venues = ['steam', 'csfloat'] as const;
export type Venue = (typeof venues)[number];

export const orderSides = ['SELL', 'BUY'] as const;
export type OrderSide = (typeof orderSides)[number];

/** An order has ended exactly when its state begins with `ENDED_`. */
export const orderStates = [
  'SUBMITTED',
  'OPEN',
  'OPEN_UNTRANSACTABLE',
  'PENDING_EXTERNAL',
  'UNEXPLAINED',
  'QUARANTINED',
  'ENDED_FILLED',
  'ENDED_CANCELLED_BY_US',
  'ENDED_CANCELLED_EXTERNALLY',
  'ENDED_LAPSED',
  'ENDED_EXPIRED',
  'ENDED_VOIDED_BY_VENUE',
  'ENDED_LOST',
  'ENDED_NOT_APPLIED',
] as const;
export type OrderState = (typeof orderStates)[number];

export const orderConfidences = ['proven', 'probable', 'asserted', 'unknown'] as const;
export type OrderConfidence = (typeof orderConfidences)[number];

export const steamBuckets = ['ACTIVE', 'ON_HOLD', 'PENDING_CONFIRMATION'] as const;
export type SteamBucket = (typeof steamBuckets)[number];

export const evidenceSources = ['community', 'csfloat'] as const;
export type EvidenceSource = (typeof evidenceSources)[number];

export const offerStatuses = [
  'INVALID',
  'ACTIVE',
  'ACCEPTED',
  'COUNTERED',
  'EXPIRED',
  'CANCELLED',
  'DECLINED',
  'INVALID_ITEMS',
  'PENDING_CONFIRMATION',
  'CANCELLED_BY_SECOND_FACTOR',
  'ESCROW',
  'UNKNOWN',
] as const;
export type OfferStatus = (typeof offerStatuses)[number];

export const tradeStatuses = [
  'PENDING',
  'COMPLETE',
  'FAILED',
  'ROLLED_BACK',
  'REVERSED',
  'ESCROW',
  'UNKNOWN',
] as const;
export type TradeStatus = (typeof tradeStatuses)[number];

export type TradeEventStatus = OfferStatus | TradeStatus;
export const tradeEventStatuses: readonly TradeEventStatus[] = [
  ...new Set<TradeEventStatus>([...offerStatuses, ...tradeStatuses]),
];

export const connectionStatuses = [
  'CONNECTED',
  'CHECKING',
  'INVALID_KEY',
  'RESTRICTED',
  'THROTTLED',
  'UNAVAILABLE',
  'DISCONNECTED',
] as const;
export type ConnectionStatus = (typeof connectionStatuses)[number];

export const ledgerKinds = [
  'MARKET_SALE',
  'BUY_ORDER_FILL',
  'EXTERNAL_PURCHASE',
  'TRADE_RECEIPT',
  'TRADE_DISPOSAL',
  'UNEXPLAINED_MOVEMENT',
  'CORRECTION',
  'STORE_PURCHASE',
] as const;
export type LedgerKind = (typeof ledgerKinds)[number];

export const itemLocations = ['MAIN', 'CASKET', 'MISSING'] as const;
export type ItemLocation = (typeof itemLocations)[number];

/** The words of one of the sets above as SQL text: `'A', 'B'`. None of them holds a quote. */
export function sqlList(words: readonly string[]): Sql {
  return words.map((word) => `'${word}'`).join(', ') as Sql;
}

/** What stands after IN to ask for the hops that are still under way. */
export const openStepStatesSql = `(${sqlList(openStepStates)})` as Sql;

/** The open hops that are about no single item. The index that holds them is made in these words. */
export const openNamelessStepSql = `local_id IS NULL AND state IN ${openStepStatesSql}` as Sql;

export function isFinalStep(hop: { state: string }): boolean {
  return (finalStepStates as readonly string[]).includes(hop.state);
}
