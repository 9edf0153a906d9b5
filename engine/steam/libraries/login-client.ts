import type { EventEmitter } from 'node:events';
import type { GuardMethod } from '#shared/answers/accounts.ts';
import { loadLibrary } from './load-library.ts';
import type { SteamError } from './steam-client.ts';

export interface LoginClientEvents {
  /** The person has scanned the code or opened the request on the phone. */
  remoteInteraction: [];
  authenticated: [];
  timeout: [];
  error: [error: Error];
}

/** One attempt to sign in to Steam. It yields a refresh token, and is of no use afterwards. */
export interface LoginClient extends EventEmitter<LoginClientEvents> {
  loginTimeout: number;
  readonly refreshToken?: string;
  readonly accountName?: string;
  readonly steamID: { getSteamID64(): string } | null;
  startWithQR(): Promise<{ actionRequired: boolean; qrChallengeUrl?: string }>;
  startWithCredentials(details: {
    accountName: string;
    password: string;
  }): Promise<{ actionRequired: boolean; validActions?: { type: number }[] }>;
  /** Fails for a wrong code, and then takes another. */
  submitSteamGuardCode(code: string): Promise<void>;
  cancelLoginAttempt(): boolean;
}

/** Asks Steam again and again whether the person has approved. */
export interface LoginPolling {
  _handler: { pollLoginStatus(login: object): Promise<object> };
}

export type OpenLoginClient = () => LoginClient;

/** The kinds of Steam Guard a person can be asked for, by Steam's own number. */
export const GUARD_METHODS: ReadonlyMap<number, GuardMethod> = new Map([
  [2, 'email-code'],
  [3, 'device-code'],
  [4, 'device-confirmation'],
  [5, 'email-confirmation'],
]);

export function openLoginClient(): LoginClient {
  const { EAuthTokenPlatformType, LoginSession } = loadLibrary('steam-session');
  const client = new LoginSession(EAuthTokenPlatformType.SteamClient, {
    machineId: true,
    machineFriendlyName: 'Kestrova',
  }) as unknown as LoginClient & LoginPolling;
  client.on('error', () => {});

  // The library ends the attempt over a single answer that got lost on its way. What Steam itself
  // refuses has a result code.
  const { _handler: handler } = client;
  const poll = handler.pollLoginStatus.bind(handler);
  handler.pollLoginStatus = async (login) => {
    try {
      return await poll(login);
    } catch (error) {
      if ((error as SteamError).eresult !== undefined) throw error;
      return {};
    }
  };
  return client;
}
