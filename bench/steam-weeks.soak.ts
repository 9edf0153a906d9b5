import { TradingDatabase } from '#engine/db/database.ts';
import { TradingEngine } from '#engine/kernel/engine.ts';
import type { EnginePorts } from '#engine/kernel/ports.ts';
import { ManualClock } from '#engine/kernel/testing/clock.ts';
import { openSteam } from '#engine/steam/open-steam.ts';
import { dice } from '#sandbox/dice.ts';
import {
  liveThroughWeek,
  recordedWhereabouts,
  weekAccounts,
  whereabouts,
} from '#sandbox/steam/hard-week.ts';
import { signedInVault } from '#sandbox/steam/testing.ts';
import { SteamWorld } from '#sandbox/steam/world.ts';

// Runs the whole engine through weeks in which the line to Steam drops fifty times each, and looks
// whether an account stayed away or an item got lost. Arguments: how many weeks, and the seed.

const HALF_AN_HOUR_MS = 30 * 60_000;

async function week(seed: number): Promise<string[]> {
  const clock = new ManualClock();
  const accounts = weekAccounts();
  const ids = accounts.map(({ accountName }) => accountName);
  const world = new SteamWorld(clock, accounts);
  const database = new TradingDatabase(':memory:', clock.text);
  const { ports } = openSteam(signedInVault(accounts, clock.now()), clock, world);
  const engine = new TradingEngine(
    database,
    { clock, ...ports } as unknown as EnginePorts,
    () => {},
  );
  const { sessions } = engine.services;
  if (!sessions) throw new Error('The engine has no sessions.');
  for (const { accountName, steamId64 } of accounts) {
    database.addAccount(accountName, steamId64, accountName, clock.text());
  }

  const faults: string[] = [];
  const connecting = Promise.all(ids.map((id) => sessions.connect(id)));
  await clock.forward(60_000);
  await connecting;
  await liveThroughWeek(world, clock, dice(seed), async () => {
    for (const id of ids) {
      const { phase } = await sessions.connection(id);
      const clients = world.linesOf(id).length;
      if (phase === 'CONNECTED' && clients === 1) continue;
      faults.push(`${clock.text()} ${id} is ${phase} with ${clients} clients`);
    }
  });
  await clock.forward(HALF_AN_HOUR_MS);
  for (const { accountName, items } of accounts) {
    if (recordedWhereabouts(database, accountName).join() === whereabouts(items).join()) continue;
    faults.push(`${accountName} owns ${items.length} items, and the record says something else`);
  }
  engine.shutdown();
  database.close();
  return faults;
}

const [weeks = 5, firstSeed = Date.now() % 1_000_000] = process.argv.slice(2).map(Number);
for (let seed = firstSeed; seed < firstSeed + weeks; seed += 1) {
  const faults = await week(seed);
  if (faults.length === 0) continue;
  console.error(`In the week with seed ${seed}:`, faults);
  process.exit(1);
}
console.log(`${weeks} weeks with 50 drops of the line each: everyone came back, nothing was lost.`);
