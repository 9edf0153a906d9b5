import type { EngineContext } from '../context.ts';
import { ensureGcSession, type GcSessionServices } from '../gc-session.ts';
import type { PersonReads } from '../person-reads.ts';
import type { Services } from '../services.ts';
import type { Handlers } from './handlers.ts';

/** Reading the inventory and the storage units from the game. */
export function gameReadHandlers(services: GcSessionServices, person: PersonReads) {
  return {
    'inventory.sync': async ({ accountId }) => {
      await ensureGcSession(services, accountId);
      return person.observe(accountId, 'gc-inventory');
    },
    'storage.sync': async ({ accountId }) => {
      await ensureGcSession(services, accountId);
      return person.observeStorage(accountId);
    },
  } satisfies Handlers;
}

const RENAMED_BY_GAME =
  'Nothing was renamed: only CS2 can rename a storage unit, and this account plays elsewhere. Try again after that.';

export function storageUnitHandlers(
  services: GcSessionServices & Pick<Services, 'storageService'>,
  person: PersonReads,
  { database, ports }: EngineContext,
) {
  const { storageService } = services;
  return {
    'storage.rename': async ({ accountId, casketId, name }) => {
      await ensureGcSession(services, accountId).catch((error) => {
        const isPlayed = ports.gc.connectionStatus(accountId).state === 'BLOCKED_ELSEWHERE';
        // What keeps the desk waiting says that it goes on by itself, and a new name does not.
        throw isPlayed ? new Error(RENAMED_BY_GAME) : error;
      });
      // The names as they are now, and after the change what the game made of it.
      await person.observe(accountId, 'gc-storage-units');
      const { id } = storageService.queueRename(accountId, casketId, name);
      const outcome = await storageService.execute(id);
      await person.observe(accountId, 'gc-storage-units');
      const state = database.action(id)?.state ?? null;
      const unit = database.storageUnit(accountId, casketId);
      // With its first name a storage unit may come back under another id.
      const label = state === 'DONE' ? name.trim() : (unit?.label ?? null);
      return { actionId: id, outcome: outcome.kind, state, label };
    },
  } satisfies Handlers;
}
