import type { TradingDatabase } from '#engine/db/database.ts';
import type { ManualClock } from '#engine/kernel/testing/clock.ts';
import { type SteamAccount, steamAccount } from './accounts.ts';
import { STORAGE_UNIT, type SteamItem, steamItem } from './items.ts';
import type { SteamWorld } from './world.ts';

const MINUTE_MS = 60_000;
const WEEK_MS = 7 * 24 * 60 * MINUTE_MS;
const DROPS = 50;
/** The longest pause between two tries to reconnect, and the try itself. */
const BACK_WITHIN_MS = 16 * MINUTE_MS;
const STORAGE_ID = '102';

export function weekAccounts(): SteamAccount[] {
  return [
    steamAccount('anna', 1, { items: [steamItem('101', 7), steamItem(STORAGE_ID, STORAGE_UNIT)] }),
    steamAccount('ben', 2, { items: [steamItem('201', 9)] }),
    steamAccount('cleo', 3),
  ];
}

/**
 * A week in which the line drops fifty times at random. `look` is called whenever it has been calm
 * for so long that everyone must be back.
 */
export async function liveThroughWeek(
  world: SteamWorld,
  clock: ManualClock,
  random: () => number,
  look: () => Promise<void>,
): Promise<void> {
  const startMs = clock.now().getTime();
  const passedMs = () => clock.now().getTime() - startMs;
  const drops = Array.from({ length: DROPS }, () => random() * WEEK_MS).sort((a, b) => a - b);
  for (const [index, dropMs] of drops.entries()) {
    await clock.forward(dropMs - passedMs());
    trade(world, random);
    await misfortune(world, clock, random);
    const calmMs = (drops[index + 1] ?? Number.POSITIVE_INFINITY) - passedMs();
    if (calmMs < BACK_WITHIN_MS) continue;
    await clock.forward(BACK_WITHIN_MS);
    await look();
  }
  world.behaviour.calmDown();
}

/** Gives and takes an item while the desk still listens, or has just stopped to. */
function trade(world: SteamWorld, random: () => number): void {
  const { accountName, items } = world.account('anna');
  const loose = items.filter((item) => item.defIndex !== STORAGE_UNIT && item.casketId === null);
  const gone = loose[Math.floor(random() * loose.length)];
  if (gone && random() < 0.5) world.take(accountName, gone.id);
  if (random() < 0.5) world.give(accountName, steamItem(nextId(items), 7));
}

/** Steam never gives an item the number of another. */
function nextId(items: readonly SteamItem[]): string {
  return String(Math.max(1000, ...items.map(({ id }) => Number(id))) + 1);
}

/** The line never just drops: what goes wrong next decides who comes back, and how. */
async function misfortune(
  world: SteamWorld,
  clock: ManualClock,
  random: () => number,
): Promise<void> {
  const { accountName, items } = world.account('anna');
  // What the game gives and a person puts away meanwhile, nobody tells the desk.
  const casketId = random() < 0.3 ? STORAGE_ID : null;
  items.push(steamItem(nextId(items), 7, { casketId }));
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
  return items.map(({ id, casketId }) => `${id} in ${casketId ?? 'the inventory'}`).sort();
}

/** The same as the trading record has it. */
export function recordedWhereabouts(database: TradingDatabase, accountName: string): string[] {
  const held = database.items(accountName).filter(({ location }) => location !== 'MISSING');
  return whereabouts(
    held.map(({ asset_id, casket_id }) => ({ id: asset_id ?? '', casketId: casket_id })),
  );
}
