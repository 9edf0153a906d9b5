import { enrichListed } from '#catalogue/naming/rows.ts';
import { inPieces, readInPieces } from '#market/pieces.ts';
import type { PriceSnapshotMeta } from '#market/store/prices.ts';
import { positionOf } from '#market/valuation/position.ts';
import { priceOrderKeys } from '#market/valuation/price-order.ts';
import { exceedsKnownBids } from '#market/valuation/sold-now.ts';
import { toldCurrency } from '#market/valuation/told-currency.ts';
import {
  lacksRead,
  type ValuationInputs,
  valuePositions,
} from '#market/valuation/value-positions.ts';
import type { InventoryGroupRow, InventoryPositionRow } from '#shared/answers/inventory.ts';
import { baseCurrencyOf } from '#shared/answers/settings.ts';
import type { ValuationPosition } from '#shared/answers/valuation.ts';
import type { InventoryFilter } from '#shared/commands/types.ts';
import { bandKey, WEAR_TIER_LIMITS } from '#shared/items/wear.ts';
import { groupsToOrder } from '../holdings/groups.ts';
import type { MarketContext } from './context.ts';

export interface PricingInputs extends ValuationInputs {
  /** The market names of the positions, each once. */
  names: string[];
  /** Those whose own books are to be read, as the snapshot does not tell all that is asked of it. */
  uncovered: string[];
  meta: PriceSnapshotMeta | null;
}

/** Names the engine's positions, and gathers what the store knows of their prices. */
export async function pricingInputs(
  { catalogue, market, settings }: MarketContext,
  rows: readonly InventoryPositionRow[],
): Promise<PricingInputs> {
  const { store } = market.host;
  const positions: ValuationPosition[] = [];
  const units = new Map<string, number>();
  if (rows.some(({ hashName }) => hashName)) await catalogue.prepare();
  await inPieces(rows, (some) => {
    for (const row of some) {
      const position = positionOf(enrichListed(catalogue, row));
      positions.push(position);
      const { name, quantity } = position;
      if (name) units.set(name, (units.get(name) ?? 0) + quantity);
    }
  });
  const names = [...units.keys()];
  const meta = market.host.usableSnapshot();
  const prices = await readInPieces(names, (some) => store.prices('steam', some));
  const snapshot = meta && { rows: prices, generatedAt: meta.generatedAt };
  const isCovered = (name: string) => {
    const row = snapshot?.rows.get(name);
    return row !== undefined && !exceedsKnownBids(row, units.get(name) ?? 0);
  };
  const uncovered = names.filter((name) => !isCovered(name));
  const fx = store.latestFx();
  const evidence = {
    snapshot,
    lastRows: meta ? null : prices,
    books: await readInPieces(uncovered, store.books),
    statuses: await readInPieces(uncovered, store.statuses),
  };
  const base = toldCurrency(names, evidence, baseCurrencyOf(settings.current()), fx);
  return { positions, names, uncovered, meta, ...evidence, fx, base };
}

interface PriceOrder {
  keyOrder: string[];
  /** Kinds behind all others only because their price has not come yet. */
  unpricedKinds: number;
}

/** The kinds of a view by what is known of their prices. It sets no read of the market going. */
export async function priceOrder(
  context: MarketContext,
  accountIds: string[],
  filter: InventoryFilter | undefined,
): Promise<PriceOrder> {
  const ask = context.engineHost.invoke.bind(context.engineHost);
  const groups = await groupsToOrder(ask, accountIds, filter, 'price');
  // A unit costs the same whoever holds it, so one position speaks for its kind.
  const kinds = new Map<string, InventoryPositionRow>();
  // Between the best and the worst copy there may be none, and its price would never come.
  const held = new Set<string>();
  await inPieces(groups, (some) => {
    for (const group of some) {
      const wears = wearsOf(group);
      for (const [at, wear] of wears.entries()) {
        const key = bandKey(group.matchKey, wear.wearBand);
        if (!kinds.has(key)) kinds.set(key, { ...group, ...wear, floats: [] });
        if (at === 0 || at === wears.length - 1) held.add(key);
      }
    }
  });
  const inputs = await pricingInputs(context, [...kinds.values()]);
  const { positions } = await valuePositions(inputs);
  return {
    keyOrder: priceOrderKeys(positions, inputs.base, inputs.fx),
    unpricedKinds: positions.filter(
      (position) =>
        held.has(bandKey(position.matchKey, position.wearBand)) && lacksRead(position, inputs.base),
    ).length,
  };
}

/**
 * The wears that a kind may be held in, as its lowest and highest floats tell. To read them from the
 * positions would bring a float for each unit.
 */
function wearsOf({ minWear, maxWear }: InventoryGroupRow) {
  if (minWear === null || maxWear === null) return [{ wearBand: null, minWear }];
  let from = minWear;
  return WEAR_TIER_LIMITS.flatMap(({ band, max }) => {
    if (from >= max || from > maxWear) return [];
    const wear = { wearBand: band, minWear: from };
    from = max;
    return [wear];
  });
}
