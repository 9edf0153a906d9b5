import type { CoordinatorClient, CoordinatorClientEvents } from './coordinator-client.ts';
import type { LoginClient, LoginClientEvents, LoginPolling } from './login-client.ts';
import type { SteamClientEvents, TokenSession } from './steam-client.ts';

/** Also the members that our mends take hold of; their names begin with an underscore. */
type SteamUser = InstanceType<typeof import('steam-user').default>;

/** The members of an interface by name. The compiler asks for a line for each. */
type Members<Client, Events> = {
  [Name in Exclude<keyof Client, keyof import('node:events').EventEmitter>]-?: NonNullable<
    Client[Name]
  > extends (...args: never) => unknown
    ? 'call'
    : 'field';
} & { [Name in keyof Events as `on ${Name & string}`]: 'event' };

interface ReliedOn<Client, Events> {
  /** The version these members were read in. */
  version: string;
  members: Members<Client, Events>;
}

/** Every call, field and event of the Steam libraries that the desk relies on. */
export const reliedOn: {
  'steam-user': ReliedOn<SteamUser, SteamClientEvents>;
  'steam-session': ReliedOn<LoginClient & LoginPolling & TokenSession, LoginClientEvents>;
  globaloffensive: ReliedOn<CoordinatorClient, CoordinatorClientEvents>;
} = {
  'steam-user': {
    version: '5.3.0',
    members: {
      steamID: 'field',
      playingState: 'field',
      wallet: 'field',
      logOn: 'call',
      logOff: 'call',
      webLogOn: 'call',
      gamesPlayed: 'call',
      sendToGC: 'call',
      getPersonas: 'call',
      getUserOwnedApps: 'call',
      _connection: 'field',
      _doConnection: 'call',
      _handleMessage: 'call',
      _getLoginSession: 'call',
      _loginSession: 'field',
      _logOnDetails: 'field',
      _connectionClosed: 'field',
      'on loggedOn': 'event',
      'on disconnected': 'event',
      'on error': 'event',
      'on steamGuard': 'event',
      'on refreshToken': 'event',
      'on webSession': 'event',
      'on playingState': 'event',
      'on receivedFromGC': 'event',
    },
  },
  'steam-session': {
    version: '1.9.4',
    members: {
      loginTimeout: 'field',
      refreshToken: 'field',
      accessToken: 'field',
      accountName: 'field',
      steamID: 'field',
      startWithQR: 'call',
      startWithCredentials: 'call',
      submitSteamGuardCode: 'call',
      cancelLoginAttempt: 'call',
      renewRefreshToken: 'call',
      getWebCookies: 'call',
      _handler: 'field',
      'on remoteInteraction': 'event',
      'on authenticated': 'event',
      'on timeout': 'event',
      'on error': 'event',
    },
  },
  globaloffensive: {
    version: '3.3.0',
    members: {
      haveGCSession: 'field',
      inventory: 'field',
      addToCasket: 'call',
      removeFromCasket: 'call',
      getCasketContents: 'call',
      'on connectedToGC': 'event',
      'on disconnectedFromGC': 'event',
      'on itemAcquired': 'event',
      'on itemChanged': 'event',
      'on itemRemoved': 'event',
      'on itemCustomizationNotification': 'event',
      'on error': 'event',
    },
  },
};
