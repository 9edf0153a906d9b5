import type { CsfloatEligibility } from '#shared/answers/csfloat.ts';
import { type HoldingRow, isDisplayOnly, isStorageUnit, lockOf } from './holding.ts';

/** All a trader can do with a holding, in the order in which it is offered. */
export const ACTION_ORDER = [
  'LIST',
  'CSFLOAT_LIST',
  'STORE',
  'RETRIEVE',
  'TRANSFER',
  'REPRICE',
  'DELIST_TO_STORE',
] as const;

export type ActionKind = (typeof ACTION_ORDER)[number];

export interface ActionContext {
  /** Accounts between which an item could be sent. */
  accountCount: number;
  /** On every account in view. */
  csfloatConnected: boolean;
  /** Why CSFloat takes no listing just now. */
  csfloatRestricted: string | null;
  /** By local id; what is missing was never checked. */
  csfloatEligibility: ReadonlyMap<string, CsfloatEligibility['state']>;
}

export interface ActionVerdict {
  allowed: ActionKind[];
  /** The reason completes a sentence: "3 items are …". */
  blocked: { kind: ActionKind; reason: string }[];
  /** Kinds for which the item must first leave its storage unit. */
  retrieveFirst: ActionKind[];
}

const RETRIEVE_FIRST = Symbol('retrieve first');
type Decision = string | null | typeof RETRIEVE_FIRST;

export const CSFLOAT_DISCONNECTED = 'on an account without CSFloat connected';
export const CSFLOAT_UNSUPPORTED = 'not supported by CSFloat';

/** What one holding allows, and for everything else the one reason a trader is told. */
export function allowedActions(
  row: HoldingRow,
  context: ActionContext,
  nowMs: number,
): ActionVerdict {
  const verdict: ActionVerdict = { allowed: [], blocked: [], retrieveFirst: [] };
  for (const kind of ACTION_ORDER) {
    const decision = decide(kind, row, context, nowMs);
    if (typeof decision === 'string') {
      verdict.blocked.push({ kind, reason: decision });
    } else {
      verdict.allowed.push(kind);
      if (decision === RETRIEVE_FIRST) verdict.retrieveFirst.push(kind);
    }
  }
  return verdict;
}

function decide(
  kind: ActionKind,
  row: HoldingRow,
  context: ActionContext,
  nowMs: number,
): Decision {
  const stored = row.location === 'CASKET';
  if (isStorageUnit(row)) return 'a storage unit';
  if (isDisplayOnly(row)) return kind === 'RETRIEVE' && stored ? null : 'display only';
  const lock = lockOf(row, nowMs);
  const lockReason = lock && (lock.kind === 'trade' ? 'trade-protected' : 'market-locked');
  const notHere = stored ? RETRIEVE_FIRST : row.location === 'MAIN' ? null : 'not in inventory';
  switch (kind) {
    case 'STORE':
      if (stored) return 'in storage';
      if (row.steamListed) return 'listed on the market';
      if (row.csfloatListed) return 'listed on CSFloat';
      // A lock of the market does not keep an item out of a storage unit.
      return notHere ?? (lock?.kind === 'trade' ? 'trade-protected' : null);
    case 'RETRIEVE':
      if (stored) return null;
      return row.steamListed ? 'listed on the market' : 'in inventory';
    case 'LIST':
      if (row.steamListed) return 'already listed';
      if (row.csfloatListed) return 'already listed on CSFloat';
      if (row.marketable === 0) return 'not marketable on Steam';
      return lockReason ?? notHere;
    case 'CSFLOAT_LIST':
      return decideCsfloat(row, context, lockReason, notHere);
    case 'TRANSFER':
      if (context.accountCount < 2) return 'in a window holding one account';
      if (row.steamListed) return 'listed on the market';
      if (row.csfloatListed) return 'listed on CSFloat';
      return lockReason ?? notHere;
    case 'REPRICE':
      if (row.steamListed || row.csfloatListed) return null;
      return stored ? 'in storage' : 'not listed on the market';
    case 'DELIST_TO_STORE':
      if (row.steamListed) return null;
      if (stored) return 'in storage';
      return row.csfloatListed ? 'listed on CSFloat, not on Steam' : 'not listed on the market';
  }
}

function decideCsfloat(
  row: HoldingRow,
  { csfloatConnected, csfloatRestricted, csfloatEligibility }: ActionContext,
  lockReason: string | null,
  notHere: Decision,
): Decision {
  const eligibility = csfloatEligibility.get(row.localId) ?? 'unknown';
  if (row.marketable === 0) return 'not marketable on Steam';
  if (!csfloatConnected) return CSFLOAT_DISCONNECTED;
  if (csfloatRestricted !== null) return csfloatRestricted;
  if (row.csfloatSupport === 'unsupported' && eligibility !== 'eligible') {
    return CSFLOAT_UNSUPPORTED;
  }
  if (row.steamListed) return 'already listed';
  if (row.csfloatListed) return 'already listed on CSFloat';
  if (lockReason) return lockReason;
  if (notHere === RETRIEVE_FIRST && row.unitKind === 'fungible') {
    return 'in storage; retrieve it first';
  }
  if (notHere !== null) return notHere;
  switch (eligibility) {
    case 'eligible':
      return null;
    case 'absent':
      return row.csfloatSupport === 'supported'
        ? "not in CSFloat's inventory yet"
        : "not in CSFloat's inventory";
    case 'unknown':
      return 'not checked against CSFloat yet';
    case 'ineligible':
      return 'not eligible on CSFloat';
  }
}
