import type { ManualClock } from '#engine/kernel/testing/clock.ts';
import { type SteamAccount, steamAccount } from './accounts.ts';
import { STORAGE_UNIT, steamItem } from './items.ts';
import type { SteamWorld } from './world.ts';

const MINUTE_MS = 60_000;
const WEEK_MS = 7 * 24 * 60 * MINUTE_MS;
const DROPS = 50;
/** The longest pause between two tries to reconnect, and the try itself. */
const BACK_WITHIN_MS = 16 * MINUTE_MS;
const STORAGE_ID = '102';

/** The same numbers in every run, so that a failure can be looked at again. */
export function dice(seed: number): () => number {
  let state = seed;
  return () => {
    state = (state * 1664525 + 1013904223) >>> 0;
    return state / 2 ** 32;
  };
}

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
    await misfortune(world, clock, random);
    const calmMs = (drops[index + 1] ?? Number.POSITIVE_INFINITY) - passedMs();
    if (calmMs < BACK_WITHIN_MS) continue;
    await clock.forward(BACK_WITHIN_MS);
    await look();
  }
}

/** The line never just drops: what goes wrong next decides who comes back, and how. */
async function misfortune(
  world: SteamWorld,
  clock: ManualClock,
  random: () => number,
): Promise<void> {
  const { accountName, items } = world.account('anna');
  world.dropLine();
  // What the game gives and a person puts away meanwhile, nobody tells the desk.
  const casketId = random() < 0.3 ? STORAGE_ID : null;
  items.push(steamItem(String(1000 + items.length), 7, { casketId }));

  switch (Math.floor(random() * 6)) {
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
      world.playElsewhere(accountName, 570);
      await clock.forward(random() * 30 * MINUTE_MS);
      world.playElsewhere(accountName, null);
      break;
  }
}

/** What an account owns and where it lies, in an order that two lists can be compared in. */
export function whereabouts(
  items: readonly { id: string | null; casketId: string | null }[],
): string[] {
  return items.map(({ id, casketId }) => `${id} in ${casketId ?? 'the inventory'}`).sort();
}
