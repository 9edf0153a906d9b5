import { randomBytes } from 'node:crypto';
import type { Clock } from '#engine/kernel/clock.ts';
import type { SteamAccount } from './accounts.ts';
import { SimulatedCoordinator } from './coordinator.ts';
import { Behaviour } from './faults.ts';
import { takeName } from './game.ts';
import type { SteamItem } from './items.ts';
import { SimulatedLogin } from './login-client.ts';
import { SimulatedSteamClient } from './steam-client.ts';
import { claimsOf } from './tokens.ts';

const NAME_ITEM = 1006;

export interface CoordinatorRequest {
  account: SteamAccount;
  payload: Buffer;
  reply(messageType: number, payload: Buffer): void;
}

interface Refusal {
  name: string;
  eresult: number;
}

/** A sign-in that a person may approve: on the phone of its account, or by scanning its code. */
export interface WaitingLogin {
  accountName?: string;
  challengeUrl?: string;
}

/** All that the simulated Steam knows, and everyone who is on the line to it. */
export class SteamWorld {
  readonly behaviour: Behaviour;
  /** False while the network is gone. */
  online = true;
  /** Calls the people who may approve a sign-in. Without them it waits for `approve`. */
  onWaitingLogin: (login: WaitingLogin) => void = () => {};
  /** Messages to the game coordinator by type, for what its client sends as plain bytes. */
  readonly coordinatorMessages = new Map<number, (request: CoordinatorRequest) => void>([
    [NAME_ITEM, (request) => takeName(this, request)],
  ]);
  /** The accounts by name. */
  readonly accounts = new Map<string, SteamAccount>();
  private readonly lines = new Map<SteamAccount, Set<SimulatedSteamClient>>();
  private readonly coordinators = new Set<SimulatedCoordinator>();
  private readonly logins = new Set<SimulatedLogin>();
  private readonly webSessions = new Map<string, SteamAccount>();

  constructor(
    readonly clock: Clock,
    accounts: SteamAccount[] = [],
  ) {
    this.behaviour = new Behaviour(clock);
    for (const account of accounts) this.accounts.set(account.accountName, account);
  }

  // The factories the desk's clients are built with.

  readonly openSteamClient = (): SimulatedSteamClient => {
    const client = new SimulatedSteamClient(this);
    this.opened.push(client);
    return client;
  };

  readonly openLoginClient = (): SimulatedLogin => {
    const login = new SimulatedLogin(this);
    this.logins.add(login);
    return login;
  };

  readonly openCoordinatorClient = (steam: unknown): SimulatedCoordinator => {
    const coordinator = new SimulatedCoordinator(this, steam as SimulatedSteamClient);
    this.coordinators.add(coordinator);
    return coordinator;
  };

  /** Every client the desk ever opened, the oldest first. */
  readonly opened: SimulatedSteamClient[] = [];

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
    for (const client of this.opened) {
      if (accountName === undefined || client.account?.accountName === accountName) client.lose();
    }
  }

  /** The person takes back every sign-in of the account, as "sign out everywhere" does. */
  revokeSignIns(accountName: string): void {
    const account = this.account(accountName);
    account.signInsFromMs = this.clock.now().getTime();
    for (const client of this.clientsOf(accountName)) client.expel('Revoked', 26);
  }

  /** Another computer starts a game on the account, or ends it. */
  playElsewhere(accountName: string, appId: number | null): void {
    const account = this.account(accountName);
    account.playingElsewhere = appId;
    for (const client of this.clientsOf(accountName)) client.hearPlaying(appId);
    if (appId !== null) this.dropCoordinator(accountName);
  }

  /** The game coordinator ends the account's sessions; its clients greet it again. */
  dropCoordinator(accountName: string): void {
    for (const coordinator of this.coordinatorsOf(this.account(accountName))) coordinator.drop();
  }

  /** The account gets an item: by a trade, a purchase or a drop. */
  give(accountName: string, item: SteamItem): void {
    const account = this.account(accountName);
    account.items.push(item);
    for (const coordinator of this.coordinatorsOf(account)) coordinator.hearOfGain(item);
  }

  /** The item leaves the account. */
  take(accountName: string, itemId: string): void {
    const account = this.account(accountName);
    account.items = account.items.filter(({ id }) => id !== itemId);
    for (const coordinator of this.coordinatorsOf(account)) coordinator.hearOfLoss(itemId);
  }

  /** The phone's owner sees a sign-in and answers it. A QR code is scanned by its address. */
  approve(accountName: string, challengeUrl?: string): void {
    for (const login of this.logins) {
      if (login.waitsFor(accountName, challengeUrl)) login.approve(this.account(accountName));
    }
  }

  // What the clients ask.

  clientsOf(accountName: string): SimulatedSteamClient[] {
    return [...(this.lines.get(this.account(accountName)) ?? [])];
  }

  coordinatorsOf(account: SteamAccount): SimulatedCoordinator[] {
    return [...this.coordinators].filter((coordinator) => coordinator.account === account);
  }

  arrive(client: SimulatedSteamClient, account: SteamAccount): void {
    const others = this.clientsOf(account.accountName);
    this.lines.set(account, new Set([client]));
    // Two logons from one place: the newer one replaces the older.
    for (const other of others) if (other !== client) other.expel('LogonSessionReplaced', 34);
  }

  leave(client: SimulatedSteamClient, account: SteamAccount): void {
    this.lines.get(account)?.delete(client);
  }

  judgeToken(token: string): { account?: SteamAccount; refusal?: Refusal } {
    const { sub, iat, exp } = claimsOf(token);
    const account = this.accountOf(sub);
    if (!account) return { refusal: { name: 'AccessDenied', eresult: 15 } };
    if (exp * 1000 <= this.clock.now().getTime()) {
      return { refusal: { name: 'Expired', eresult: 27 } };
    }
    if (iat * 1000 < account.signInsFromMs) return { refusal: { name: 'Revoked', eresult: 26 } };
    if (account.wantsCodeAgain) return { refusal: { name: 'NeedsCode', eresult: 85 } };
    return { account };
  }

  /** Opens a session on the Community web and answers its id. */
  webSession(steamId64: string): string {
    const sessionId = randomBytes(12).toString('hex');
    const account = this.accountOf(steamId64);
    if (account) this.webSessions.set(sessionId, account);
    return sessionId;
  }

  /** Whose web session it is; none when it was never opened or has ended. */
  ownerOfWebSession(sessionId: string): SteamAccount | undefined {
    return this.webSessions.get(sessionId);
  }

  endWebSessions(): void {
    this.webSessions.clear();
  }
}
