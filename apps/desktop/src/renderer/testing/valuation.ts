// biome-ignore lint/style/noRestrictedImports: the stand-in plays the shell, and sums wallets as it does.
import { observedInBaseOf, walletsByCurrency } from '#market/valuation/wallets.ts';
import { type AccountHoldings, gapsIn } from '#shared/answers/portfolio.ts';
import { DEFAULT_SETTINGS } from '#shared/answers/settings.ts';
import type { CategoryValue, PortfolioValuation } from '#shared/answers/valuation.ts';
import { addSums, type FxRates, totalsInBase } from '#shared/money/amounts.ts';

const base = 'USD';
const rates: FxRates = {
  base,
  asOf: new Date().toISOString().slice(0, 10),
  stale: false,
  rates: { USD: 1, EUR: 0.9 },
};
const NONE = { kinds: 0, units: 0 };

export function category(name: string, cents: number, units = 1): CategoryValue {
  return { category: name, cents, units, complete: true };
}

function worth(cents: number, units = 1) {
  return totalsInBase(base, rates, new Map(cents > 0 ? [[base, { cents, units }]] : []));
}

/** Ten dollars for each item in the inventories. */
function usualItems(rows: readonly AccountHoldings[]): CategoryValue[] {
  const units = rows.reduce((sum, { counts }) => sum + counts.itemsMain, 0);
  return units > 0 ? [category('Rifles', units * 1000, units)] : [];
}

/** The finished valuation of these accounts, in dollars. Only the euro has a rate. */
export function valuationOf(
  rows: readonly AccountHoldings[],
  byCategory = usualItems(rows),
): PortfolioValuation {
  const observed = walletsByCurrency(rows, base, rates);
  const observedInBase = observedInBaseOf(observed, base);
  const cents = byCategory.reduce((sum, value) => sum + value.cents, 0);
  const units = byCategory.reduce((sum, value) => sum + value.units, 0);
  const pricedAt = new Date(Date.now() - 4 * 60_000).toISOString();
  return {
    base,
    settings: DEFAULT_SETTINGS.currency,
    valuation: {
      base,
      marketValue: worth(cents),
      floatValue: worth(Math.round(cents * 1.05)),
      liquidation: worth(Math.round(cents * 0.84), units),
      kinds: { total: byCategory.length, priced: byCategory.length, unpriced: 0 },
      units: { total: units, priced: units, unpriced: 0 },
      unpricedUnitsByReason: {},
      phaseUnits: 0,
      bidOnlyUnits: 0,
      farApart: { units: 0, cents: 0 },
      byCategory,
      oldestObservedAt: pricedAt,
      newestObservedAt: pricedAt,
      fx: rates,
      snapshot: null,
      curves: { ...NONE, withoutCurve: NONE, notAsked: NONE, oldestComputedAt: null },
    },
    needsFilter: null,
    observed,
    observedInBase,
    wallet: observedInBase.wallets,
    total: addSums(observedInBase.wallets, worth(cents)),
    gaps: gapsIn(rows),
    accounts: rows.map((row) => {
      const { wallets } = observedInBaseOf(walletsByCurrency([row], base, rates), base);
      const inventory = worth(usualItems([row])[0]?.cents ?? 0);
      return { accountId: row.accountId, wallets, inventory, total: addSums(wallets, inventory) };
    }),
    status: {
      running: true,
      visible: true,
      paused: false,
      slowedUntil: null,
      stoppedUntil: null,
      stopCause: null,
      fillRps: 4,
      offeredRps: 4,
      fillMinutesLeft: 0,
      inFlight: 0,
      fillInFlight: 0,
      demandQueued: 0,
      fillQueued: 0,
      fillTotal: 0,
      fillDone: 0,
      lastLatencyMs: null,
      medianLatencyMs: null,
      baselineMs: null,
      reads: 0,
      lastEvent: null,
    },
    fill: 'complete',
    valued: true,
    floatValued: true,
    lastSnapshotDay: null,
    observedIn: base,
    prices: null,
    curves: null,
  };
}
