import { STORAGE_UNIT } from '#sandbox/steam/items.ts';
import { SAYS_SESSION_ENDED } from '#sandbox/steam/sites.ts';
import type { CommandOf } from '#shared/commands/types.ts';
import type { Area } from './area.ts';

const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;
const PATIENCE_MS = 5 * MINUTE_MS;
const RECENT = 4;

type Submit = CommandOf<'command.submit'>;

const KINDS = ['STORE', 'RETRIEVE', 'TRANSFER', 'LIST', 'RELIST', 'REPRICE'] as const;

/** Impatient people sign out in the middle, press twice and change their mind; clocks are set. */
export const unrest: Area = ({ rig, ask, asked, pick, random, commandId }) => {
  const recent = () =>
    asked.filter((command): command is Submit => command.type === 'command.submit').slice(-RECENT);

  /** The same items, while something is under way with them. */
  const askAnew = ({ members = [] }: Submit, kind: (typeof KINDS)[number]) => {
    const isPriced = kind.endsWith('LIST') || kind === 'REPRICE';
    const unitOf = (accountId: string) =>
      rig.world.steam.account(accountId).items.find(({ defIndex }) => defIndex === STORAGE_UNIT)
        ?.id;
    const again = members
      .filter(({ priceReceiveCents }) => !isPriced || priceReceiveCents)
      .map(({ accountId, localId, priceReceiveCents }) => ({
        accountId,
        localId,
        ...(isPriced && { priceReceiveCents }),
        ...((kind === 'STORE' || kind === 'TRANSFER') && {
          destinationCasketId: unitOf(accountId),
        }),
      }));
    if (again.length === 0) return;
    ask({ type: 'command.submit', commandId: commandId(), kind, members: again, force: true });
  };

  /** The desk may be killed over it, or Steam not answer. Then the person begins anew. */
  const signInAtLast = async (accountId: string) => {
    const signedIn = () =>
      Promise.race([
        rig.signIn(accountId).then(
          () => true,
          () => false,
        ),
        rig.clock.sleep(PATIENCE_MS).then(() => false),
      ]);
    while (!(await signedIn())) await rig.clock.sleep(PATIENCE_MS);
  };

  return {
    moves: {
      signOut: {
        weight: 2,
        play({ accountName: accountId }) {
          ask({ type: 'session.signOut', accountId });
          const awayMs = random() * (random() < 0.5 ? 5000 : HOUR_MS);
          void rig.clock.sleep(awayMs).then(() => ask({ type: 'session.connect', accountId }));
        },
      },
      takeSignInBack: {
        weight: 1,
        play({ accountName: accountId }) {
          rig.world.steam.revokeSignIns(accountId);
          const noticedMs = random() * (random() < 0.5 ? 10 * MINUTE_MS : 4 * HOUR_MS);
          void rig.clock.sleep(noticedMs).then(() => signInAtLast(accountId));
        },
      },
      endWebSessions: {
        weight: 1,
        play({ accountName }) {
          const { steam, steamSites } = rig.world;
          steamSites.toEndedSessions = pick([null, ...Object.values(SAYS_SESSION_ENDED)]) ?? null;
          steam.endWebSessions(accountName);
        },
      },
      pressTwice: {
        weight: 3,
        play() {
          const command = pick(recent());
          if (command) ask(command);
        },
      },
      changeMind: {
        weight: 4,
        play() {
          const command = pick(recent());
          const kind = pick(KINDS);
          if (command && kind) askAnew(command, kind);
        },
      },
      stop: {
        weight: 2,
        play() {
          const command = pick(recent());
          if (command) ask({ type: 'command.stop', commandId: command.commandId });
        },
      },
      setClock: {
        weight: 1,
        play() {
          const mostMs = random() < 0.5 ? 2 * HOUR_MS : MINUTE_MS;
          const isRight = rig.deskTime().getTime() === rig.clock.now().getTime();
          rig.setDeskClock(isRight ? (random() * 2 - 1) * mostMs : 0);
        },
      },
    },
    windDown() {
      if (rig.deskTime().getTime() !== rig.clock.now().getTime()) rig.setDeskClock(0);
    },
    judge: () => [],
  };
};
