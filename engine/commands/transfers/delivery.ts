import type { ItemRow } from '#engine/db/holdings/items.ts';
import { keyWithoutLock } from '#engine/db/holdings/keys.ts';
import { executedTrade, protectedUntil } from '#engine/db/trades/executed.ts';
import { tradeLines } from '#engine/db/trades/lines.ts';
import type { TradeOfferRow } from '#engine/db/trades/offers.ts';
import type { TransferAsset, TransferBatch } from '#engine/db/trades/transfer-batches.ts';
import type { TransferContext } from './context.ts';
import { carried, overtake, prove } from './hops.ts';

/**
 * Ends the batch as delivered when both inventories show it, each walked after the offer was seen
 * accepted. Otherwise nothing changes.
 */
export function reconcileDelivery(
  context: TransferContext,
  batch: TransferBatch,
  offer: TradeOfferRow,
): void {
  const { database, batches, steps, trades, now } = context;
  const sides = [batch.account_id, batch.destination_account_id];
  const { accepted_at: acceptedAt, accepted_obs: acceptedObs } =
    batches.detail(batch.send_step_id) ?? {};
  const [source, destination] = sides.map((accountId) => {
    const walk = batches.fresh(accountId, 'gc-inventory', now());
    if (!walk || !acceptedAt || walk.id <= (acceptedObs ?? 0)) return undefined;
    // One stored later and dated earlier is from after the clock was set back.
    const isLater = walk.started_at > acceptedAt || walk.finished_at < acceptedAt;
    return isLater ? walk.id : undefined;
  });
  if (source === undefined || destination === undefined) return;
  const assets = batches.assets(batch.command_id, batch.account_id);
  if (!assets.every((asset) => hasLeft(context, batch, asset))) return;
  if (!haveArrived(context, batch, offer, assets, destination)) return;

  database.transaction(() => {
    steps.updateTransferDetail(batch.send_step_id, {
      completed_source_obs: source,
      completed_destination_obs: destination,
    });
    steps.settle(batch.send_step_id, 'DONE', destination, now());
    prove(context, carried(context, batch, 'accept'), destination);
    overtake(context, carried(context, batch, 'cancel'), 'Offer accepted');
    if (offer.trade_id === null) return;
    for (const accountId of sides) trades.postObservedDelivery(accountId, offer.trade_id);
  });
}

function hasLeft({ database }: TransferContext, batch: TransferBatch, asset: TransferAsset) {
  const item = database.itemByAssetId(batch.account_id, asset.assetId);
  if (item === undefined || item.location === 'MISSING') return true;
  return asset.unitKind === 'fungible' && item.quantity <= asset.sourceQuantity - asset.quantity;
}

/**
 * An asset is found by the new id that the trade names, also where its new owner has put it away since.
 * Without that, one of a kind is found by what it looks like, and the others by how many more of their
 * kind there are.
 */
function haveArrived(
  { database, now }: TransferContext,
  batch: TransferBatch,
  { trade_id: tradeId }: TradeOfferRow,
  assets: readonly TransferAsset[],
  walkId: number,
): boolean {
  const { destination_account_id: destinationId } = batch;
  const old = new Set<string | null>([
    ...JSON.parse(batch.destination_baseline_json),
    ...assets.map(({ assetId }) => assetId),
    null,
  ]);
  const isNew = (item: ItemRow) => item.location === 'MAIN' && !old.has(item.asset_id);
  const isShown = (item: ItemRow) => isNew(item) && item.last_seen_obs === walkId;
  const trade = executedTrade(database, batch.account_id, tradeId ?? '');
  const lines = trade ? tradeLines(database, batch.account_id, { tradeId: trade.trade_id }) : [];
  // By then its new owner may have used it up or sold it, and nobody can take the trade back.
  const isFinal = trade?.status === 'COMPLETE' && protectedUntil(trade) < now();
  const newcomers = database.mainItems(destinationId).filter(isNew);

  const named = new Set<string>();
  const needs = new Map<string, number>();
  for (const { assetId, quantity, stableKey, unitKind, defIndex, quality } of assets) {
    const line = lines.find(({ side, asset_id }) => side === 'GIVE' && asset_id === assetId);
    if (isFinal && line?.new_asset_id) continue;
    const item = line?.new_asset_id && database.itemByAssetId(destinationId, line.new_asset_id);
    if (item && item.location !== 'MISSING') {
      const isAlike = item.def_index === defIndex && item.quality === quality;
      if (!isAlike || item.quantity < quantity) return false;
      named.add(item.local_id);
    } else if (item || !stableKey) {
      return false;
    } else if (unitKind === 'fungible') {
      // What arrives carries a new lock.
      const group = keyWithoutLock(stableKey);
      needs.set(group, (needs.get(group) ?? 0) + quantity);
    } else {
      const twins = newcomers.filter(({ stable_key }) => stable_key === stableKey);
      if (twins.length !== 1 || !twins.every(isShown)) return false;
    }
  }
  const unnamed = newcomers.filter((item) => isShown(item) && !named.has(item.local_id));
  return [...needs].every(([group, need]) => {
    const alike = unnamed.filter((item) => keyWithoutLock(item.group_key) === group);
    return alike.reduce((sum, { quantity }) => sum + quantity, 0) >= need;
  });
}
