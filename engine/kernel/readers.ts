import type { TradingDatabase } from '#engine/db/database.ts';
import type { Surface } from '#engine/db/reads/surfaces.ts';
import { type ProofOwner, proofDemand } from './refresh/demand.ts';
import type { ProofDemand } from './refresh/due.ts';
import { type Walkers, walkedTo } from './refresh/walkers.ts';
import type { Sender } from './retry.ts';
import type { History, Services } from './services.ts';

/** Which service reads each surface. A surface that nobody reads yet is left alone. */
export function walkersOf(
  { inventoryService, sessions, storageService }: Partial<Services>,
  database: TradingDatabase,
): Walkers {
  return {
    ...(inventoryService && {
      'gc-inventory': async (accountId) =>
        walkedTo(database, accountId, await inventoryService.sync(accountId)),
    }),
    ...(storageService && {
      'gc-storage-units': async (accountId) =>
        walkedTo(database, accountId, await storageService.syncUnits(accountId)),
      'gc-casket': async (accountId, casketId) => {
        const { observationId, transport } = await storageService.syncCasket(accountId, casketId);
        const walked = walkedTo(database, accountId, observationId);
        return { ...walked, overWire: transport === 'wire' };
      },
    }),
    ...(sessions && {
      'steam-persona': async (accountId) => {
        const observationId = await sessions.syncPersona(accountId);
        return observationId === 0
          ? { kind: 'no-session' }
          : walkedTo(database, accountId, observationId);
      },
    }),
  };
}

/** Which service reads on where the history behind a surface is not complete. */
export function historiesOf({
  marketService,
  tradeService,
}: Partial<Services>): Readonly<Partial<Record<Surface, History>>> {
  return {
    ...(marketService && { 'steam-market-history': marketService.orders }),
    ...(tradeService && { 'steam-trade-history': tradeService }),
  };
}

/** Tells the reads that would prove what waits of an account. */
export function proofDemandOf(
  services: Partial<Services>,
  database: TradingDatabase,
): (accountId: string) => ProofDemand[] {
  const owners = proofOwnersOf(services);
  return (accountId) => [
    ...proofDemand(database, accountId, owners, services.commands?.dispatching() ?? []),
    ...(services.marketService?.orders.standingNeeds(accountId) ?? []),
  ];
}

/** Which service knows the reads that prove an action of each kind. */
function proofOwnersOf({
  storageService,
}: Partial<Services>): Readonly<Record<string, ProofOwner>> {
  return {
    ...(storageService && {
      STORE_IN_CASKET: storageService,
      RETRIEVE_FROM_CASKET: storageService,
      RENAME_CASKET: storageService,
    }),
  };
}

/** Which service sends a change again that its venue did not take. */
export function sendersOf({
  marketService,
  buyOrderService,
}: Partial<Services>): ReadonlyMap<string, Sender> {
  const senders = new Map<string, Sender>();
  if (marketService) senders.set('REMOVE_SELL_LISTING', (id) => marketService.executeDelist(id));
  if (buyOrderService) senders.set('CANCEL_BUY_ORDER', (id) => buyOrderService.executeCancel(id));
  return senders;
}
