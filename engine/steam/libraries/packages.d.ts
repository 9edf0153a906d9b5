// The packages that bring no types of their own. What we use of their objects is said by the
// interfaces beside this file; `libraries.test.ts` proves that the packages have it.

declare module 'steam-user' {
  import type { EventEmitter } from 'node:events';
  import type {
    SteamClientEvents,
    TokenSession,
    UnmendedClient,
  } from '#engine/steam/libraries/steam-client.ts';

  interface SteamUser extends UnmendedClient {
    _connection: { stream: { sendPing(answered: () => void): void } };
    _getLoginSession(): TokenSession;
    /** Absent once the connection that it was made for is lost. */
    _loginSession?: TokenSession;
    _logOnDetails: { access_token: string };
    _doConnection(): Promise<void>;
    _handleMessage(...message: unknown[]): void;
    _connectionClosed?: boolean;
  }
  const SteamUser: {
    new (options: {
      autoRelogin: boolean;
      dataDirectory: string | null;
      machineIdType: number;
      protocol: number;
      renewRefreshTokens: boolean;
    }): SteamUser;
    prototype: SteamUser & EventEmitter<SteamClientEvents>;
    EMachineIDType: { AccountNameGenerated: number };
    EConnectionProtocol: { WebSocket: number };
  };
  export default SteamUser;
}

declare module 'globaloffensive' {
  import type { CoordinatorClient } from '#engine/steam/libraries/coordinator-client.ts';
  import type { SteamClient } from '#engine/steam/libraries/steam-client.ts';

  const GlobalOffensive: {
    new (steam: SteamClient): CoordinatorClient;
    prototype: CoordinatorClient;
  };
  export default GlobalOffensive;
}

declare module 'lzma' {
  export function compress(data: Uint8Array, mode: number): number[];
  export function decompress(stream: Uint8Array): string | number[];
}
