import type { ItemRow } from '#engine/db/holdings/items.ts';
import type { CommandContext, Pledge } from '../context.ts';

export type PledgeOf = (item: ItemRow) => Pledge | undefined;

/** Tells the trade offer that an item is pledged to. Each account's offers are read once. */
export function pledgesNow({ trades }: CommandContext): PledgeOf {
  const accounts = new Map<string, Map<string, Pledge>>();
  return ({ account_id: accountId, asset_id: assetId }) => {
    const pledged = accounts.get(accountId) ?? trades.committedAssets(accountId);
    accounts.set(accountId, pledged);
    return assetId === null ? undefined : pledged.get(assetId);
  };
}
