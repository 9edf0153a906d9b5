import type { AccountEntry } from '#shared/answers/accounts.ts';

/** An account as the whole window knows it. */
export interface AccountCard {
  accountId: string;
  accountName: string;
  steamId64: string;
  /** A Steam sign-in is saved, so the account can connect without a person. */
  hasSession: boolean;
  avatarRef: string | null;
  personaName: string | null;
}

export function cardOf({ id, ...entry }: AccountEntry): AccountCard {
  return { accountId: id, ...entry };
}
