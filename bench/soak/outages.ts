import type { Area } from './area.ts';

const LONGEST_MS = 60_000;
const LONGEST_WAIT_MS = 10 * 60_000;

/** By then the venue has answered, or nobody waits for that any more. */
const ANSWERED_WITHIN_MS = 10 * 60_000;

const BEING_SENT = `
  SELECT attempt.id, kind || ' ' || action.id AS name FROM action
  JOIN attempt ON attempt.action_id = action.id
  WHERE action.state = 'RUNNING' AND finished_at IS NULL`;

const LONGEST_SHUT_MS = 20 * 60_000;
/** After a day without a word on it, a buy order counts as cancelled. */
const LONGEST_REFUSED_MS = 20 * 60 * 60_000;
const OUTAGE_MS = 60 * 60_000;
const MORE_THAN_ARE_ASKED = 1000;

/**
 * Now and then the record can't be written for a while, mostly just as a venue answers, or Steam shuts
 * the address out.
 */
export const outages: Area = ({ rig, random, pick, fault }) => {
  const { web } = rig.world;
  let isDue = false;
  const heard = new Set<string>();
  const pages = new Set<string>();
  const refused = new Set<string>();
  web.listeners.add(({ route, method }) => {
    heard.add(route);
    if (method === 'GET') pages.add(route);
  });

  async function loseDisk(): Promise<void> {
    const patienceMs = random() * LONGEST_WAIT_MS;
    for (let waitedMs = 0; waitedMs < patienceMs; waitedMs += 50) {
      if (rig.database.raw.prepare(BEING_SENT).get()) break;
      await rig.clock.sleep(50);
    }
    const { raw } = rig.database;
    const sent = raw.prepare<[], { id: string; name: string }>(BEING_SENT);
    const underWay = sent.all();
    raw.pragma('query_only = ON');
    await rig.clock.sleep(random() ** 2 * LONGEST_MS);
    // The engine may have been killed meanwhile, and its next life began with a sound disk.
    if (raw.open) raw.pragma('query_only = OFF');
    await rig.clock.sleep(ANSWERED_WITHIN_MS);
    const unanswered = raw.open ? sent.all().map(({ id }) => id) : [];
    for (const { id, name } of underWay) {
      if (unanswered.includes(id)) fault(`${name} lost its answer while the disk was full`);
    }
  }

  return {
    moves: {
      beShutOut: {
        weight: 1,
        play: () => rig.world.steamSites.shutOut('*', random() * LONGEST_SHUT_MS),
      },
      'Steam refuses one kind of page for hours': {
        weight: 1,
        play() {
          const route = pick([...pages].filter((page) => !refused.has(page)));
          if (route === undefined) return;
          refused.add(route);
          rig.world.steamSites.shutOut(route, random() * LONGEST_REFUSED_MS);
        },
      },
      'one kind of request fails for an hour': {
        weight: 1,
        play() {
          const route = pick([...heard]);
          if (route === undefined) return;
          web.arrange(route, pick(['lost', 'down', 'silent']) ?? 'lost', MORE_THAN_ARE_ASKED);
          void rig.clock.sleep(OUTAGE_MS).then(() => web.mend(route));
        },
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
    windDown: () => rig.world.steamSites.letIn(),
    judge: () => [],
  };
};
