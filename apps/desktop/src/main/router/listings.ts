import { markBuyOrderMatches } from '#catalogue/filters/buy-order-matches.ts';
import { resolveListingFilter } from '#catalogue/filters/filters.ts';
import { enrichBuyOrder } from '#catalogue/naming/buy-orders.ts';
import { keysByName } from '#catalogue/naming/known-items.ts';
import type { CommandOf } from '#shared/commands/types.ts';
import { ROUGH_RATES } from '#shared/money/rough-rates.ts';
import type { Answers } from './answers.ts';
import { describeItems } from './inventory.ts';
import { changeRows, withFilter } from './rows.ts';
import type { ShellServices } from './services.ts';

type Search = CommandOf<'listings.page' | 'listings.summary'>;

/** What is for sale and what is asked for, on both venues. */
export function listingAnswers(services: ShellServices) {
  const { engineHost, catalogue, market } = services;
  const resolved = async <Command extends Search>(command: Command) => {
    const isByChips = Boolean(command.filter?.chips?.length);
    if (isByChips) await catalogue.prepare();
    const filter = resolveListingFilter(catalogue.catalogue, command.filter);
    if (!isByChips || !filter?.matchKeys) return withFilter(command, filter);
    const named = await namesOfKept(command.accountIds, new Set(filter.matchKeys));
    return withFilter(command, { ...filter, matchKeys: [...filter.matchKeys, ...named] });
  };

  /**
   * The engine knows no more than the names of what the market kept from before it knew the account. Answers
   * those that are of the wanted kinds.
   */
  async function namesOfKept(accountIds: string[], wanted: ReadonlySet<string>) {
    const names = new Set<string>();
    let cursor: string | null | undefined;
    do {
      const filter = { matchKeys: [''] };
      const command = { type: 'listings.page', accountIds, pageSize: 250, filter } as const;
      const kept = await engineHost.invoke(cursor ? { ...command, cursor } : command);
      if (kept.kind !== 'page') break;
      for (const { hashName } of kept.rows) if (hashName) names.add(hashName);
      cursor = kept.nextCursor;
    } while (cursor);
    return [...names].filter((name) => keysByName(catalogue, name).some((key) => wanted.has(key)));
  }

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
