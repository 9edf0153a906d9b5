import type { Clock } from '#engine/kernel/clock.ts';
import { openCoordinatorClient } from '#engine/steam/libraries/coordinator-client.ts';
import { openLoginClient } from '#engine/steam/libraries/login-client.ts';
import { openSteamClient, type SteamClient } from '#engine/steam/libraries/steam-client.ts';
import type { SteamAccount } from './accounts.ts';
import { Behaviour } from './faults.ts';
import type { SteamItem } from './items.ts';
import type { Coordinator, Line } from './lines.ts';
import { Logons } from './logons.ts';
import { RESULT } from './results.ts';
import type { SignInRequest } from './sign-in-request.ts';
import { claimsOf, REFRESH_TOKEN_MS, refreshToken } from './tokens.ts';

/** All that the simulated Steam knows, and everyone who is on the line to it. */
export class SteamWorld {
  readonly behaviour: Behaviour;
  readonly logons: Logons;
  /** False while the network is gone. */
  online = true;
  /** Calls the people who may approve a sign-in. Without them it waits for `approve`. */
  onWaitingLogin: (request: SignInRequest) => void = () => {};
  /** The account's wallet, where somebody keeps one. */
  walletOf: (accountName: string) => { currency: number } | undefined = () => undefined;
  /** Who answers a message to the game coordinator, by its type; or stays silent. */
  readonly gameRequests = new Map<
    number,
    (account: SteamAccount, body: Buffer) => Promise<Buffer | undefined>
  >();
  /** The accounts by name. */
  readonly accounts = new Map<string, SteamAccount>();
  /** The clients that the desk has opened since it started, the oldest first. */
  readonly opened: SteamClient[] = [];
  /** Every line that is open, whether anyone has logged on over it or not. */
  readonly lines = new Set<Line>();
  private readonly requests = new Set<SignInRequest>();
  /** Sign-ins that were exchanged for newer ones. */
  private readonly exchanged = new Set<string>();

  constructor(
    readonly clock: Clock,
    accounts: SteamAccount[] = [],
  ) {
    this.behaviour = new Behaviour(clock);
    this.logons = new Logons(clock);
    for (const account of accounts) this.accounts.set(account.accountName, account);
  }

  // The desk's own clients.

  readonly openSteamClient = (clock: Clock): SteamClient => {
    const client = openSteamClient(clock);
    this.opened.push(client);
    return client;
  };
  readonly openLoginClient = openLoginClient;
  readonly openCoordinatorClient = openCoordinatorClient;

  account(accountName: string): SteamAccount {
    const account = this.accounts.get(accountName);
    if (!account) throw new Error(`The simulated Steam has no account "${accountName}".`);
    return account;
  }

  accountOf(steamId64: string): SteamAccount | undefined {
    return [...this.accounts.values()].find((account) => account.steamId64 === steamId64);
  }

  // What people and the network do.

  /** Breaks every connection of the account, or of all. */
  dropLine(accountName?: string): void {
    for (const line of this.linesOf(accountName)) line.lose();
  }

  /** The person takes back every sign-in of the account, as "sign out everywhere" does. */
  revokeSignIns(accountName: string): void {
    this.account(accountName).signInsFromMs = this.clock.now().getTime();
    for (const line of this.linesOf(accountName)) line.expel(RESULT.revoked);
  }

  /** Steam takes none of the account's present cookies any more, and says nothing of it on the line. */
  endWebSessions(accountName: string): void {
    // Cookies tell only the second in which they were given.
    const second = Math.floor(this.clock.now().getTime() / 1000);
    this.account(accountName).cookiesFromMs = second * 1000;
  }

  /** Another computer starts a game on the account, or ends it. */
  playElsewhere(accountName: string, appId: number | null): void {
    const account = this.account(accountName);
    const isFirst = account.playingElsewhere === null;
    account.playingElsewhere = appId;
    for (const line of this.linesOf(accountName)) {
      // Who was in a game has to leave Steam for it.
      if (isFirst && line.game.isPlayed) line.expel(RESULT.loggedInElsewhere);
      else line.tellPlaying();
    }
  }

  /** The game coordinator ends the account's sessions; its clients greet it again. */
  dropCoordinator(accountName: string): void {
    for (const game of this.coordinatorsOf(this.account(accountName))) game.drop();
  }

  /** The account gets an item: by a trade, a purchase or a drop. */
  give(accountName: string, item: SteamItem): void {
    const account = this.account(accountName);
    account.items.push(item);
    // What Steam itself hands over, the Community knows at once.
    if (item.casketId === null) account.communityCopy?.push(item.id);
    for (const game of this.coordinatorsOf(account)) {
      game.tellGain(item);
      if (item.casketId !== null) game.tellChange(item.casketId);
    }
  }

  /** The item leaves the account. */
  take(accountName: string, itemId: string): void {
    const account = this.account(accountName);
    account.items = account.items.filter(({ id }) => id !== itemId);
    for (const game of this.coordinatorsOf(account)) game.tellLoss(itemId);
  }

  /** Somebody has the QR code with that address on the phone. */
  scan(challengeUrl: string): void {
    for (const request of this.requests) {
      if (request.challengeUrl === challengeUrl) request.seen = true;
    }
  }

  /** The phone's owner approves a sign-in, or the QR code with that address. */
  approve(accountName: string, challengeUrl?: string): void {
    for (const request of this.requests) {
      if (request.isFor(accountName, challengeUrl)) request.approve(this.account(accountName));
    }
  }

  /** The phone's owner turns a sign-in down. Steam then knows nothing of it any more. */
  turnDown(accountName: string): void {
    for (const request of this.requests) {
      if (request.isFor(accountName)) this.requests.delete(request);
    }
  }

  // What the lines ask.

  /** The lines over which somebody is logged on to the account, or all that are open. */
  linesOf(accountName?: string): Line[] {
    const isMeant = ({ account }: Line) =>
      accountName === undefined || account?.accountName === accountName;
    return [...this.lines].filter(isMeant);
  }

  coordinatorsOf({ accountName }: SteamAccount): Coordinator[] {
    return this.linesOf(accountName).map(({ game }) => game);
  }

  ask(request: SignInRequest): void {
    this.requests.add(request);
    if (request.asksPhone()) this.onWaitingLogin(request);
  }

  request(id: string): SignInRequest | undefined {
    return [...this.requests].find((request) => request.id === id);
  }

  /** Whose sign-in it is, or why Steam does not take it. */
  judgeToken(token: string): SteamAccount | number {
    const { sub, iat, exp } = claimsOf(token);
    const account = this.accountOf(sub);
    if (!account) return RESULT.accessDenied;
    if (exp * 1000 <= this.clock.now().getTime()) return RESULT.expired;
    if (iat * 1000 < account.signInsFromMs || this.exchanged.has(token)) return RESULT.revoked;
    return account.shutWith ?? (account.wantsCodeAgain ? RESULT.needsCode : account);
  }

  /** Gives a newer sign-in for one that has passed half its time. The older one ends with that. */
  renewToken(token: string): string | undefined {
    const { sub, exp } = claimsOf(token);
    const nowMs = this.clock.now().getTime();
    if (exp * 1000 - nowMs > REFRESH_TOKEN_MS / 2) return undefined;
    this.exchanged.add(token);
    return refreshToken(sub, nowMs);
  }
}
