import { randomUUID } from 'node:crypto';
import { isFinalStep } from '#engine/db/schema/alphabets.ts';
import { steps } from '#engine/db/work/steps.ts';
import type { RuntimeCommand } from '#shared/commands/types.ts';
import type { EngineRig } from '../engine-rig.ts';
import { type SteamAccount, steamAccount } from '../steam/accounts.ts';
import { float, STORAGE_UNIT, type SteamItem, steamItem } from '../steam/items.ts';
import { openRig } from '../testing.ts';
import { csfloatKeyOf } from './state.ts';

/** A rifle that its float and seed tell from every other. */
export function rifle(id: string, casketId: string | null = null): SteamItem {
  const number = Number(id) % 1000;
  const attributes = { 6: float(282), 7: float(number), 8: float(0.16 + number / 10_000) };
  return steamItem(id, 7, { attributes, casketId });
}

/** Anna has the rifles 101 to 104 at hand, and 201 and 202 in the storage unit 900. */
export function anna(): SteamAccount {
  const loose = ['101', '102', '103', '104'].map((id) => rifle(id));
  const stored = [steamItem('900', STORAGE_UNIT), rifle('201', '900'), rifle('202', '900')];
  return steamAccount('anna', 1, { items: [...loose, ...stored] });
}

export function connectKey(rig: EngineRig, accountId: string, apiKey = csfloatKeyOf(accountId)) {
  return rig.ask({ type: 'marketplace.connect', accountId, venue: 'csfloat', apiKey });
}

/** A desk whose accounts are on Steam and CSFloat, and have been read. */
export async function openCsfloatRig(...accounts: SteamAccount[]): Promise<EngineRig> {
  const rig = openRig(...accounts);
  await rig.connect();
  for (const accountId of rig.accountIds) await connectKey(rig, accountId);
  await rig.ask({ type: 'refresh.now', accountIds: rig.accountIds });
  return rig;
}

/** What the record's events of one kind say, the oldest first. */
export function eventsOf({ database }: EngineRig, kind: string): Record<string, unknown>[] {
  const events = database.events('anna').filter((event) => event.kind === kind);
  return events.map(({ payload_json }) => JSON.parse(payload_json));
}

/** Anna's desk, with what a test needs to trade on it. */
export async function openAnnasDesk(account = anna()) {
  const rig = await openCsfloatRig(account);
  const accountId = 'anna';
  const localId = (assetId: string) =>
    rig.database.itemByAssetId(accountId, assetId)?.local_id ?? '';
  /** Each hop of a command as "KIND STATE: reason". */
  const hops = (commandId: string) =>
    steps(rig.database, commandId).map(
      ({ kind, state, reason }) =>
        `${kind.replace('CSFLOAT_', '')} ${state}${reason ? `: ${reason}` : ''}`,
    );
  return {
    rig,
    ...rig.world,
    localId,
    hops,
    /** Lets time pass until all hops of the command have ended, and answers them. */
    async ended(commandId: string, withinMs?: number) {
      await rig.until(() => steps(rig.database, commandId).every(isFinalStep), withinMs);
      return hops(commandId);
    },
    /** Sends a command of Anna's under a new id, and answers that id. */
    async submit(
      command: Unnamed<Extract<RuntimeCommand, { commandId: string; accountId: string }>>,
    ) {
      const commandId = randomUUID();
      await rig.ask({ ...command, accountId, commandId });
      return commandId;
    },
    async list(assetIds: string[], priceCents = 500, authority: 'HUMAN' | 'STRATEGY' = 'HUMAN') {
      const commandId = randomUUID();
      const members = assetIds.map((id) => ({ accountId, localId: localId(id), priceCents }));
      await rig.ask({ type: 'csfloat.list', commandId, members, authority });
      return commandId;
    },
    look: () => rig.ask({ type: 'refresh.now', accountIds: [accountId] }),
    async restart() {
      rig.restart();
      await rig.connect();
    },
  };
}

type Unnamed<Command> = Command extends unknown ? Omit<Command, 'commandId' | 'accountId'> : never;

export type AnnasDesk = Awaited<ReturnType<typeof openAnnasDesk>>;
