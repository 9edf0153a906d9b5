// The two packages that bring no types of their own. What we use of their objects is said by the
// interfaces beside this file; `libraries.test.ts` proves that the packages have it.

declare module 'steam-user' {
  import type { EventEmitter } from 'node:events';
  import type { SteamClient, SteamClientEvents } from '#engine/steam/libraries/steam-client.ts';

  interface SteamUser extends SteamClient {
    _getLoginSession(): { renewRefreshToken(): Promise<boolean> };
    _handleConnectionClose(connection: object): void;
    _connectionClosed?: boolean;
    /** Asks Steam for its servers, among others. */
    _apiRequest(): Promise<object>;
  }
  const SteamUser: {
    new (options: {
      autoRelogin: boolean;
      dataDirectory: string | null;
      machineIdType: number;
      renewRefreshTokens: boolean;
    }): SteamUser;
    prototype: SteamUser & EventEmitter<SteamClientEvents>;
    EMachineIDType: { AlwaysRandom: number };
  };
  export default SteamUser;
}

declare module 'globaloffensive' {
  import type {
    CoordinatorClient,
    CoordinatorItem,
  } from '#engine/steam/libraries/coordinator-client.ts';
  import type { SteamClient } from '#engine/steam/libraries/steam-client.ts';

  interface GlobalOffensive extends CoordinatorClient {
    inventory?: CoordinatorItem[];
    /** Works out an item's fields from its attributes. */
    _processSOEconItem(item: Partial<CoordinatorItem>): void;
  }
  const GlobalOffensive: {
    new (steam: SteamClient): GlobalOffensive;
    prototype: GlobalOffensive;
  };
  export default GlobalOffensive;
}
