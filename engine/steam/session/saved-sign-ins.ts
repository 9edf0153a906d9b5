import { KeyedLocks } from '#engine/kernel/locks.ts';
import type { Vault } from '#engine/kernel/ports.ts';

/** The Steam sign-ins that outlive the engine: one refresh token for each account, in the vault. */
export class SavedSignIns {
  private readonly locks = new KeyedLocks();

  constructor(private readonly vault: Vault) {}

  token(accountId: string): Promise<string | null> {
    return this.vault.get(keyOf(accountId));
  }

  store(accountId: string, token: string): Promise<void> {
    return this.locks.run(accountId, () => this.vault.set(keyOf(accountId), token));
  }

  /**
   * Puts a renewed token in the place of one that `isOlder` knows. A token that a new sign-in has
   * stored meanwhile stays, and so does the gap that a forgotten sign-in leaves.
   */
  renew(accountId: string, token: string, isOlder: (stored: string) => boolean): Promise<void> {
    return this.locks.run(accountId, async () => {
      const stored = await this.token(accountId);
      if (stored !== null && isOlder(stored)) await this.vault.set(keyOf(accountId), token);
    });
  }

  forget(accountId: string): Promise<void> {
    return this.locks.run(accountId, () => this.vault.delete(keyOf(accountId)));
  }
}

function keyOf(accountId: string): string {
  return `steam-refresh-token:${accountId}`;
}
