import { csfloatPage } from '#engine/read/queries/csfloat/books.ts';
import { csfloatEligibility } from '#engine/read/queries/csfloat/eligibility.ts';
import { csfloatOverview } from '#engine/read/queries/csfloat/overview.ts';
import { pageListings } from '#engine/read/queries/listings/pages.ts';
import { listingsSummary } from '#engine/read/queries/listings/summary.ts';
import { buyOrdersBook } from '#engine/read/queries/orders/book.ts';
import { pageTradeItems, readTradeEntry } from '#engine/read/queries/trades/detail.ts';
import { pageTradeEntries, summariseTrades } from '#engine/read/queries/trades/lists.ts';
import { pageWaiting } from '#engine/read/queries/waiting/pages.ts';
import type { ListingFilter } from '#shared/commands/types.ts';
import type { EngineContext } from '../context.ts';
import { argumentsOf, type Handlers } from './handlers.ts';

/** What the window asks of the record, answered without any venue. */
export function readHandlers({ database, now }: EngineContext) {
  return {
    'csfloat.page': ({ accountId, book, cursor }) => csfloatPage(database, accountId, book, cursor),
    'csfloat.overview': ({ accountId }) => csfloatOverview(database, accountId),
    'csfloat.eligibility': ({ accountId, localIds }) =>
      csfloatEligibility(database, accountId, localIds),

    'listings.page': (command) => pageListings(database, resolved(argumentsOf(command))),
    'listings.summary': (command) => listingsSummary(database, resolved(argumentsOf(command))),
    // The shell applies the filter to the answer: it alone knows the items' names.
    'buyOrders.read': ({ accountIds, endedSince }) =>
      buyOrdersBook(database, { accountIds, endedSince }),
    'waiting.open': (command) => pageWaiting(database, command, now()),

    'trades.list': (command) => pageTradeEntries(database, argumentsOf(command), now()),
    'trades.summary': (command) => summariseTrades(database, command, now()),
    'trades.entry': (command) => readTradeEntry(database, command, now()),
    'trades.items': (command) => pageTradeItems(database, argumentsOf(command), now()),
  } satisfies Handlers;
}

function resolved<Request extends { filter?: ListingFilter | undefined }>(
  request: Request,
): Request {
  if (request.filter?.chips === undefined) return request;
  throw new Error(
    'listings filter reached the engine with chips in it; main must resolve them to matchKeys',
  );
}
