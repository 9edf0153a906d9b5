import { setImmediate as nextTurn } from 'node:timers/promises';
import type { MarketDataHost } from '#market/host.ts';
import { inPieces, readInPieces } from '#market/pieces.ts';
import { lacksRead, valuePositions } from '#market/valuation/value-positions.ts';
import { accountValues, observedInBaseOf, walletsByCurrency } from '#market/valuation/wallets.ts';
import { gapsIn } from '#shared/answers/portfolio.ts';
import { baseCurrencyOf } from '#shared/answers/settings.ts';
import type {
  PortfolioValuation,
  PositionPrice,
  PositionValuation,
  PricedPosition,
  ValuationPosition,
} from '#shared/answers/valuation.ts';
import { addSums } from '#shared/money/amounts.ts';
import { walletStepsOf } from '#shared/money/wallet-steps.ts';
import { accessoriesToRead } from '../holdings/accessories.ts';
import { readPositions } from '../holdings/positions.ts';
import type { MarketContext } from './context.ts';
import { type PricingInputs, pricingInputs } from './pricing.ts';

/** What the accounts are worth. Asking also tells the market data what to keep fresh. */
export async function portfolioValuation(
  context: MarketContext,
  accountIds: string[],
): Promise<PortfolioValuation<PositionValuation>> {
  const { engineHost, market } = context;
  const { host } = market;
  // Read after the counts, the positions are never fewer than those say.
  const rows = await engineHost.invoke({ type: 'portfolio.read', accountIds });
  const held = await readPositions(engineHost.invoke.bind(engineHost), accountIds);
  const inputs =
    held.kind === 'positions'
      ? {
          ...(await pricingInputs(context, held.rows)),
          wallets: new Map(rows.map(({ accountId, currency }) => [accountId, currency])),
          walletSteps: walletStepsOf(rows),
        }
      : null;
  const settings = context.settings.current();
  const base = inputs?.base ?? baseCurrencyOf(settings);
  const fx = inputs ? inputs.fx : host.store.latestFx();
  const observed = walletsByCurrency(rows, base, fx);
  const observedInBase = observedInBaseOf(observed, base);
  const wallet = observedInBase.wallets;
  const lastSnapshotDay = host.store.lastValuationDay(accountIds);
  const gaps = gapsIn(rows);

  const { filled, ...items } = inputs ? await valueItems(host, inputs) : NOT_VALUED;
  const { valuation } = items;
  await nextTurn();
  if (held.kind === 'positions') {
    await host.readAhead(await accessoriesToRead(context, held.applied));
  }
  const answer = {
    base,
    settings: settings.currency,
    ...items,
    needsFilter: held.kind === 'needs-filter' ? { groups: held.groups, cap: held.cap } : null,
    observed,
    observedInBase,
    wallet,
    total: valuation
      ? addSums(wallet, valuation.marketValue)
      : { ...wallet, cents: null, complete: false },
    gaps,
    accounts: accountValues(rows, valuation?.positions ?? null, base, fx),
    status: host.status(),
    fill: host.fill(),
    lastSnapshotDay,
  };
  // The day's value is that of the items alone. What Steam holds for two weeks must not cost them
  // their values.
  const isWhole = gaps.every(({ kind }) => kind === 'wallet' || kind === 'held');
  if (inputs && filled && isWhole) {
    try {
      for (const { accountId } of rows) await recordValuationDay(host, accountId, inputs);
    } catch (error) {
      // A full disk keeps nobody from seeing what the accounts are worth now.
      console.warn('The value of the day was not stored', error);
    }
  }
  return answer;
}

/** Of more kinds than the engine lists, nothing is priced and nothing is waited for. */
const NOT_VALUED = {
  filled: false,
  valuation: null,
  valued: true,
  floatValued: true,
  observedIn: null,
  prices: null,
  curves: null,
};

async function valueItems(host: MarketDataHost, inputs: PricingInputs) {
  const { positions, names, meta, snapshot } = inputs;
  const uncovered = new Set(inputs.uncovered);
  const skins = [
    ...new Set(
      positions.flatMap(({ name, unpriced, floats }) =>
        name && !unpriced && floats.length > 0 ? name : [],
      ),
    ),
  ];
  const curves = await readInPieces(skins, (some) => host.store.fairCurves('steam', some));
  const valuation = await valuePositions({ ...inputs, curves });

  const weights = await weightsOf(valuation.positions);
  const weightOf = (name: string) => weights.get(name) ?? 0;
  await host.hold(
    // What has a price by the hour lacks only some bids, and can wait for those without any.
    names.map((name) => ({ name, weightCents: snapshot?.rows.has(name) ? 0 : weightOf(name) })),
    { has: (name) => !uncovered.has(name) },
  );
  // In a later turn another view may hold other books, and these words would be about those.
  const isMissing = (valuation.unpricedUnitsByReason['no-book'] ?? 0) > 0;
  const books = { filled: host.filled(), valued: host.valued() || !isMissing };

  await nextTurn();
  host.curves.hold(skins.toSorted((one, other) => weightOf(other) - weightOf(one)));
  const floatValued = host.curves.settled();

  await nextTurn();
  return {
    ...books,
    floatValued,
    valuation,
    observedIn: observedInOf(valuation.positions),
    prices: meta &&
      valuation.snapshot && {
        generatedAt: meta.generatedAt,
        fetchedAt: meta.fetchedAt,
        fxAsOf: meta.fxAsOf,
        coveredKinds: valuation.snapshot.kinds,
        bookKinds: valuation.snapshot.bookKinds,
      },
    curves: { ...valuation.curves, skins: skins.length, fill: host.curves.status() },
  };
}

/**
 * What is held of each name is worth. What has no price yet is taken to cost what its like does, so
 * that the dear ones are read first. Cents of all currencies are added as they are: a weight only puts
 * names in order.
 */
async function weightsOf(positions: readonly PricedPosition[]): Promise<Map<string, number>> {
  const usual = await usualPricesOf(positions);
  const weights = new Map<string, number>();
  await inPieces(positions, (some) => {
    for (const position of some) {
      if (!position.name) continue;
      const cents = position.priced
        ? position.marketValue.native.cents
        : position.quantity * usual(position);
      weights.set(position.name, (weights.get(position.name) ?? 0) + cents);
    }
  });
  return weights;
}

/** What an unpriced item may be like, the most alike first. */
const likesOf = ({ category, rarity }: ValuationPosition) => [
  `${category} ${rarity}`,
  `${category}`,
  'anything',
];

/** The mean price of the kinds that are most like a position. */
async function usualPricesOf(positions: readonly PricedPosition[]) {
  const means = new Map<string, { cents: number; kinds: number }>();
  await inPieces(positions, (some) => {
    for (const position of some) {
      if (!position.priced) continue;
      for (const like of likesOf(position)) {
        const { cents, kinds } = means.get(like) ?? { cents: 0, kinds: 0 };
        means.set(like, { cents: cents + position.unitCents, kinds: kinds + 1 });
      }
    }
  });
  return (position: ValuationPosition) => {
    const known = likesOf(position).find((like) => means.has(like));
    const mean = known && means.get(known);
    return mean ? mean.cents / mean.kinds : 0;
  };
}

function observedInOf(positions: readonly PricedPosition[]): string | null {
  let newest: PositionPrice | undefined;
  for (const position of positions) {
    if (!position.priced || position.source !== 'book') continue;
    if (!newest || position.observedAt > newest.observedAt) newest = position;
  }
  return newest?.marketValue.native.currency ?? null;
}

async function recordValuationDay(
  host: MarketDataHost,
  accountId: string,
  inputs: PricingInputs,
): Promise<void> {
  const positions = inputs.positions.filter((position) => position.accountId === accountId);
  const { kinds, units, marketValue, liquidation, ...valued } = await valuePositions({
    ...inputs,
    positions,
  });
  const figure = {
    accountId,
    day: host.clock.now().toISOString().slice(0, 10),
    namesPriced: kinds.priced,
    namesUnpriced: kinds.unpriced,
    unitsUnpriced: units.unpriced,
    namesUnread: valued.positions.filter((position) => lacksRead(position, inputs.base)).length,
    fxAsOf: inputs.fx?.asOf ?? null,
  };
  await host.store.write(
    'putValuationSnapshot',
    { ...figure, basis: 'mid' },
    marketValue.subtotals,
  );
  await host.store.write(
    'putValuationSnapshot',
    { ...figure, basis: 'liquidation' },
    liquidation.subtotals,
  );
}
