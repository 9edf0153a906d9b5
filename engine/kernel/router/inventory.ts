import { holdingAccessories } from '#engine/read/queries/inventory/accessories.ts';
import { holdingAuthority } from '#engine/read/queries/inventory/authority.ts';
import {
  pageInventoryGroups,
  pageInventoryPositions,
} from '#engine/read/queries/inventory/groups.ts';
import { pageInventory } from '#engine/read/queries/inventory/pages.ts';
import { pageStorage } from '#engine/read/queries/inventory/storage.ts';
import type { InventoryFilter } from '#shared/commands/types.ts';
import type { EngineContext } from '../context.ts';
import { argumentsOf, type Handlers } from './handlers.ts';

/** What the accounts hold, as the record knows it. */
export function inventoryHandlers({ database, now }: EngineContext) {
  return {
    'inventory.page': (command) => {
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
      return pageInventory(database, { ...resolved(request), sort }, now());
    },
    'inventory.groups': (command) =>
      pageInventoryGroups(database, resolved(argumentsOf(command)), now()),
    'inventory.positions': (command) =>
      pageInventoryPositions(database, resolved(argumentsOf(command)), now()),
    'inventory.accessories': (command) => holdingAccessories(database, command),
    'storage.page': (command) => pageStorage(database, command),
    'storage.contentsPage': ({ casketId, ...command }) => {
      const filter = { location: 'CASKET' as const, casketId };
      return pageInventory(database, { ...argumentsOf(command), filter }, now());
    },
    'authority.read': (command) => holdingAuthority(database, command),
  } satisfies Handlers;
}

/** Only the shell knows names and categories; the engine knows the match keys they stand for. */
function resolved<Request extends { filter?: InventoryFilter | undefined }>(
  request: Request,
): Request {
  const { search, category } = request.filter ?? {};
  if (search === undefined && category === undefined) return request;
  throw new Error(
    'inventory filter reached the engine with a name in it; main must resolve search and category to matchKeys',
  );
}
