/*
 * Moves items into, out of and between storage units at random, while the game now and then fails.
 * Commands are chosen from the desk's database, whereas units are drawn from the game's own items.
 * Submitted ids are kept so that stopMoving can stop the latest, and the time at which a stop took
 * hold is noted for the judge. The judge then compares where items lie in the game with the
 * record, and looks for attempts begun after such a stop.
 */
import type { SteamAccount } from '#sandbox/steam/accounts.ts';
import { recordedWhereabouts, whereabouts } from '#sandbox/steam/hard-week.ts';
import { STORAGE_UNIT } from '#sandbox/steam/items.ts';
import type { Area } from './area.ts';

/**
 * Counts per account, so a command over several accounts may carry more than eight items.
 */
const MOST_AT_ONCE = 8;

/**
 * Takes the command id and the time of its stop. The comparison is strict, so an attempt recorded
 * at the very moment of the stop does not count against the desk.
 */
const SENT_AFTER = `
  SELECT action.kind FROM work_step
  JOIN action ON action.id = work_step.action_id
  JOIN attempt ON attempt.action_id = action.id
  WHERE work_step.command_id = ? AND attempt.started_at > ?`;

/** Storage units, and where every item lies. */
export const storage: Area = ({ rig, ask, pick, random, commandId: newCommandId }) => {
  const asked: string[] = [];
  const stoppedAt = new Map<string, string>();

  const unitOf = ({ items }: SteamAccount) =>
    pick(items.filter(({ defIndex }) => defIndex === STORAGE_UNIT))?.id;

  /** The trader chooses from what the desk shows, which may be behind the game. */
  const submit = (kind: 'STORE' | 'RETRIEVE' | 'TRANSFER', accounts: readonly SteamAccount[]) => {
    const members = accounts.flatMap((account) => {
      const { accountName: accountId } = account;
      // Drawn once per account, outside the item chain, so the account's items share one
      // destination and the filter below can leave out those already lying there.
      const destinationCasketId = kind === 'RETRIEVE' ? undefined : unitOf(account);
      // Sorting comes before the draws, so which item meets which draw does not hang on the order
      // of the database rows. Of 40 candidates about 12 pass the 0.3 draw, and the first 8 by
      // asset id are taken.
      return rig.database
        .items(accountId)
        .filter(({ location }) => location === (kind === 'STORE' ? 'MAIN' : 'CASKET'))
        .filter((item) => item.def_index !== STORAGE_UNIT && item.casket_id !== destinationCasketId)
        .sort((a, b) => Number(a.asset_id) - Number(b.asset_id))
        .filter(() => random() < 0.3)
        .slice(0, MOST_AT_ONCE)
        .map(({ local_id: localId }) => ({ accountId, localId, destinationCasketId }));
    });
    if (members.length === 0) return;
    const commandId = newCommandId();
    asked.push(commandId);
    ask({ type: 'command.submit', commandId, kind, members });
  };

  const command = (kind: Parameters<typeof submit>[0], weight: number) => ({
    weight,
    // One time in five the command spans all accounts instead of the one whose turn it is.
    play: (account: SteamAccount) =>
      submit(kind, random() < 0.2 ? rig.world.state.accounts : [account]),
  });

  return {
    moves: {
      store: command('STORE', 3),
      retrieve: command('RETRIEVE', 4),
      moveBetweenUnits: command('TRANSFER', 2),
      stopMoving: {
        weight: 1,
        play() {
          const commandId = asked.at(-1);
          if (commandId === undefined) return;
          ask({ type: 'command.stop', commandId });
          // The state is read right after asking. A command that is not yet STOPPED here gets no
          // time, so the judge does not examine it.
          const isStopped = rig.database.command(commandId)?.state === 'STOPPED';
          // The first time stands when the same command is stopped again. A later one would hide
          // attempts begun between the two stops.
          if (isStopped && !stoppedAt.has(commandId)) stoppedAt.set(commandId, rig.recorded());
        },
      },
      gameFailsMoves: {
        weight: 2,
        play() {
          const operation = pick(['store-item', 'retrieve-item', 'load-contents'] as const);
          const fault = pick(['lost', 'silent', 'late'] as const);
          // One to three failures in a row: a draw of 0.5 gives 1 + floor(1.5) = 2.
          const times = 1 + Math.floor(random() * 3);
          if (operation && fault) rig.world.steam.behaviour.arrange(operation, fault, times);
        },
      },
      rename: {
        weight: 1,
        play(account) {
          const casketId = unitOf(account);
          const name = `Box ${Math.floor(random() * 1000)}`;
          if (casketId)
            ask({ type: 'storage.rename', accountId: account.accountName, casketId, name });
        },
      },
    },

    // Both directions are compared, so an item recorded in the wrong place shows up twice: once
    // where it lies and once where it was thought to lie.
    judge: () => [
      ...rig.world.state.accounts.flatMap(({ accountName, items }) => {
        const owned = whereabouts(items);
        const recorded = recordedWhereabouts(rig.database, accountName);
        return [
          ...owned.filter((one) => !recorded.includes(one)).map((one) => `${one} is not on record`),
          ...recorded
            .filter((one) => !owned.includes(one))
            .map((one) => `${one} is only on record`),
        ].map((fault) => `${accountName}: ${fault}`);
      }),
      ...[...stoppedAt].flatMap(([commandId, at]) =>
        rig.database.raw
          .prepare(SENT_AFTER)
          .pluck()
          .all(commandId, at)
          .map((kind) => `${commandId} sent a ${kind} after it was stopped`),
      ),
    ],
  };
};
