import type { TradingEngine } from '../engine.ts';
import { PersonReads } from '../person-reads.ts';
import type { Services } from '../services.ts';
import { accountHandlers } from './accounts.ts';
import { commandHandlers } from './commands.ts';
import { csfloatOrderHandlers, deliveryHandlers, marketplaceHandlers } from './csfloat.ts';
import { authorityHandlers, goalHandlers } from './decisions.ts';
import type { Handlers } from './handlers.ts';
import { inventoryHandlers } from './inventory.ts';
import { buyOrderHandlers, listingHandlers } from './market.ts';
import { readHandlers } from './reads.ts';
import { recordHandlers } from './records.ts';
import { refreshHandlers } from './refresh.ts';
import { selectionHandlers } from './selections.ts';
import { sessionHandlers } from './sessions.ts';
import { gameReadHandlers, storageUnitHandlers } from './storage.ts';
import { storeHandlers } from './store.ts';
import { transferHandlers } from './transfers.ts';

/** The shell has checked the command against its record before it gets here. */
export type Route = (command: { type: string }) => Promise<unknown>;

export function engineCommandRouter({ context, services, settler, views }: TradingEngine): Route {
  const handlers = new Map<string, (command: never) => unknown>();
  /** Joins a family of commands, unless a service that it cannot do without is not built yet. */
  const join = <Name extends keyof Services>(
    needed: Name[],
    family: (services: Pick<Services, Name>) => Handlers,
  ) => {
    if (!needed.every((name) => services[name])) return;
    for (const [type, handler] of Object.entries(family(services as Pick<Services, Name>))) {
      handlers.set(type, handler);
    }
  };

  join([], () => accountHandlers(context));
  join([], () => authorityHandlers(context));
  join([], () => inventoryHandlers(views));
  join([], () => readHandlers(views));
  join([], () => recordHandlers(context, views));
  join(['sessions'], sessionHandlers);
  join(['selections'], selectionHandlers);
  join(['transfers'], (built) => transferHandlers(built, context));
  join(['marketService'], (built) => listingHandlers(built, context));
  join(['inventoryService', 'listingPlanner', 'convergenceService'], (built) =>
    goalHandlers(built, context),
  );
  join(['inventoryService', 'csfloatSelling', 'csfloatBuying'], (built) =>
    csfloatOrderHandlers(built, views),
  );
  join(['inventoryService', 'csfloatDelivery'], (built) => deliveryHandlers(built, context));
  if (services.reads) {
    const person = new PersonReads(context, services.reads, settler);
    join(['reads'], (built) => refreshHandlers(built, person));
    join(['inventoryService'], (built) => gameReadHandlers(built, person));
    join(['inventoryService', 'storageService'], (built) =>
      storageUnitHandlers(built, person, context),
    );
    join(['commands'], (built) => commandHandlers(built, person, context));
    join(['reads', 'buyOrderService'], (built) => buyOrderHandlers(built, person, context, views));
    join(['inventoryService', 'inGameStore'], (built) => storeHandlers(built, person));
    join(['csfloatAccount'], (built) => marketplaceHandlers(built, person));
  }

  return async (command) => {
    const handler = handlers.get(command.type);
    if (!handler) throw new Error(`The Engine Runtime has no handler for "${command.type}"`);
    return handler(command as never);
  };
}
