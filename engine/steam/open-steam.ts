import type { Clock } from '#engine/kernel/clock.ts';
import type { Checkout, EnginePorts, Vault } from '#engine/kernel/ports.ts';
import type { SteamRests } from '#engine/kernel/steam-rests.ts';
import type { SendWeb } from '#engine/kernel/web.ts';
import { GameCoordinatorClient } from './gc/client.ts';
import type { OpenCoordinatorClient } from './libraries/coordinator-client.ts';
import type { OpenLoginClient } from './libraries/login-client.ts';
import type { OpenSteamClient } from './libraries/steam-client.ts';
import { MarketClient } from './market/client/client.ts';
import { SteamClientPool } from './session/client-pool.ts';
import { LogonRests } from './session/logon-rests.ts';
import { PersonaReader } from './session/personas.ts';
import { SavedSignIns } from './session/saved-sign-ins.ts';
import { SteamSignIn } from './session/sign-in.ts';
import { SignedInWeb } from './session/signed-in-web.ts';
import { InGameStoreClient } from './store/client.ts';
import { TradeClient } from './trades/client.ts';

/** Where the clients of Steam come from: the real libraries, or a simulated Steam. */
export interface SteamLibraries {
  openSteamClient: OpenSteamClient;
  openLoginClient: OpenLoginClient;
  openCoordinatorClient: OpenCoordinatorClient;
}

type SteamPorts = Pick<EnginePorts, 'auth' | 'gc' | 'market' | 'trade' | 'inGameStore' | 'persona'>;

/** Builds everything that reaches Steam over one client for each account. */
export function openSteam(
  vault: Vault,
  clock: Clock,
  libraries: SteamLibraries,
  send: SendWeb,
  rests: SteamRests,
  checkout: Checkout,
): { ports: SteamPorts; close(): Promise<void> } {
  const signIns = new SavedSignIns(vault);
  const logonRests = new LogonRests(vault, clock);
  const pool = new SteamClientPool(signIns, libraries.openSteamClient, clock, logonRests);
  const auth = new SteamSignIn(signIns, libraries.openLoginClient, pool, clock, logonRests);
  const web = new SignedInWeb(auth, send, rests, clock);
  pool.onSignedOut = (accountId) => web.forget(accountId);
  auth.onWelcomed = (accountId) => web.forgetRefusal(accountId);
  const gc = new GameCoordinatorClient(pool, libraries.openCoordinatorClient, clock);
  return {
    ports: {
      auth,
      gc,
      market: new MarketClient(web, clock),
      trade: new TradeClient(web),
      inGameStore: new InGameStoreClient(gc, pool, checkout, clock),
      persona: new PersonaReader(pool),
    },
    close: () => pool.closeAll(),
  };
}
