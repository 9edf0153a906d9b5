import type { Views } from '#engine/read/views.ts';
import { ensureGcSession, type GcSessionServices } from '../gc-session.ts';
import type { PersonReads } from '../person-reads.ts';
import type { Services } from '../services.ts';
import type { Handlers } from './handlers.ts';

type StoreServices = GcSessionServices & Pick<Services, 'inGameStore'>;

/**
 * Cancels a purchase also while the game is away. The cancel is written down before the game is asked
 * for, which may take minutes: an approved purchase would be paid as soon as the game is back.
 */
export async function cancelPurchase(services: StoreServices, purchaseId: string): Promise<void> {
  const { accountId } = services.inGameStore.purchase(purchaseId);
  await services.inGameStore.cancel(purchaseId);
  // Nobody watches an account that has not been connected since the start.
  const sendWhatWaits = () => services.inGameStore.resume(accountId);
  ensureGcSession(services, accountId)
    .then(sendWhatWaits)
    .catch(() => {});
}

/** Buying from the CS2 in-game store. */
export function storeHandlers(services: StoreServices, person: PersonReads, views: Views) {
  const { inGameStore } = services;

  const ownPurchase = (accountId: string, purchaseId: string) => {
    const purchase = views.storePurchase(accountId, purchaseId);
    if (!purchase) throw new Error('Purchase belongs to another account');
    return purchase;
  };

  /** Starts carrying a purchase on. A person may take ten minutes to approve it, so nobody waits. */
  const carryOn = (accountId: string, purchaseId: string) => {
    void inGameStore.advance(purchaseId);
    return ownPurchase(accountId, purchaseId);
  };

  return {
    'store.sheet': ({ accountId }) => views.storeSheet(accountId),
    'store.purchases': ({ accountId, cursor }) => views.storePurchases(accountId, cursor),
    'store.refresh': async ({ accountId }) => {
      await ensureGcSession(services, accountId);
      const result = await person.read(accountId, 'gc-store-price-sheet');
      if (result.kind === 'refused') {
        throw new Error(result.detail ?? `Store price sheet not read: ${result.reason}`);
      }
      return views.storeSheet(accountId);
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
      inGameStore.queue({ commandId, accountId, lines: resolved });
      return carryOn(accountId, commandId);
    },
    'store.cancel': async ({ accountId, purchaseId }) => {
      ownPurchase(accountId, purchaseId);
      await cancelPurchase(services, purchaseId);
      return ownPurchase(accountId, purchaseId);
    },
    'store.continue': async ({ accountId, purchaseId }) => {
      ownPurchase(accountId, purchaseId);
      await ensureGcSession(services, accountId);
      return carryOn(accountId, purchaseId);
    },
  } satisfies Handlers;
}
