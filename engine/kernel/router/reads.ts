/*
 * Answers reads of listings, buy orders, trades, plans and open work from the views. Listing
 * requests that still have chips in their filter are refused before the views see them. Rows of
 * open work are changed after the query: heldAmong tells which accounts are held back, and that
 * becomes the reason on the rows concerned.
 */
import type { Views } from '#engine/read/views.ts';
import type { ListingFilter } from '#shared/commands/types.ts';
import { argumentsOf, type Handlers } from './handlers.ts';
import { type HeldAccounts, withHeldAccounts } from './held-work.ts';

/** What is for sale, wanted, traded and under way, as the record knows it. */
export function readHandlers(
  views: Views,
  heldAmong: (accountIds: readonly string[]) => HeldAccounts,
) {
  return {
    'csfloat.page': ({ accountId, book, cursor }) => views.csfloatPage(accountId, book, cursor),
    'csfloat.eligibility': ({ accountId, localIds }) =>
      views.csfloatEligibility(accountId, localIds),

    'listings.page': (command) => views.pageListings(resolved(argumentsOf(command))),
    'listings.summary': (command) => views.listingsSummary(resolved(argumentsOf(command))),
    // The shell applies the filter to the answer: it alone knows the items' names.
    'buyOrders.read': ({ accountIds, endedSince }) => views.buyOrders({ accountIds, endedSince }),
    'market.read': ({ accountId }) => views.market(accountId),
    'portfolio.read': ({ accountIds }) => views.portfolio(accountIds),

    'work.open': (command) => {
      // withHeldAccounts writes into these rows and returns the same array. The tallies go out as
      // the view gave them, whatever reasons change.
      const { rows, tallies } = views.pageOpenWork(command);
      return { rows: withHeldAccounts(rows, heldAmong(command.accountIds)), tallies };
    },
    'waiting.open': (command) => views.pageWaiting(command),
    'facts.since': (command) => views.factsSince(command),
    'plan.read': ({ accountId }) => views.dryRunPlan(accountId),
    'conflicts.read': ({ accountId }) => views.conflicts(accountId),

    'trades.list': (command) => views.pageTradeEntries(argumentsOf(command)),
    'trades.summary': (command) => views.summariseTrades(command),
    'trades.entry': (command) => views.readTradeEntry(command),
    'trades.items': (command) => views.pageTradeItems(argumentsOf(command)),
  } satisfies Handlers;
}

/**
 * Unlike the inventory's function of the same name, this looks only at chips. An empty list of
 * them is still defined and so is refused; without chips the same request object goes back.
 */
function resolved<Request extends { filter?: ListingFilter | undefined }>(
  request: Request,
): Request {
  if (request.filter?.chips === undefined) return request;
  throw new Error(
    'listings filter reached the engine with chips in it; main must resolve them to matchKeys',
  );
}
