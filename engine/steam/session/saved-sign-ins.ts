import { randomInt } from 'node:crypto';
import { KeyedLocks } from '#engine/kernel/locks.ts';
import type { Vault } from '#engine/kernel/ports.ts';

const LOGON_ID_KEY = 'steam-logon-id';

/** The Steam sign-ins that outlive the engine: one refresh token for each account, in the vault. */
export class SavedSignIns {
  private readonly locks = new KeyedLocks();
  /** What Steam gave for each token that it renewed, and no longer takes. */
  private readonly renewed = new Map<string, string>();
  /** The accounts whose renewed token the vault has yet to take. */
  private readonly unsaved = new Set<string>();

  private madeLogonId: Promise<number> | undefined;

  constructor(private readonly vault: Vault) {}

  async token(accountId: string): Promise<string | null> {
    const stored = await this.vault.get(refreshTokenKey(accountId));
    const newest = stored && this.newest(stored);
    // The write that failed is tried again.
    if (newest !== stored) this.saveNewest(accountId);
    return newest;
  }

  owesVault(accountId: string): boolean {
    return this.unsaved.has(accountId);
  }

  store(accountId: string, token: string): Promise<void> {
    return this.locks.run(accountId, () => this.vault.set(refreshTokenKey(accountId), token));
  }

  renew(accountId: string, older: string, token: string): void {
    if (token === older) return;
    this.renewed.set(older, token);
    this.saveNewest(accountId);
  }

  /**
   * By this number Steam tells the desks behind one internet address apart. Of two with the same
   * one, the newer logon would end the older.
   */
  logonId(): Promise<number> {
    this.madeLogonId ??= this.keptLogonId();
    return this.madeLogonId;
  }

  forget(accountId: string): Promise<void> {
    return this.locks.run(accountId, () => this.vault.delete(refreshTokenKey(accountId)));
  }

  private async keptLogonId(): Promise<number> {
    const made = randomInt(1, 2 ** 32);
    try {
      const kept = Number(await this.vault.get(LOGON_ID_KEY));
      if (Number.isInteger(kept) && kept > 0 && kept < 2 ** 32) return kept;
      await this.vault.set(LOGON_ID_KEY, String(made));
    } catch {
      // A vault that is locked now is asked again at the next start.
    }
    return made;
  }

  private newest(token: string): string {
    const renewed = this.renewed.get(token);
    return renewed === undefined ? token : this.newest(renewed);
  }

  /**
   * Puts a renewed token in the place of the one it was given for. A token that a new sign-in has
   * stored meanwhile stays, and so does the gap that a forgotten sign-in leaves.
   */
  private saveNewest(accountId: string): void {
    const save = async () => {
      this.unsaved.add(accountId);
      const stored = await this.vault.get(refreshTokenKey(accountId));
      const newest = stored && this.newest(stored);
      if (newest && newest !== stored) await this.vault.set(refreshTokenKey(accountId), newest);
      this.unsaved.delete(accountId);
    };
    this.locks.run(accountId, save).catch(() => {});
  }
}

function refreshTokenKey(accountId: string): string {
  return `steam-refresh-token:${accountId}`;
}
