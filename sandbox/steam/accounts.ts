import type { GuardMethod } from '#shared/answers/accounts.ts';
import type { SteamItem } from './items.ts';
import type { SteamLanguage } from './languages.ts';

/** An account as Steam keeps it. Plain data, so that the world can be put away and taken up again. */
export interface SteamAccount {
  accountName: string;
  password: string;
  steamId64: string;
  /** What Steam asks for after the password; nothing when empty. */
  guard: GuardMethod[];
  /** The code the person would read from the phone or the mail. */
  guardCode: string;
  /** How many items the owner has made in the game: opened, crafted or changed. */
  itemsMade?: number;
  /** How many weekly rewards he has chosen. */
  rewardsTaken?: number;
  personaName: string;
  avatarHash: string;
  items: SteamItem[];
  /** Sign-ins from before this moment were taken back. */
  signInsFromMs: number;
  /** Cookies from before this moment have ended, though the sign-in has not. */
  cookiesFromMs?: number;
  /** Steam wants a Guard code although the sign-in is valid. */
  wantsCodeAgain: boolean;
  /** The game that runs on another computer of this account. */
  playingElsewhere: number | null;
  /** The ids of what the Community knows to be in the inventory. Absent until it first looks. */
  communityCopy?: string[];
  /** Steam's result code for every logon of an account that it has locked, disabled or suspended. */
  shutWith?: number;
  /** CS2 is free, but not in the account's library yet: its coordinator answers no greeting. */
  lacksGame?: true;
  /** Nobody has ever put money into it or bought anything with it. */
  lacksWallet?: true;
  /** The Community denies it every page, and nobody else. */
  isDenied?: true;
  /** Each Community page asks for the PIN of the account's Family View. */
  hasFamilyView?: true;
  /** What Steam's sites speak to this account unless they are asked for English. English if absent. */
  language?: SteamLanguage;
}

export function steamAccount(
  accountName: string,
  number: number,
  rest: Partial<SteamAccount> = {},
): SteamAccount {
  return {
    accountName,
    password: `${accountName}-password`,
    steamId64: String(76561198000000000n + BigInt(number)),
    guard: ['device-code', 'device-confirmation'],
    guardCode: 'K3STR',
    personaName: accountName,
    avatarHash: '0'.repeat(40),
    items: [],
    signInsFromMs: 0,
    wantsCodeAgain: false,
    playingElsewhere: null,
    ...rest,
  };
}

/** How Steam says that a sale or an offer waits for its owner: who has no phone there gets a link by e-mail. */
export function asksToConfirm({ guard }: Pick<SteamAccount, 'guard'>) {
  const hasPhone = guard.some((method) => method.startsWith('device'));
  return { needs_mobile_confirmation: hasPhone, needs_email_confirmation: !hasPhone };
}
