import type { ItemRow } from '#engine/db/holdings/items.ts';
import { type CommittedAsset, committedTradeAssets } from '#engine/db/trades/committed.ts';
import { openOfferStatuses } from '#engine/db/trades/offers.ts';
import type { CommandContext } from '../context.ts';

export type PledgeOf = (item: ItemRow) => CommittedAsset | undefined;

/** Tells the trade offer that an item is pledged to. Each account's offers are read once. */
export function pledgesNow({ database }: CommandContext): PledgeOf {
  const accounts = new Map<string, Map<string | null, CommittedAsset>>();
  return ({ account_id: accountId, asset_id: assetId }) => {
    let pledged = accounts.get(accountId);
    if (pledged === undefined) {
      const assets = committedTradeAssets(database, accountId, openOfferStatuses);
      pledged = new Map(assets.map((asset) => [asset.asset_id, asset]));
      accounts.set(accountId, pledged);
    }
    return pledged.get(assetId);
  };
}
