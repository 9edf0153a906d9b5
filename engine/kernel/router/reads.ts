import { csfloatPage } from '#engine/read/queries/csfloat/books.ts';
import { csfloatEligibility } from '#engine/read/queries/csfloat/eligibility.ts';
import { csfloatOverview } from '#engine/read/queries/csfloat/overview.ts';
import { pageTradeItems, readTradeEntry } from '#engine/read/queries/trades/detail.ts';
import { pageTradeEntries, summariseTrades } from '#engine/read/queries/trades/lists.ts';
import type { EngineContext } from '../context.ts';
import { argumentsOf, type Handlers } from './handlers.ts';

/** What the window asks of the record, answered without any venue. */
export function readHandlers({ database, now }: EngineContext) {
  return {
    'csfloat.page': ({ accountId, book, cursor }) => csfloatPage(database, accountId, book, cursor),
    'csfloat.overview': ({ accountId }) => csfloatOverview(database, accountId),
    'csfloat.eligibility': ({ accountId, localIds }) =>
      csfloatEligibility(database, accountId, localIds),

    'trades.list': (command) => pageTradeEntries(database, argumentsOf(command), now()),
    'trades.summary': (command) => summariseTrades(database, command, now()),
    'trades.entry': (command) => readTradeEntry(database, command, now()),
    'trades.items': (command) => pageTradeItems(database, argumentsOf(command), now()),
  } satisfies Handlers;
}
