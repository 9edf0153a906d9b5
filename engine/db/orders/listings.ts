import type { RecordConnection } from '#engine/db/connection.ts';
import { itemOfAsset } from '#engine/db/holdings/lineage.ts';
import { followListings } from '#engine/db/holdings/with-market.ts';
import { later } from '#engine/db/instants.ts';
import { addEvent } from '#engine/db/reads/events.ts';
import { observation, previousCompleteObservation } from '#engine/db/reads/observations.ts';
import { touch } from '#engine/db/reads/revisions.ts';
import type { OrderState, SteamBucket } from '#engine/db/schema/alphabets.ts';
import { sql } from '#engine/db/sql.ts';
import { currentDesiredState, suspendGoal } from '#engine/db/work/goals.ts';
import { walletCurrencyOf } from '#shared/money/currencies.ts';
import type { MarketListing, UnreadOrder } from '#shared/venues/steam-market.ts';
import { CS2 } from '#shared/venues/steam-web.ts';
import { nameItemsOfWork } from './named-by-listing.ts';
import { writeNews } from './news.ts';
import {
  liveSellSql,
  openSteamListings,
  orderByVenueId,
  type SteamListingRow,
  steamListing,
  unendedSql,
} from './orders.ts';
import { reviewPhoneLimit } from './phone-limit.ts';
import { requestBehind } from './request-behind.ts';
import { isPerhaps, isSurely, noteUnreadOrders } from './unread.ts';

/** A listing and the section of the account's listings page it stood in. */
export interface BucketedListing {
  listing: MarketListing;
  bucket: SteamBucket;
}

interface WalkTimes {
  startedAt: string;
  finishedAt: string;
  /** When the complete walk before this one began. */
  previousStartedAt?: string;
}

/** Steam answered that a listing costs one price, and a later walk showed another. */
interface PriceContradiction {
  listingId: string;
  statedCents: number;
  observedCents: number;
  statedAt: string;
}

export const steamBucketStates: Record<SteamBucket, OrderState> = {
  ACTIVE: 'OPEN',
  ON_HOLD: 'OPEN_UNTRANSACTABLE',
  PENDING_CONFIRMATION: 'PENDING_EXTERNAL',
};

/** How long after its end a walk may still have missed a price that Steam had already taken. */
const STATED_PRICE_GUARD_MS = 15 * 60_000;
/** Steam refuses to change a listing's price again for this long. */
export const PRICE_CHANGE_COOLDOWN_MS = 5 * 60_000;

function steamWalkTimes(
  record: RecordConnection,
  accountId: string,
  observationId: number,
): WalkTimes {
  const walk = observation(record, accountId, observationId);
  if (walk === undefined) throw new Error(`Unknown observation ${observationId}`);
  const previous = previousCompleteObservation(record, accountId, 'steam-market', observationId);
  return {
    startedAt: walk.started_at,
    finishedAt: walk.finished_at,
    ...(previous && { previousStartedAt: previous.started_at }),
  };
}

const MARK_GONE = sql`
  UPDATE venue_order SET gone_obs = @observationId
  WHERE account_id = @accountId AND venue = 'steam' AND ${liveSellSql(sql`venue_order`)}
    AND venue_order_id NOT IN (SELECT value FROM json_each(@shown))
`;

/**
 * Folds the listings of a complete walk into the book. Answers where a walk contradicts a price
 * that Steam had stated.
 */
export function observeSteamListings(
  record: RecordConnection,
  accountId: string,
  observationId: number,
  listings: readonly BucketedListing[],
  now: string,
  /** Others that stand there, of which nothing new is known. */
  unread: readonly UnreadOrder[] = [],
): PriceContradiction[] {
  const told = () => openSteamListings(record, accountId);
  const fold = () => {
    const times = steamWalkTimes(record, accountId, observationId);
    const contradictions: PriceContradiction[] = [];
    const known = unread.length > 0 ? openSteamListings(record, accountId) : [];
    const offered = new Set(listings.map(({ listing }) => listing.asset.assetId));
    // Steam lists an item once: what is offered anew has left its old listing.
    const standing = known.filter(
      (order) => !offered.has(order.asset_id) && followUnread(record, order, unread),
    );
    const shown = JSON.stringify([
      ...listings.map(({ listing }) => listing.listingId),
      ...standing.map((order) => order.venue_order_id),
    ]);
    record.statement<[object]>(MARK_GONE).run({ accountId, observationId, shown });
    noteUnreadOrders(record, { accountId, side: 'SELL', observationId }, unread, known);

    const cooldownEnd = cooldownMark(times);
    for (const { listing, bucket } of listings) {
      const known = steamListing(record, accountId, listing.listingId);
      const stated = statedPrice(known, times);
      const priceCents = stated?.receiveCents ?? listing.priceReceiveCents;
      if (
        known?.price_stated_at != null &&
        known.price_stated_cents !== null &&
        stated === undefined &&
        known.price_stated_cents !== listing.priceReceiveCents
      ) {
        contradictions.push({
          listingId: listing.listingId,
          statedCents: known.price_stated_cents,
          observedCents: listing.priceReceiveCents,
          statedAt: known.price_stated_at,
        });
      }
      const live = known !== undefined && known.first_seen_obs !== null && known.gone_obs === null;
      const newlyPriced =
        !live || known.raw_bucket !== 'ACTIVE' || known.price_cents !== priceCents;
      const localId = writeListing(record, accountId, observationId, now, {
        listing,
        bucket,
        known,
        priceCents,
        buyerPriceCents: stated?.buyerCents ?? listing.buyerPriceCents,
        repriceReadyAt:
          bucket === 'ACTIVE' && newlyPriced && cooldownEnd !== undefined
            ? cooldownEnd
            : (known?.reprice_ready_at ?? null),
        statedCents: stated === undefined ? null : (known?.price_stated_cents ?? null),
      });
      const wasPending = live && known.raw_bucket === 'PENDING_CONFIRMATION';
      if (bucket === 'PENDING_CONFIRMATION' && !wasPending) {
        const { listingId, asset } = listing;
        const payload = { listingId, localId, hashName: asset.marketHashName };
        addEvent(record, accountId, 'listing-awaiting-phone-confirmation', payload, now);
      }
    }
    const waiting = listings.filter(({ bucket }) => bucket === 'PENDING_CONFIRMATION').length;
    const isCounted = unread.every(({ section }) => section !== 'PENDING_CONFIRMATION');
    if (isCounted) reviewPhoneLimit(record, accountId, { startedAt: times.startedAt, waiting });
    followListings(record, accountId, observationId);
    nameItemsOfWork(record, accountId);
    quarantineDoubles(record, accountId, now);
    return contradictions;
  };
  return record.transaction(() => writeNews(record, accountId, told, fold));
}

const SET_STATE = sql`UPDATE venue_order SET state = ? WHERE account_id = ? AND order_id = ?`;
const SET_BUCKET = sql`UPDATE steam_order SET raw_bucket = ? WHERE account_id = ? AND order_id = ?`;

/** Answers whether a known listing stands there unread. Its section still tells whether it waits for the phone. */
function followUnread(
  record: RecordConnection,
  order: SteamListingRow,
  unread: readonly UnreadOrder[],
): boolean {
  const row = unread.find((one) => isPerhaps(one, order));
  if (row === undefined || row.section === 'BUY_ORDERS') return false;
  if (isSurely(row, order) && row.section !== order.raw_bucket) {
    const { account_id: accountId, order_id: orderId } = order;
    record.statement(SET_STATE).run(steamBucketStates[row.section], accountId, orderId);
    record.statement(SET_BUCKET).run(row.section, accountId, orderId);
  }
  return true;
}

/**
 * When the cooldown of a price first seen in this walk ends at the latest. Two walks far apart
 * cannot tell: the price may have changed long ago.
 */
function cooldownMark({ startedAt, finishedAt, previousStartedAt }: WalkTimes): string | undefined {
  if (previousStartedAt === undefined) return undefined;
  const apartMs = Date.parse(startedAt) - Date.parse(previousStartedAt);
  return apartMs <= PRICE_CHANGE_COOLDOWN_MS
    ? later(finishedAt, PRICE_CHANGE_COOLDOWN_MS)
    : undefined;
}

/** The price that Steam stated while this walk was reading, which the walk may have missed. */
function statedPrice(
  known: SteamListingRow | undefined,
  { startedAt, finishedAt }: WalkTimes,
): { receiveCents: number | null; buyerCents: number | null } | undefined {
  const statedAt = known?.price_stated_at;
  if (known === undefined || statedAt == null) return undefined;
  if (startedAt > statedAt || statedAt > later(finishedAt, STATED_PRICE_GUARD_MS)) return undefined;
  return { receiveCents: known.price_cents, buyerCents: known.buyer_price_cents };
}

const UPSERT_LISTING = sql`
  INSERT INTO venue_order (
    account_id, order_id, venue, side, local_id, asset_id, hash_name, venue_order_id, price_cents,
    currency, state, confidence, opened_at, first_seen_obs, last_seen_obs
  )
  VALUES (
    @accountId, @orderId, 'steam', 'SELL', @localId, @assetId, @hashName, @listingId, @priceCents,
    @currency, @state, 'proven', @now, @observationId, @observationId
  )
  ON CONFLICT (account_id, order_id) DO UPDATE SET
    local_id = excluded.local_id, asset_id = excluded.asset_id, hash_name = excluded.hash_name,
    venue_order_id = excluded.venue_order_id, price_cents = excluded.price_cents,
    currency = COALESCE(excluded.currency, currency), state = excluded.state, confidence = 'proven',
    first_seen_obs = COALESCE(first_seen_obs, excluded.first_seen_obs),
    last_seen_obs = excluded.last_seen_obs, gone_obs = NULL, transactable_after = NULL,
    ended_at = NULL, end_reason = NULL, end_evidence = NULL
`;

const UPSERT_STEAM_FIELDS = sql`
  INSERT INTO steam_order (
    account_id, order_id, buyer_price_cents, raw_bucket, reprice_ready_at, price_stated_cents
  )
  VALUES (@accountId, @orderId, @buyerPriceCents, @bucket, @repriceReadyAt, @statedCents)
  ON CONFLICT (account_id, order_id) DO UPDATE SET
    buyer_price_cents = excluded.buyer_price_cents, raw_bucket = excluded.raw_bucket,
    reprice_ready_at = excluded.reprice_ready_at, price_stated_cents = excluded.price_stated_cents
`;

/** Answers the item that the listing holds, as far as the record knows it. */
function writeListing(
  record: RecordConnection,
  accountId: string,
  observationId: number,
  now: string,
  seen: BucketedListing & {
    known: SteamListingRow | undefined;
    priceCents: number;
    buyerPriceCents: number;
    repriceReadyAt: string | null;
    statedCents: number | null;
  },
): string | null {
  const { listingId, asset } = seen.listing;
  // What belongs to another game may have the number of an asset of this one.
  const assetId = asset.appId === CS2 ? asset.assetId : null;
  // The market history may have bound the id to a request before any walk showed the listing.
  const own =
    seen.known ??
    orderByVenueId(record, accountId, 'steam', listingId) ??
    requestBehind(record, accountId, {
      assetId,
      priceCents: seen.listing.priceReceiveCents,
      at: now,
    });
  const holder = assetId === null ? undefined : itemOfAsset(record, accountId, assetId);
  const localId = holder?.local_id ?? own?.local_id ?? null;
  const orderId = own?.order_id ?? listingId;
  record.statement<[object]>(UPSERT_LISTING).run({
    accountId,
    orderId,
    localId,
    assetId,
    hashName: asset.marketHashName || (own?.hash_name ?? ''),
    listingId,
    priceCents: seen.priceCents,
    currency: walletCurrencyOf(seen.listing.currency),
    state: steamBucketStates[seen.bucket],
    now,
    observationId,
  });
  record.statement<[object]>(UPSERT_STEAM_FIELDS).run({
    accountId,
    orderId,
    buyerPriceCents: seen.buyerPriceCents,
    bucket: seen.bucket,
    repriceReadyAt: seen.repriceReadyAt,
    statedCents: seen.statedCents,
  });
  return localId;
}

const LISTED_TWICE = sql`
  SELECT local_id FROM venue_order
  WHERE account_id = ? AND venue = 'steam' AND ${liveSellSql(sql`venue_order`)}
    AND local_id IS NOT NULL
  GROUP BY local_id HAVING COUNT(*) > 1
`;

const QUARANTINE = sql`
  UPDATE venue_order SET state = 'QUARANTINED', confidence = 'unknown'
  WHERE account_id = ? AND local_id = ? AND ${unendedSql(sql`venue_order`)}
`;

/** One item cannot stand in two listings, so a person must look. */
function quarantineDoubles(record: RecordConnection, accountId: string, now: string): void {
  const doubles = record.statement<[string], string>(LISTED_TWICE).pluck().all(accountId);
  for (const localId of doubles as string[]) {
    record.statement(QUARANTINE).run(accountId, localId);
    const goal = currentDesiredState(record, accountId, 'sell-listing', localId);
    if (goal !== undefined) {
      suspendGoal(record, accountId, goal.id, 'Conflicting open listings require review', now);
    }
  }
}

const STATE_PRICE = sql`
  UPDATE venue_order SET price_cents = ? WHERE account_id = ? AND order_id = ?
`;

const STATE_STEAM_FIELDS = sql`
  UPDATE steam_order SET
    buyer_price_cents = @buyerCents, price_stated_at = @statedAt,
    price_stated_cents = @receiveCents, reprice_ready_at = @repriceReadyAt
  WHERE account_id = @accountId AND order_id = @orderId
`;

/** Takes over a price that Steam's own answer stated. */
export function stateSteamPrice(
  record: RecordConnection,
  accountId: string,
  listingId: string,
  stated: { receiveCents: number; buyerCents: number },
  statedAt: string,
  repriceReadyAt: string | null,
): void {
  record.transaction(() => {
    const listing = steamListing(record, accountId, listingId);
    if (listing === undefined) return;
    const orderId = listing.order_id;
    record.statement(STATE_PRICE).run(stated.receiveCents, accountId, orderId);
    record
      .statement<[object]>(STATE_STEAM_FIELDS)
      .run({ accountId, orderId, statedAt, repriceReadyAt, ...stated });
    touch(record, accountId, 'venue_order');
  });
}

const SET_REPRICE_READY = sql`
  UPDATE steam_order SET reprice_ready_at = ? WHERE account_id = ? AND order_id = ?
`;

export function setRepriceReadyAt(
  record: RecordConnection,
  accountId: string,
  listingId: string,
  at: string | null,
): void {
  record.transaction(() => {
    const listing = steamListing(record, accountId, listingId);
    if (listing === undefined) return;
    record.statement(SET_REPRICE_READY).run(at, accountId, listing.order_id);
    touch(record, accountId, 'venue_order');
  });
}

const PRICE_CHANGE_SENT = sql`
  SELECT 1
  FROM work_step INDEXED BY work_step_target
  JOIN attempt ON attempt.action_id = work_step.action_id
  WHERE work_step.account_id = ? AND work_step.kind = 'EDIT_PRICE' AND work_step.target_id = ?
    AND json_extract(work_step.params_json, '$.priceReceiveCents') = ?
    AND attempt.started_at > ? AND attempt.outcome IS NOT 'DEFINITIVELY_REJECTED'
  LIMIT 1
`;

/** Whether a later price change of ours explains a price that contradicts Steam's answer. */
export function priceChangeSentSince(
  record: RecordConnection,
  accountId: string,
  listingId: string,
  statedAt: string,
  observedCents: number,
): boolean {
  const sent = record
    .statement<[string, string, number, string]>(PRICE_CHANGE_SENT)
    .get(accountId, listingId, observedCents, statedAt);
  return sent !== undefined;
}
