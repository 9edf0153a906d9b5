/*
 * Answers reads of what accounts hold by handing each command to the views. Sorts by name or
 * price, and filters with a search or category, throw before the views are asked, because main has
 * to turn them into match keys first.
 */
import type { Views } from '#engine/read/views.ts';
import type { InventoryFilter } from '#shared/commands/types.ts';
import { argumentsOf, type Handlers } from './handlers.ts';

/** What the accounts hold, as the record knows it. */
export function inventoryHandlers(views: Views) {
  return {
    'inventory.page': (command) => {
      // The sort is split off so that the two checks below narrow its type. What is left joins a
      // sort that the engine can apply itself.
      const { sort, ...request } = argumentsOf(command);
      if (sort === 'name') {
        throw new Error(
          'inventory page reached the engine sorted by name; main must resolve a name sort to keyOrder',
        );
      }
      if (sort === 'price') {
        throw new Error(
          'inventory page reached the engine sorted by price; main must resolve a price sort to a kinds keyOrder',
        );
      }
      return views.pageInventory({ ...resolved(request), sort });
    },
    'inventory.groups': (command) => views.pageInventoryGroups(resolved(argumentsOf(command))),
    'inventory.positions': (command) =>
      views.pageInventoryPositions(resolved(argumentsOf(command))),
    'inventory.accessories': (command) => views.holdingAccessories(command),
    'inventory.marketNames': ({ matchKeys }) => views.marketNames(matchKeys),
    'inventory.read': ({ accountId }) => views.inventory(accountId),
    'storage.read': ({ accountId }) => views.storage(accountId),
    'storage.page': (command) => views.pageStorage(command),
    'storage.contentsPage': ({ casketId, ...command }) => {
      // The contents of a storage unit are an ordinary inventory page under a fixed filter:
      // casketId '5' becomes location 'CASKET' with casketId '5'. The filter is built here, so it
      // needs no check for names.
      const filter = { location: 'CASKET' as const, casketId };
      return views.pageInventory({ ...argumentsOf(command), filter });
    },
    'authority.read': (command) => views.holdingAuthority(command),
  } satisfies Handlers;
}

/** Only the shell knows names and categories; the engine knows the match keys they stand for. */
export function resolved<Request extends { filter?: InventoryFilter | undefined }>(
  request: Request,
): Request {
  // Without a filter both are undefined and the same request object goes back. An empty search
  // text is still defined, so it is refused too.
  const { search, category } = request.filter ?? {};
  if (search === undefined && category === undefined) return request;
  throw new Error(
    'inventory filter reached the engine with a name in it; main must resolve search and category to matchKeys',
  );
}
