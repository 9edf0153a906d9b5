import { hasLongBeenEmpty } from '#engine/db/reads/doubts.ts';
import { TradeStore } from '#engine/db/trades/trade-store.ts';
import type { EngineContext } from '#engine/kernel/context.ts';
import { errorText } from '#shared/errors.ts';
import type { TradeOfferRecord } from '#shared/venues/steam-trades.ts';
import { concludeWalk, type TradeWalk } from './observed.ts';

const surface = 'steam-trade-offers';
const offerWalkPageLimit = 100;
const EMPTY_IN_DOUBT = 'offer-walk-suspicious-empty';

/** Reads every offer that Steam still shows. What was read before a failure is stored too. */
export async function walkOffers(context: EngineContext, accountId: string): Promise<TradeWalk> {
  const { database, ports } = context;
  const trades = new TradeStore(database);
  const startedAt = context.now();
  const offers: TradeOfferRecord[] = [];
  let pagesWalked = 0;

  const readAll = async (): Promise<string | null> => {
    // An offer that is sent while the walk runs need not be in it.
    const wereOffersExpected = trades.expectsOffers(accountId);
    for (let cursor = 0; ; ) {
      const { sent, received, nextCursor } = await ports.trade.getTradeOffersPage(
        accountId,
        cursor,
      );
      pagesWalked += 1;
      offers.push(...sent, ...received);
      if (nextCursor === null) break;
      if (pagesWalked >= offerWalkPageLimit) return 'offer-walk-page-limit';
      if (nextCursor <= cursor) return 'offer-cursor-did-not-advance';
      cursor = nextCursor;
    }
    const distinct = new Set(offers.map(({ offerId }) => offerId)).size;
    if (distinct < offers.length) return 'offer-walk-duplicate-ids';
    const isInDoubt =
      offers.length === 0 &&
      wereOffersExpected &&
      !hasLongBeenEmpty(database, accountId, surface, EMPTY_IN_DOUBT);
    return isInDoubt ? EMPTY_IN_DOUBT : null;
  };

  const error = await readAll().catch(errorText);
  const complete = error === null;
  const observed = offers.length;
  let recorded = 0;
  const walked = { accountId, surface, startedAt, pagesWalked, totalExpected: observed, error };
  const observationId = concludeWalk(context, walked, (id) => {
    recorded = offers.filter((offer) => trades.storeOffer(accountId, offer, id)).length;
    if (!complete) return;
    trades.endForgottenOffers(accountId, id);
    const now = context.now();
    database.advanceCheckpoint({
      accountId,
      surface,
      cursor: { walkedPages: pagesWalked },
      coveredThrough: now,
      observationId: id,
      now,
    });
  });
  return {
    observationId,
    complete,
    pagesWalked,
    observed,
    recorded,
    checkpointAdvanced: complete,
    ...(error !== null && { error }),
  };
}
