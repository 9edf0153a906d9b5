import { dirname, join } from 'node:path';
import { SystemClock } from '#engine/kernel/clock.ts';
import { runEngine } from '#engine/kernel/entry/entry.ts';
import type { EnginePorts } from '#engine/kernel/ports.ts';
import { openSteam } from '#engine/steam/open-steam.ts';
import { threeAccounts } from '../steam/cast.ts';
import { keepWorld } from '../steam/kept-world.ts';
import { letPeopleAnswer } from '../steam/people.ts';

// The real engine. What it knows of Steam is played by a world that is kept beside its record.
await runEngine((vault) => {
  const clock = new SystemClock();
  const record = process.argv[2] ?? '';
  const world = keepWorld(join(dirname(record), 'steam-world.json'), clock, threeAccounts);
  letPeopleAnswer(world);
  const steam = openSteam(vault, clock, world);
  return { ports: { clock, ...steam.ports } as EnginePorts, close: steam.close };
});
