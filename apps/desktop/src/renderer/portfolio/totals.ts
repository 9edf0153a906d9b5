import {
  type AccountHoldings,
  type EvidenceStamp,
  gapsIn,
  type HoldingsCounts,
  type HoldingsGap,
} from '#shared/answers/portfolio.ts';

export const ZERO_COUNTS: Readonly<HoldingsCounts> = {
  itemsMain: 0,
  itemsCrated: 0,
  itemsListed: 0,
  commodityMain: 0,
  commodityCrated: 0,
  commodityListed: 0,
  fungibleUnits: 0,
  listingsActive: 0,
  listingsOnHold: 0,
  listingsAwaitingConfirmation: 0,
  buyOrdersActive: 0,
  csfloatBuyOrdersActive: 0,
  storageUnits: 0,
  storedItems: 0,
};

const COUNTERS = Object.keys(ZERO_COUNTS) as (keyof HoldingsCounts)[];

const NO_EVIDENCE: EvidenceStamp = { observedAt: null, settled: false };

/** The accounts on screen taken together; each stamp is as weak as the weakest of them. */
export interface HoldingsTotals {
  accounts: number;
  counts: HoldingsCounts;
  inventory: EvidenceStamp;
  market: EvidenceStamp;
  gaps: HoldingsGap[];
  /** The accounts whose CSFloat balance was read, and the oldest of those reads. */
  csfloat: { accounts: number; observedAt: string | null };
}

export function oldest(stamps: readonly (string | null | undefined)[]): string | null {
  return stamps.flatMap((stamp) => stamp ?? []).sort()[0] ?? null;
}

function worse(left: EvidenceStamp, right: EvidenceStamp): EvidenceStamp {
  return {
    observedAt: left.observedAt && right.observedAt && oldest([left.observedAt, right.observedAt]),
    settled: left.settled && right.settled,
  };
}

export function aggregate(rows: readonly AccountHoldings[]): HoldingsTotals {
  const counts = { ...ZERO_COUNTS };
  for (const row of rows) for (const counter of COUNTERS) counts[counter] += row.counts[counter];
  const worst = (surface: 'inventory' | 'market') =>
    rows.length === 0 ? NO_EVIDENCE : rows.map((row) => row[surface]).reduce(worse);
  const csfloatReads = rows.flatMap(({ csfloatWallet }) => csfloatWallet?.observedAt ?? []);
  return {
    accounts: rows.length,
    counts,
    inventory: worst('inventory'),
    market: worst('market'),
    gaps: gapsIn(rows),
    csfloat: { accounts: csfloatReads.length, observedAt: oldest(csfloatReads) },
  };
}
