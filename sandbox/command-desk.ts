import { randomUUID } from 'node:crypto';
import { onTestFinished } from 'vitest';
import type { CommandInput, MemberInput } from '#engine/commands/admission/members.ts';
import { steps } from '#engine/db/work/steps.ts';
import { EngineRig } from './engine-rig.ts';
import { steamAccount } from './steam/accounts.ts';
import { STORAGE_UNIT, type SteamItem, steamItem } from './steam/items.ts';

export const BOX = '9001';
export const CRATE = '9002';

export const ids = (count: number, first = 1): string[] =>
  Array.from({ length: count }, (_, index) => String(first + index));

export const loose = (assetIds: string[]): SteamItem[] => assetIds.map((id) => steamItem(id, 7));

export const inUnit = (casketId: string, assetIds: string[]): SteamItem[] =>
  assetIds.map((id) => steamItem(id, 7, { casketId }));

type Terms = Omit<MemberInput, 'accountId' | 'localId'>;

/** The engine over accounts that each have these items and two storage units, all of it read. */
export async function openDesk(holdings: Record<string, SteamItem[]>) {
  const accounts = Object.entries(holdings).map(([name, items], index) =>
    steamAccount(name, index + 1, {
      items: [
        ...items,
        steamItem(BOX, STORAGE_UNIT, { customName: 'Box' }),
        steamItem(CRATE, STORAGE_UNIT, { customName: 'Crate' }),
      ],
    }),
  );
  const rig = new EngineRig(accounts);
  onTestFinished(() => rig.close());
  for (const name of rig.accountIds) rig.world.market.account(name).confirms.listings = false;
  await rig.connect();
  await rig.clock.forward(10_000);
  // A press would wait for the money that its price is in, and no time passes while it is sent.
  const knowsWallet = (id: string) => rig.database.latestCompleteObservation(id, 'steam-wallet');
  await rig.until(() => rig.accountIds.every(knowsWallet));

  const localId = (assetId: string, accountId = 'anna') =>
    rig.database.itemByAssetId(accountId, assetId)?.local_id ?? '';
  return {
    rig,
    localId,
    members: (assetIds: string[], terms: Terms = {}, accountId = 'anna') =>
      assetIds.map((assetId) => ({ accountId, localId: localId(assetId, accountId), ...terms })),

    /** Answers the command's id. No time passes. */
    async submit(
      kind: CommandInput['kind'],
      members: CommandInput['members'],
      rest: Partial<CommandInput> = {},
    ): Promise<string> {
      const request = { commandId: randomUUID(), kind, members, ...rest };
      return (await rig.send({ type: 'command.submit', ...request })).id;
    },

    state: (commandId: string) => rig.database.command(commandId)?.state,
    /** Each hop of the command in a line, sorted. */
    hops: (commandId: string) =>
      steps(rig.database, commandId)
        .map(({ kind, state, reason }) => `${kind} ${state}${reason ? `: ${reason}` : ''}`)
        .sort(),
    /** What Steam itself has in a storage unit, or in none. */
    within: (casketId: string | null, accountId = 'anna') =>
      rig.world.steam
        .account(accountId)
        .items.filter((item) => item.casketId === casketId && item.defIndex !== STORAGE_UNIT)
        .map(({ id }) => id),
    /** When each request of that kind left the desk. */
    sentAtMs: (actionKind: string) =>
      rig.database.raw
        .prepare<[string], string>(
          `SELECT started_at FROM attempt JOIN action ON action.id = action_id
           WHERE kind = ? ORDER BY attempt.rowid`,
        )
        .pluck()
        .all(actionKind)
        .map(Date.parse),
    events: (kind: string, accountId = 'anna') =>
      rig.database
        .events(accountId)
        .filter((event) => event.kind === kind)
        .map((event) => JSON.parse(event.payload_json)),

    /** The owner lists items in a browser, and the desk sees it. Answers the listings' ids. */
    async listElsewhere(assetIds: string[], priceCents = 1000): Promise<string[]> {
      const listed = assetIds.map((assetId) =>
        rig.world.market.list('anna', { assetId, priceCents }),
      );
      await rig.ask({ type: 'market.sync', accountId: 'anna' });
      return listed.map(({ id }) => id);
    },
  };
}
