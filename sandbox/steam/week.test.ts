import { afterEach, expect, test } from 'vitest';
import type { Vault } from '#engine/kernel/ports.ts';
import { ManualClock } from '#engine/kernel/testing/clock.ts';
import { openTestContext } from '#engine/kernel/testing/context.ts';
import { openSteam } from '#engine/steam/open-steam.ts';
import { SessionSupervisor } from '#engine/steam/session/supervisor.ts';
import { steamAccount } from './accounts.ts';
import { steamItem } from './items.ts';
import { refreshToken } from './tokens.ts';
import { SteamWorld } from './world.ts';

const MINUTE_MS = 60_000;
const WEEK_MS = 7 * 24 * 60 * MINUTE_MS;
const DROPS = 50;
/** The longest pause between two tries, and the try itself. */
const BACK_WITHIN_MS = 16 * MINUTE_MS;

/** The same numbers in every run, so that a failure can be looked at again. */
function dice(seed: number): () => number {
  let state = seed;
  return () => {
    state = (state * 1664525 + 1013904223) >>> 0;
    return state / 2 ** 32;
  };
}

/** The line never just drops: what goes wrong next decides who comes back, and how. */
async function misfortune(world: SteamWorld, clock: ManualClock, random: () => number) {
  const [anna] = world.accounts.keys();
  world.dropLine();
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
      world.playElsewhere(anna ?? '', 570);
      await clock.forward(random() * 30 * MINUTE_MS);
      world.playElsewhere(anna ?? '', null);
      break;
  }
}

let sessions: SessionSupervisor;
afterEach(() => sessions.stopSupervising());

test.each([1, 2, 3])(
  'accounts outlive a week in which the line drops fifty times (%i)',
  async (seed) => {
    const random = dice(seed);
    const secrets = new Map<string, string>();
    const vault: Vault = {
      get: async (key) => secrets.get(key) ?? null,
      set: async (key, value) => void secrets.set(key, value),
      delete: async (key) => void secrets.delete(key),
    };
    const clock = new ManualClock();
    const world = new SteamWorld(clock, [
      steamAccount('anna', 1, { items: [steamItem('101', 7), steamItem('102', 1201)] }),
      steamAccount('ben', 2, { items: [steamItem('201', 9)] }),
      steamAccount('cleo', 3),
    ]);
    const { ports } = openSteam(vault, clock, world);
    const context = openTestContext(ports);
    context.ports.clock = clock;
    sessions = new SessionSupervisor(context);
    const ids = [...world.accounts.keys()];
    for (const id of ids) {
      const { steamId64 } = world.account(id);
      context.database.addAccount(id, steamId64, id, context.now());
      secrets.set(`steam-refresh-token:${id}`, refreshToken(steamId64, clock.now().getTime()));
    }
    const startMs = clock.now().getTime();
    const passedMs = () => clock.now().getTime() - startMs;
    const phases = async () => {
      const connections = await Promise.all(ids.map((id) => sessions.connection(id)));
      return connections.map(({ phase }) => phase);
    };
    const connecting = Promise.all(ids.map((id) => sessions.connect(id)));
    await clock.forward(MINUTE_MS);
    await connecting;

    const drops = Array.from({ length: DROPS }, () => random() * WEEK_MS).sort((a, b) => a - b);
    for (const [index, dropMs] of drops.entries()) {
      await clock.forward(dropMs - passedMs());
      await misfortune(world, clock, random);
      const calmMs = (drops[index + 1] ?? Number.POSITIVE_INFINITY) - passedMs();
      if (calmMs < BACK_WITHIN_MS) continue;
      await clock.forward(BACK_WITHIN_MS);
      expect(await phases(), `after drop ${index + 1}`).toEqual(ids.map(() => 'CONNECTED'));
    }

    for (const id of ids) {
      expect(world.clientsOf(id)).toHaveLength(1);
      const { items } = await ports.gc.getInventorySnapshot(id);
      expect(items.map((item) => item.id)).toEqual(world.account(id).items.map((item) => item.id));
    }
  },
);
