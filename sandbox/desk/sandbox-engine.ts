import { dirname, join } from 'node:path';
import items from '#catalogue/maker/items/items.tsv?raw';
import { parseItemTable } from '#catalogue/maker/table.ts';
import { runEngine } from '#engine/kernel/entry/entry.ts';
import { openVenues } from '#engine/kernel/entry/open-venues.ts';
import { letOwnersPlay } from '../life/evenings.ts';
import { givePast } from '../life/past.ts';
import { letPeopleDeal } from '../life/people.ts';
import { letPeopleAnswer } from '../steam/people.ts';
import { threeTraders } from '../steam/traders.ts';
import { newWorldState } from '../world.ts';
import { DeskClock } from './clock.ts';
import { openDoor } from './door.ts';
import { keepWorld } from './kept-world.ts';

// A test acts in the world by itself, and nobody else may.
const isQuiet = process.env.KESTROVA_SANDBOX === 'quiet';

// The real engine. What it knows of the venues is played by a world that is kept beside its record.
await runEngine((vault, checkout) => {
  const userData = dirname(process.argv[2] ?? '');
  const clock = new DeskClock(userData);
  const world = keepWorld(join(userData, 'sandbox-world.json'), clock, () => {
    const table = parseItemTable(items);
    const state = newWorldState(threeTraders(table, clock.now()));
    return isQuiet ? state : givePast(state, clock.now());
  });
  world.web.isLineSlow = process.env.KESTROVA_SANDBOX_LINE === 'slow';
  letPeopleAnswer(world.steam);
  if (isQuiet) {
    // It runs by the clock on the wall, and a test can't wait minutes for the history to tell of a sale.
    for (const name of world.steam.accounts.keys()) world.market.account(name).isGoodDay = true;
  } else {
    void letPeopleDeal(world);
    letOwnersPlay(world);
  }
  openDoor(userData, world, clock);
  return openVenues({ vault, checkout, clock, wire: world.web.wire, libraries: world.steam });
});
