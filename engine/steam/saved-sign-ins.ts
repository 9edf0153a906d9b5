import type { Vault } from '#engine/kernel/ports.ts';

/** The Steam sign-ins that outlive the engine: one refresh token for each account, in the vault. */
export class SavedSignIns {
  constructor(private readonly vault: Vault) {}

  async hasStoredCredential(accountId: string): Promise<boolean> {
    return (await this.vault.get(refreshTokenKey(accountId))) !== null;
  }

  async forgetSignIn(accountId: string): Promise<void> {
    await this.vault.delete(refreshTokenKey(accountId));
  }
}

export function refreshTokenKey(accountId: string): string {
  return `steam-refresh-token:${accountId}`;
}
