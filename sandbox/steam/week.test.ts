import { expect, test } from 'vitest';
import { InventoryService } from '#engine/steam/holdings/inventory.ts';
import { StorageService } from '#engine/steam/holdings/storage.ts';
import { SessionSupervisor } from '#engine/steam/session/supervisor.ts';
import { dice } from '../dice.ts';
import { liveThroughWeek, recordedWhereabouts, weekAccounts, whereabouts } from './hard-week.ts';
import { STORAGE_UNIT } from './items.ts';
import { openSteamContext } from './testing.ts';

test.each([1, 2, 3])(
  'accounts and items outlive a week in which the line drops fifty times (%i)',
  async (seed) => {
    const accounts = weekAccounts();
    const ids = accounts.map(({ accountName }) => accountName);
    const context = openSteamContext(...accounts);
    const { clock, database, world } = context;
    const inventoryService = new InventoryService(context);
    const storage = new StorageService(context);
    const sessions = new SessionSupervisor(context);
    sessions.attachRuntime(
      { inventoryService },
      { startConvergence() {}, startReads() {}, stopReads() {} },
    );
    const connecting = Promise.all(ids.map((id) => sessions.connect(id)));
    await clock.forward(60_000);
    await connecting;

    await liveThroughWeek(world, clock, dice(seed), async () => {
      const standing = await Promise.all(ids.map((id) => sessions.connection(id)));
      expect(standing.map(({ phase }) => phase)).toEqual(ids.map(() => 'CONNECTED'));
      expect(ids.map((id) => world.linesOf(id).length)).toEqual(ids.map(() => 1));
    });
    sessions.stopSupervising();

    for (const { accountName, items } of accounts) {
      await inventoryService.sync(accountName);
      for (const { id, defIndex } of items) {
        if (defIndex !== STORAGE_UNIT) continue;
        const looking = storage.syncCasket(accountName, id);
        await clock.forward(1000);
        await looking;
      }
      expect(recordedWhereabouts(database, accountName)).toEqual(whereabouts(items));
    }
  },
);
