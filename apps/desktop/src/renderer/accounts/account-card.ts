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

/** An account as the views get it. */
export interface ViewAccount extends AccountCard {
  /** Of its Steam wallet; null until a read of the market has named it. */
  currency: number | null;
  /** Steam has said that there is no wallet yet. */
  lacksWallet?: boolean;
  /** The views show other accounts just now. */
  isOutOfView?: boolean;
}

export function cardOf({ id, ...entry }: AccountEntry): AccountCard {
  return { accountId: id, ...entry };
}

/** The name of the account that something belongs to; its id where the account is not listed. */
export function ownerName(
  { accountId }: Pick<AccountCard, 'accountId'>,
  accounts: readonly AccountCard[],
): string {
  return accounts.find((account) => account.accountId === accountId)?.accountName ?? accountId;
}

/** Whether what these accounts own reaches beyond the accounts on screen. */
export function isBeyondView(
  accountIds: readonly string[],
  accounts: readonly Pick<ViewAccount, 'accountId' | 'isOutOfView'>[],
): boolean {
  return accounts.some((one) => one.isOutOfView && accountIds.includes(one.accountId));
}
