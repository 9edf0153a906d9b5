import type { Area } from './area.ts';

const LONGEST_MS = 60_000;
const LONGEST_WAIT_MS = 10 * 60_000;

const BEING_SENT = "SELECT 1 FROM action WHERE state = 'RUNNING' LIMIT 1";

const LONGEST_SHUT_MS = 20 * 60_000;

/**
 * Now and then the record can't be written for a while, mostly just as a venue answers, or Steam shuts
 * the address out.
 */
export const outages: Area = ({ rig, random }) => {
  let isDue = false;

  async function loseDisk(): Promise<void> {
    const patienceMs = random() * LONGEST_WAIT_MS;
    for (let waitedMs = 0; waitedMs < patienceMs; waitedMs += 50) {
      if (rig.database.raw.prepare(BEING_SENT).get()) break;
      await rig.clock.sleep(50);
    }
    const { raw } = rig.database;
    raw.pragma('query_only = ON');
    await rig.clock.sleep(random() ** 2 * LONGEST_MS);
    // The engine may have been killed meanwhile, and its next life began with a sound disk.
    if (raw.open) raw.pragma('query_only = OFF');
  }

  return {
    moves: {
      beShutOut: {
        weight: 1,
        play: () => rig.world.steamSites.shutOut('*', random() * LONGEST_SHUT_MS),
      },
      loseDisk: {
        weight: 6,
        play() {
          if (isDue) return;
          isDue = true;
          void loseDisk().finally(() => {
            isDue = false;
          });
        },
      },
    },
    judge: () => [],
  };
};
