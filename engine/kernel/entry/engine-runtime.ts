import { openCoordinatorClient } from '#engine/steam/libraries/coordinator-client.ts';
import { openLoginClient } from '#engine/steam/libraries/login-client.ts';
import { openSteamClient } from '#engine/steam/libraries/steam-client.ts';
import { openSteam } from '#engine/steam/open-steam.ts';
import { SystemClock } from '../clock.ts';
import type { EnginePorts } from '../ports.ts';
import { runEngine } from './entry.ts';

// The venues' clients join here as they are built. No service that asks for one comes before it.
await runEngine((vault) => {
  const clock = new SystemClock();
  const steam = openSteam(vault, clock, {
    openSteamClient,
    openLoginClient,
    openCoordinatorClient,
  });
  return { ports: { clock, ...steam.ports } as EnginePorts, close: steam.close };
});
