import { TradingDatabase } from '#engine/db/database.ts';
import { TradingEngine } from '#engine/kernel/engine.ts';
import { openVenues } from '#engine/kernel/entry/open-venues.ts';
import { ManualClock } from '#engine/kernel/testing/clock.ts';
import { Dice } from '../dice.ts';
import { newWorldState, SandboxWorld } from '../world.ts';
import { steamAccount } from './accounts.ts';
import { STORAGE_UNIT, type SteamItem, steamItem } from './items.ts';
import { noCheckout } from './store/checkout-windows.ts';
import { signedInVault } from './testing.ts';
import type { SteamWorld } from './world.ts';

const MINUTE_MS = 60_000;
const WEEK_MS = 7 * 24 * 60 * MINUTE_MS;
const DROPS = 50;
/** The longest pause between two tries to reconnect, the try itself, and the reads after it. */
const BACK_WITHIN_MS = 20 * MINUTE_MS;
/** A look into a storage unit that failed too often is left to the hourly look at their list. */
const LOOKED_INTO_WITHIN_MS = 90 * MINUTE_MS;
const CONNECTED = 'CONNECTED with 1 clients';
const STORAGE_ID = '102';
const LOOSE = 'the inventory';

/**
 * Runs the whole engine through a week in which the line drops fifty times at random, and answers
 * what was wrong whenever it had been calm for so long that everyone must be back.
 */
export async function faultsOfHardWeek(seed: number): Promise<string[]> {
  const clock = new ManualClock();
  const accounts = [
    steamAccount('anna', 1, { items: [steamItem('101', 7), steamItem(STORAGE_ID, STORAGE_UNIT)] }),
    steamAccount('ben', 2, { items: [steamItem('201', 9)] }),
    steamAccount('cleo', 3),
  ];
  const { steam: world, web } = new SandboxWorld(clock, newWorldState(accounts));
  const database = new TradingDatabase(':memory:', clock.text);
  const vault = signedInVault(accounts, clock.now());
  const { ports } = openVenues({
    vault,
    checkout: noCheckout,
    clock,
    wire: web.wire,
    libraries: world,
  });
  const engine = new TradingEngine(database, ports, () => {});
  const { sessions } = engine.services;
  for (const { accountName, steamId64 } of accounts) {
    database.addAccount(accountName, steamId64, accountName, clock.text());
    void sessions.connect(accountName);
  }
  await clock.forward(MINUTE_MS);

  const faults: string[] = [];
  await liveThroughWeek(world, clock, new Dice(seed).random, async (withStored) => {
    for (const { accountName, items } of accounts) {
      const note = (fault: string) => faults.push(`${clock.text()} ${accountName} ${fault}`);
      const standing = async () => {
        const { phase } = await sessions.connection(accountName);
        return `${phase} with ${world.linesOf(accountName).length} clients`;
      };
      // The desk leaves the game now and then to enter it anew, which takes seconds.
      if ((await standing()) !== CONNECTED) await clock.forward(MINUTE_MS);
      const stands = await standing();
      if (stands !== CONNECTED) note(`is ${stands}`);
      const counts = (place: string) => withStored || place.endsWith(LOOSE);
      const owned = whereabouts(items).filter(counts).join(', ');
      const recorded = recordedWhereabouts(database, accountName).filter(counts).join(', ');
      if (recorded !== owned) note(`owns ${owned}; the record says ${recorded}`);
    }
  });
  engine.shutdown();
  database.close();
  return faults;
}

async function liveThroughWeek(
  world: SteamWorld,
  clock: ManualClock,
  random: () => number,
  look: (withStored: boolean) => Promise<void>,
): Promise<void> {
  const startMs = clock.now().getTime();
  const passedMs = () => clock.now().getTime() - startMs;
  const drops = Array.from({ length: DROPS }, () => random() * WEEK_MS).sort((a, b) => a - b);
  for (const [index, dropMs] of drops.entries()) {
    await clock.forward(Math.max(0, dropMs - passedMs()));
    // Steam never gives an item the number of another.
    trade(world, random, String(1000 + index));
    await misfortune(world, clock, random, String(2000 + index));
    const calmMs = (drops[index + 1] ?? Number.POSITIVE_INFINITY) - passedMs();
    if (calmMs < BACK_WITHIN_MS) continue;
    await clock.forward(BACK_WITHIN_MS);
    await look(false);
    if (calmMs < BACK_WITHIN_MS + LOOKED_INTO_WITHIN_MS) continue;
    world.behaviour.calmDown();
    await clock.forward(LOOKED_INTO_WITHIN_MS);
    await look(true);
  }
}

/** Gives and takes an item while the desk still listens, or has just stopped to. */
function trade(world: SteamWorld, random: () => number, newId: string): void {
  const { accountName, items } = world.account('anna');
  const loose = items.filter((item) => item.defIndex !== STORAGE_UNIT && item.casketId === null);
  const gone = loose[Math.floor(random() * loose.length)];
  if (gone && random() < 0.5) world.take(accountName, gone.id);
  if (random() < 0.5) world.give(accountName, steamItem(newId, 7));
}

/** The line never just drops: what goes wrong next decides who comes back, and how. */
async function misfortune(
  world: SteamWorld,
  clock: ManualClock,
  random: () => number,
  newId: string,
): Promise<void> {
  const { accountName, items } = world.account('anna');
  // What the game gives and a person puts away meanwhile, nobody tells the desk.
  const casketId = random() < 0.3 ? STORAGE_ID : null;
  items.push(steamItem(newId, 7, { casketId }));
  if (random() < 0.1) {
    // The game starts anew, and its clients hear no more of it than another welcome.
    for (const game of world.coordinatorsOf(world.account(accountName))) game.restart();
    return;
  }
  world.dropLine();

  switch (Math.floor(random() * 8)) {
    case 0:
      world.online = false;
      await clock.forward(random() * 20 * MINUTE_MS);
      world.online = true;
      break;
    case 1:
      // Again while everyone is logging on.
      await clock.forward(900 + random() * 400);
      world.dropLine();
      break;
    case 2:
      world.behaviour.arrange('logon', 'lost', 2);
      break;
    case 3:
      world.behaviour.arrange('coordinator-greeting', 'lost', 4);
      break;
    case 4:
      world.behaviour.arrange('load-contents', random() < 0.5 ? 'lost' : 'late', 2);
      break;
    case 5:
      world.playElsewhere(accountName, 570);
      await clock.forward(random() * 30 * MINUTE_MS);
      world.playElsewhere(accountName, null);
      break;
    case 6:
      await clock.forward(5000);
      for (const game of world.coordinatorsOf(world.account(accountName))) {
        game.refuse('maintenance', 2);
      }
      break;
  }
}

/** What an account owns and where it lies, in an order that two lists can be compared in. */
export function whereabouts(items: readonly Pick<SteamItem, 'id' | 'casketId'>[]): string[] {
  return items.map(({ id, casketId }) => `${id} in ${casketId ?? LOOSE}`).sort();
}

/** The same as the trading record has it. */
export function recordedWhereabouts(database: TradingDatabase, accountName: string): string[] {
  // What is for sale may be with the market.
  const held = database
    .items(accountName)
    .filter(({ location, end_reason }) => location !== 'MISSING' && end_reason === null);
  return whereabouts(
    held.map(({ asset_id, casket_id }) => ({ id: asset_id ?? '', casketId: casket_id })),
  );
}
