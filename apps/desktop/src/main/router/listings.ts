import { markBuyOrderMatches } from '#catalogue/filters/buy-order-matches.ts';
import { resolveListingFilter } from '#catalogue/filters/filters.ts';
import { enrichBuyOrder } from '#catalogue/naming/buy-orders.ts';
import type { ListingFilter } from '#shared/commands/types.ts';
import { ROUGH_RATES } from '#shared/money/rough-rates.ts';
import type { Answers } from './answers.ts';
import { describeItems } from './inventory.ts';
import { changeRows, withFilter } from './rows.ts';
import type { ShellServices } from './services.ts';

/** What is for sale and what is asked for, on both venues. */
export function listingAnswers(services: ShellServices) {
  const { engineHost, catalogue, market } = services;
  const resolved = async <Command extends { filter?: ListingFilter }>(command: Command) => {
    if (command.filter?.chips?.length) await catalogue.prepare();
    return withFilter(command, resolveListingFilter(catalogue.catalogue, command.filter));
  };

  return {
    'listings.page': async (command) => {
      const isByPrice = command.sort === 'price';
      const rates = { ...ROUGH_RATES, ...market.host.store.latestFx()?.rates };
      const page = { ...(await resolved(command)), ...(isByPrice && { rates }) };
      return changeRows(await engineHost.invoke(page), async (rows) => {
        // Of what the market kept from before the desk knew the account, only the name is known.
        if (rows.some(({ matchKey }) => !matchKey)) await catalogue.prepare();
        return describeItems(services, rows);
      });
    },
    'listings.summary': async (command) => engineHost.invoke(await resolved(command)),

    // The engine answers all orders. Which of them a filter means is said here, row by row.
    'buyOrders.read': async ({ filter, ...command }) =>
      changeRows(await engineHost.invoke(command), async (rows) => {
        await catalogue.prepare();
        const named = rows.map((row) => enrichBuyOrder(catalogue, row));
        return markBuyOrderMatches(catalogue, named, filter);
      }),
  } satisfies Answers;
}
