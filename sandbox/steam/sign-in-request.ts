import type { SteamAccount } from './accounts.ts';
import { RESULT } from './results.ts';

/** A sign-in that Steam was asked for, and that a person has yet to approve. */
export class SignInRequest {
  /** The person has it open on the phone. */
  seen = false;
  approvedBy: SteamAccount | undefined;

  constructor(
    readonly id: string,
    /** Whose password was right; nobody's while a QR code waits to be scanned. */
    readonly account?: SteamAccount,
    readonly challengeUrl?: string,
  ) {}

  /** Whether the account's phone shows this sign-in, or the code with the address is this one. */
  isFor(accountName: string, challengeUrl?: string): boolean {
    if (challengeUrl !== undefined) return this.challengeUrl === challengeUrl;
    return this.account?.accountName === accountName && this.asksPhone();
  }

  asksPhone(): boolean {
    return !this.account || this.account.guard.some((method) => method.endsWith('confirmation'));
  }

  approve(account: SteamAccount): void {
    this.seen = true;
    this.approvedBy = account;
  }

  enterCode(code: string): number {
    const { account } = this;
    if (this.approvedBy) return RESULT.duplicateRequest;
    if (account && code.toUpperCase() === account.guardCode) {
      this.approvedBy = account;
      return RESULT.ok;
    }
    const isMailed = account?.guard.includes('email-code');
    return isMailed ? RESULT.invalidMailCode : RESULT.invalidPhoneCode;
  }
}
