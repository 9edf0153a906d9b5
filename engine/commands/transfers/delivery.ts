import { itemByAssetId } from '#engine/db/holdings/items.ts';
import { keyWithoutLock } from '#engine/db/holdings/keys.ts';
import { handedOver } from '#engine/db/holdings/lineage.ts';
import {
  type ExecutedTradeRow,
  executedTrade,
  protectedUntil,
} from '#engine/db/trades/executed.ts';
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
  const trade = executedTrade(database, batch.account_id, offer.trade_id ?? '');
  const history = database.latestCompleteObservation(batch.account_id, 'steam-trade-history');
  // Once nobody can take it back, its new owner may have used the items up, sold or returned them. Until the
  // history is read after that, somebody may have.
  const isFinal =
    trade?.status === 'COMPLETE' && protectedUntil(trade) < (history?.started_at ?? '');
  const assets = batches.assets(batch.command_id, batch.account_id);
  const hasArrived = () =>
    assets.every((asset) => hasLeft(context, batch, asset)) &&
    haveArrived(context, batch, trade, assets, destination);
  if (!isFinal && !hasArrived()) return;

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
 * An asset is found by the new id that the trade names, else by its old one or by its looks, also where its
 * new owner has put it away since. Of those that are alike there must be as many more.
 */
function haveArrived(
  { database }: TransferContext,
  batch: TransferBatch,
  trade: ExecutedTradeRow | undefined,
  assets: readonly TransferAsset[],
  walkId: number,
): boolean {
  const { account_id: sourceId, destination_account_id: destinationId } = batch;
  const lines = trade ? tradeLines(database, sourceId, { tradeId: trade.trade_id }) : [];
  const found = new Set<string | null>(JSON.parse(batch.destination_baseline_json));
  const needs = new Map<string, number>();
  for (const { assetId, quantity, stableKey, unitKind, defIndex, quality } of assets) {
    const line = lines.find(({ side, asset_id }) => side === 'GIVE' && asset_id === assetId);
    const item = line?.new_asset_id
      ? itemByAssetId(database, destinationId, line.new_asset_id)
      : handedOver(database, sourceId, destinationId, assetId);
    if (item && item.location !== 'MISSING') {
      const isAlike = item.def_index === defIndex && item.quality === quality;
      if (!isAlike || item.quantity < quantity) return false;
      found.add(item.asset_id);
    } else if (item || !stableKey || unitKind === 'individual') {
      return false;
    } else {
      // What arrives carries a new lock.
      const group = keyWithoutLock(stableKey);
      needs.set(group, (needs.get(group) ?? 0) + quantity);
    }
  }
  const newcomers = database
    .mainItems(destinationId)
    .filter((item) => item.last_seen_obs === walkId && !found.has(item.asset_id));
  return [...needs].every(([group, need]) => {
    const alike = newcomers.filter((item) => keyWithoutLock(item.group_key) === group);
    return alike.reduce((sum, { quantity }) => sum + quantity, 0) >= need;
  });
}
