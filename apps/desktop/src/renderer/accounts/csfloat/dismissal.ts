import { readLocal, removeLocal, writeLocal } from '../../lib/local-storage.ts';

const keyOf = (accountId: string) => `kestrova.settings.dismissed-suspension:${accountId}`;

/** The end of the last suspension whose notice the trader has put away. */
export function dismissedUntil(accountId: string): string | null {
  return readLocal(keyOf(accountId));
}

export function dismissSuspension(accountId: string, until: string): void {
  writeLocal(keyOf(accountId), until);
}

export function forgetDismissedSuspension(accountId: string): void {
  removeLocal(keyOf(accountId));
}
