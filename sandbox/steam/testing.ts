import { SystemClock } from '#engine/kernel/clock.ts';
import { openVenues } from '#engine/kernel/entry/open-venues.ts';
import type { Vault } from '#engine/kernel/ports.ts';
import { idle, type ManualClock } from '#engine/kernel/testing/clock.ts';
import { openTestContext, type TestContext } from '#engine/kernel/testing/context.ts';
import { InventoryService } from '#engine/steam/holdings/inventory.ts';
import {
  type CoordinatorItem,
  openCoordinatorClient,
} from '#engine/steam/libraries/coordinator-client.ts';
import { openSteamClient } from '#engine/steam/libraries/steam-client.ts';
import { SessionSupervisor } from '#engine/steam/session/supervisor.ts';
import { newWorldState, SandboxWorld } from '../world.ts';
import type { SteamAccount } from './accounts.ts';
import type { SteamItem } from './items.ts';
import { noCheckout } from './store/checkout-windows.ts';
import { refreshToken } from './tokens.ts';
import { welcome } from './wire/game-server.ts';
import type { SteamWorld } from './world.ts';

/** What a service receives, over a simulated Steam to which the accounts are signed in. */
export function openSteamContext(...accounts: SteamAccount[]): TestContext & { world: SteamWorld } {
  const context = openTestContext();
  const { clock, database, now, ports } = context;
  const { steam: world, web } = new SandboxWorld(clock, newWorldState(accounts));
  const vault = signedInVault(accounts, clock.now());
  Object.assign(
    ports,
    openVenues({ vault, checkout: noCheckout, clock, wire: web.wire, libraries: world }).ports,
  );
  for (const { accountName, steamId64 } of accounts) {
    database.addAccount(accountName, steamId64, accountName, now());
  }
  return Object.assign(context, { world });
}

/** The accounts' sessions, with nobody who drives their work on. */
export function openSessions(context: TestContext): SessionSupervisor {
  const sessions = new SessionSupervisor(context);
  sessions.attachRuntime(
    { inventoryService: new InventoryService(context) },
    { startConvergence() {}, startReads() {}, stopReads() {} },
  );
  return sessions;
}

/** Lets time pass until the answer is there, and gives it back or its failure's sentence. */
export async function answerAfter<Value>(
  clock: ManualClock,
  ms: number,
  answer: Promise<Value>,
): Promise<Value | string> {
  const settled = answer.catch((error: Error) => error.message);
  await clock.forward(ms);
  return Promise.race([settled, idle().then(() => 'nothing yet')]);
}

/** A vault with a sign-in for each account. */
export function signedInVault(accounts: readonly SteamAccount[], now: Date): Vault {
  const secrets = new Map(
    accounts.map(({ accountName, steamId64 }) => [
      `steam-refresh-token:${accountName}`,
      refreshToken(steamId64, now.getTime()),
    ]),
  );
  return {
    get: async (key) => secrets.get(key) ?? null,
    set: async (key, value) => void secrets.set(key, value),
    delete: async (key) => void secrets.delete(key),
  };
}

/** The items as the library of the game coordinator shows them. */
export function asShown(items: readonly SteamItem[]): CoordinatorItem[] {
  const steam = openSteamClient(new SystemClock());
  const coordinator = openCoordinatorClient(steam);
  steam.emit('receivedFromGC', 730, 4004, welcome(items));
  return coordinator.inventory ?? [];
}
