import { AssetEvidenceStore } from '#engine/db/trades/evidence.ts';
import type { EngineContext } from '#engine/kernel/context.ts';
import type { TradeInventoryItem } from '#shared/venues/steam-trades.ts';
import { concludeWalk } from './observed.ts';

const PAGE_LIMIT = 100;
const INCOMPLETE = 'Trade eligibility could not be completely refreshed';

/** Reads what the Community says may be traded, and answers the observation. */
export async function walkEligibility(context: EngineContext, accountId: string): Promise<number> {
  const { database, ports } = context;
  const startedAt = context.now();
  const items: TradeInventoryItem[] = [];
  let pagesWalked = 0;

  const readsWhole = async (): Promise<boolean> => {
    const cursors = new Set<string>();
    let cursor: string | undefined;
    let total: number | undefined;
    for (;;) {
      const page = await ports.trade.getTradeInventoryPage(accountId, cursor);
      pagesWalked += 1;
      total ??= page.total;
      if (page.total !== total) return false;
      items.push(...page.items);
      if (page.nextCursor === null) break;
      if (cursors.has(page.nextCursor) || pagesWalked >= PAGE_LIMIT) return false;
      cursor = page.nextCursor;
      cursors.add(cursor);
    }
    const distinct = new Set(items.map(({ assetId }) => assetId)).size;
    // The Community shows an empty inventory when it cannot reach the game's.
    const isDoubtful = total === 0 && database.countMainItems(accountId) > 0;
    return items.length === total && distinct === total && !isDoubtful;
  };

  const complete = await readsWhole().catch(() => false);
  const error = complete ? null : INCOMPLETE;
  const walked = { accountId, surface: 'steam-trade-inventory', startedAt, pagesWalked, error };
  return concludeWalk(context, walked, (observationId) => {
    if (!complete) return;
    new AssetEvidenceStore(database).observeCommunity(accountId, items, observationId);
  });
}
