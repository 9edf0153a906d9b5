import { ensureGcSession, type GcSessionServices } from '../gc-session.ts';
import type { PersonReads } from '../person-reads.ts';
import type { Built } from '../services.ts';
import type { Handlers } from './handlers.ts';

/** Buying from the CS2 in-game store. */
export function storeHandlers(
  services: GcSessionServices & Built<'inGameStore'>,
  person: PersonReads,
) {
  const { inGameStore } = services;

  const requireOwn = (accountId: string, purchaseId: string) => {
    if (!inGameStore.purchase(accountId, purchaseId)) {
      throw new Error('Purchase belongs to another account');
    }
  };

  /** Starts carrying a purchase on. A person may take ten minutes to approve it, so nobody waits. */
  const carryOn = (accountId: string, purchaseId: string) => {
    void inGameStore.advance(purchaseId);
    return inGameStore.purchase(accountId, purchaseId);
  };

  return {
    'store.sheet': ({ accountId }) => inGameStore.sheet(accountId) ?? null,
    'store.purchases': ({ accountId, cursor }) => inGameStore.purchases(accountId, cursor),
    'store.refresh': async ({ accountId }) => {
      await ensureGcSession(services, accountId);
      const result = await person.read(accountId, 'gc-store-price-sheet');
      if (result.kind === 'refused') {
        throw new Error(result.detail ?? `Store price sheet not read: ${result.reason}`);
      }
      return inGameStore.sheet(accountId);
    },
    'store.buy': async ({ commandId, accountId, lines }) => {
      await ensureGcSession(services, accountId);
      await person.ensureFresh(accountId, ['steam-wallet', 'steam-market']);
      const resolved = lines.map(({ defIndex, ...line }) => {
        if (defIndex === undefined) {
          throw new Error(`No def index was resolved for store entry ${line.entryKey}`);
        }
        return { ...line, defIndex };
      });
      const { id } = await inGameStore.queue({ commandId, accountId, lines: resolved });
      return carryOn(accountId, id);
    },
    'store.cancel': async ({ accountId, purchaseId }) => {
      requireOwn(accountId, purchaseId);
      await ensureGcSession(services, accountId);
      await inGameStore.cancel(purchaseId);
      return inGameStore.purchase(accountId, purchaseId);
    },
    'store.continue': async ({ accountId, purchaseId }) => {
      requireOwn(accountId, purchaseId);
      await ensureGcSession(services, accountId);
      return carryOn(accountId, purchaseId);
    },
  } satisfies Handlers;
}
