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
