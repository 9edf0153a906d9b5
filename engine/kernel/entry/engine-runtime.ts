/*
 * Starts the engine over the system clock, the network and the Steam client libraries; `runEngine`
 * supplies the vault and checkout bridges, which need the channel to the shell that it opens
 * first.
 */
import { openCoordinatorClient } from '#engine/steam/libraries/coordinator-client.ts';
import { openLoginClient } from '#engine/steam/libraries/login-client.ts';
import { openSteamClient } from '#engine/steam/libraries/steam-client.ts';
import { SystemClock } from '../clock.ts';
import { networkWire } from '../web.ts';
import { runEngine } from './entry.ts';
import { openVenues } from './open-venues.ts';

await runEngine((vault, checkout) =>
  openVenues({
    vault,
    checkout,
    clock: new SystemClock(),
    wire: networkWire,
    libraries: { openSteamClient, openLoginClient, openCoordinatorClient },
  }),
);
