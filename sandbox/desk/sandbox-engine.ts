import { readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { parseItemTable } from '#catalogue/maker/table.ts';
import { SystemClock } from '#engine/kernel/clock.ts';
import { runEngine } from '#engine/kernel/entry/entry.ts';
import type { EnginePorts } from '#engine/kernel/ports.ts';
import { openSteam } from '#engine/steam/open-steam.ts';
import { keepWorld } from '../steam/kept-world.ts';
import { letPeopleAnswer } from '../steam/people.ts';
import { threeTraders } from '../steam/traders.ts';

const ITEMS = join(import.meta.dirname, '../../packages/catalogue/maker/items/items.tsv');

// The real engine. What it knows of Steam is played by a world that is kept beside its record.
await runEngine((vault) => {
  const clock = new SystemClock();
  const record = process.argv[2] ?? '';
  const cast = () => threeTraders(parseItemTable(readFileSync(ITEMS, 'utf8')), clock.now());
  const world = keepWorld(join(dirname(record), 'steam-world.json'), clock, cast);
  letPeopleAnswer(world);
  const steam = openSteam(vault, clock, world);
  return { ports: { clock, ...steam.ports } as EnginePorts, close: steam.close };
});
