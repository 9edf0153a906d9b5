import type { MarketContext } from '../market/context.ts';
import { itemPage, itemVariants, itemWatch } from '../market/items.ts';
import { portfolioValuation } from '../market/portfolio.ts';
import type { Answers } from './answers.ts';

/** What an item costs, and what the accounts are worth. */
export function marketAnswers(services: MarketContext) {
  const { host } = services.market;
  return {
    'portfolio.valuation': ({ accountIds }) => portfolioValuation(services, accountIds),
    'portfolio.history': ({ accountIds }) => host.store.valuationSnapshots(accountIds),
    'market.status': () => host.status(),
    'market.fx': () => host.store.latestFx(),
    'item.page': ({ name, accountIds }) => itemPage(services, name, accountIds),
    'item.watch': ({ name, accountId }) => itemWatch(services, name, accountId),
    'item.history': ({ name }) => host.ensureHistory(name),
    'item.curve': ({ name, venue = 'steam' }) => host.ensureCurve(venue, name),
    'item.variants': ({ name, accountIds }) => itemVariants(services, name, accountIds),
  } satisfies Answers;
}
