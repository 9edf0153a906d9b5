/*
 * Maps the commands about prices and valuations to their handlers. Questions that combine several
 * sources go to the market functions with the whole bundle of services, while stored figures,
 * histories and status are read straight from the market's host. The handlers for an item's page
 * and for its variants first wait until the catalogue is prepared.
 */
import type { MarketContext } from '../market/context.ts';
import { itemPage, itemPrices, itemVariants, itemWatch } from '../market/items.ts';
import { portfolioValuation } from '../market/portfolio.ts';
import type { Answers } from './answers.ts';
import type { ShellServices } from './services.ts';

/** What an item costs, and what the accounts are worth. */
export function marketAnswers(
  services: MarketContext & Pick<ShellServices, 'catalogue' | 'hasMaker'>,
) {
  const { catalogue, market } = services;
  const { host } = market;
  return {
    'portfolio.valuation': async ({ accountIds }) => {
      // Without a maker only the curves are replaced by null; the rest of the valuation still
      // reaches the caller.
      const answer = await portfolioValuation(services, accountIds);
      // Float curves come from the maker alone, and there is no float value without them.
      return services.hasMaker ? answer : { ...answer, curves: null };
    },
    'portfolio.history': ({ accountIds }) => host.store.valuationSnapshots(accountIds),
    'market.status': () => host.status(),
    'market.fx': () => host.store.latestFx(),
    'item.page': async ({ name, accountIds }) => {
      await catalogue.prepare();
      return itemPage(services, name, accountIds);
    },
    'item.watch': ({ name, accountId }) => itemWatch(services, name, accountId),
    'item.prices': ({ names }) => itemPrices(services, names),
    'item.history': ({ name }) => host.ensureHistory(name),
    'item.curve': ({ name, venue = 'steam' }) => host.ensureCurve(venue, name),
    'item.variants': async ({ name, accountIds }) => {
      await catalogue.prepare();
      return itemVariants(services, name, accountIds);
    },
  } satisfies Answers;
}
