import type { RecordConnection } from '#engine/db/connection.ts';
import { instantOf } from '#engine/db/instants.ts';
import { writeNews } from '#engine/db/orders/news.ts';
import { liveSellSql } from '#engine/db/orders/orders.ts';
import { addEvent } from '#engine/db/reads/events.ts';
import {
  insertObservation,
  type ObservationRow,
  observation,
} from '#engine/db/reads/observations.ts';
import type { OrderConfidence, OrderState } from '#engine/db/schema/alphabets.ts';
import { sql } from '#engine/db/sql.ts';
import { CSFLOAT_CURRENCY } from '#shared/money/currencies.ts';
import type { CsfloatItem, CsfloatListing } from '#shared/venues/csfloat.ts';
import {
  answerStanding,
  csfloatAnswerGuardMs,
  isAnswerObservation,
  lastAnswer,
  repricedTo,
} from './answers.ts';
import { associate } from './identity.ts';
import { contract } from './listings.ts';
import { cancelAttempted } from './our-cancels.ts';
import { noteUnreadListings, type UnreadListing } from './unread-listings.ts';

type StatedListing = Omit<CsfloatListing, 'raw'>;

export function listingState(
  record: RecordConnection,
  accountId: string,
  listingId: string,
  word: string,
): { state: OrderState; confidence: OrderConfidence } {
  switch (word) {
    case 'listed':
      return { state: 'OPEN', confidence: 'proven' };
    case 'sold':
      return { state: 'ENDED_FILLED', confidence: 'proven' };
    case 'refunded':
      return { state: 'ENDED_VOIDED_BY_VENUE', confidence: 'proven' };
    case 'delisted':
    case 'cancelled': {
      const ours = cancelAttempted(record, accountId, 'CSFLOAT_CANCEL', listingId);
      const state = ours ? 'ENDED_CANCELLED_BY_US' : 'ENDED_CANCELLED_EXTERNALLY';
      return { state, confidence: 'proven' };
    }
    default:
      // A word we have never met stays in the row for a person to read.
      return { state: 'UNEXPLAINED', confidence: 'unknown' };
  }
}

// A sale is read again for months. Its end stays where the first read of it put it. So does the end
// that a person gave a listing, for as long as CSFloat has no other word for it. One that is listed
// after all can still be sold, whatever a person said.
const STANDS = sql`
  (state = excluded.state AND confidence = excluded.confidence) OR (
    confidence = 'asserted' AND @word <> 'listed' AND @word = (
      SELECT state_word FROM csfloat_order WHERE account_id = @accountId AND order_id = @listingId
    )
  )
`;

/** A sold listing counts as filled from the moment its sale is on file. */
const FILLED = sql`
  SELECT 1 FROM csfloat_trade INDEXED BY csfloat_trade_listing
  WHERE @word = 'sold' AND account_id = @accountId AND listing_id = @listingId
`;

const PUT_LISTING = sql`
  INSERT INTO venue_order (
    account_id, order_id, venue, side, local_id, asset_id, hash_name, venue_order_id, price_cents,
    currency, filled, state, confidence, opened_at, ended_at, end_reason, end_evidence
  ) VALUES (
    @accountId, @listingId, 'csfloat', 'SELL', @localId, @assetId, @hashName, @listingId,
    @priceCents, @currency, (${FILLED}), @state, @confidence, @openedAt, @endedAt, @endReason,
    @endEvidence
  )
  ON CONFLICT (account_id, order_id) DO UPDATE SET
    local_id = COALESCE(excluded.local_id, local_id),
    asset_id = excluded.asset_id,
    hash_name = excluded.hash_name,
    price_cents = excluded.price_cents,
    filled = excluded.filled,
    state = IIF(${STANDS}, state, excluded.state),
    confidence = IIF(${STANDS}, confidence, excluded.confidence),
    ended_at = IIF(${STANDS}, ended_at, excluded.ended_at),
    end_reason = IIF(${STANDS}, end_reason, excluded.end_reason),
    end_evidence = IIF(${STANDS}, end_evidence, excluded.end_evidence)
`;

const PUT_WORDS = sql`
  INSERT INTO csfloat_order (
    account_id, order_id, type, state_word, item_json, created_at, observation_id
  ) VALUES (@accountId, @listingId, @type, @word, @item, @createdAt, @observationId)
  ON CONFLICT (account_id, order_id) DO UPDATE SET
    type = excluded.type,
    state_word = excluded.state_word,
    item_json = excluded.item_json,
    created_at = COALESCE(excluded.created_at, created_at),
    observation_id = excluded.observation_id
`;

const TOLD = sql`
  SELECT * FROM venue_order JOIN csfloat_order USING (account_id, order_id)
  WHERE account_id = ? AND order_id = ?
`;

/**
 * Writes a listing as CSFloat stated it. Answers false when the statement is older than CSFloat's
 * own answer to a price change, and so may show the price from before.
 */
export function publishContract(
  record: RecordConnection,
  accountId: string,
  listing: StatedListing,
  observationId: number,
): boolean {
  const read = observation(record, accountId, observationId);
  if (!read) throw new Error(`Observation ${observationId} belongs to another account`);
  const told = () => record.statement(TOLD).get(accountId, listing.listingId);
  const write = () => {
    if (listing.state === 'listed' && !isAnswerObservation(read)) {
      const answer = lastAnswer(record, accountId, listing.listingId);
      if (answer) {
        const headStartMs = Date.parse(answer.returned_at) - Date.parse(read.started_at);
        if (headStartMs >= 0 && headStartMs <= csfloatAnswerGuardMs) return false;
        reportContradiction(record, listing, read, answer.observation_id);
      }
    }
    const { state, confidence } = listingState(record, accountId, listing.listingId, listing.state);
    const ended = state.startsWith('ENDED_');
    const createdAt = instantOf(listing.createdAt);
    record.statement(PUT_LISTING).run({
      accountId,
      listingId: listing.listingId,
      localId: associate(record, accountId, listing.item),
      assetId: listing.item.assetId,
      hashName: listing.item.marketHashName,
      priceCents: listing.priceCents,
      currency: CSFLOAT_CURRENCY,
      word: listing.state,
      state,
      confidence,
      openedAt: createdAt ?? read.finished_at,
      endedAt: ended ? read.finished_at : null,
      endReason: ended ? `CSFloat reports the listing ${listing.state}` : null,
      endEvidence: ended ? observationId : null,
    });
    record.statement(PUT_WORDS).run({
      accountId,
      listingId: listing.listingId,
      type: listing.type,
      word: listing.state,
      item: JSON.stringify(listing.item),
      createdAt,
      observationId,
    });
    return true;
  };
  return record.transaction(() => writeNews(record, accountId, told, write));
}

/** Notes that CSFloat shows another price than it answered with, when no change of ours explains it. */
function reportContradiction(
  record: RecordConnection,
  listing: StatedListing,
  read: ObservationRow,
  answerObservationId: number,
): void {
  const { listingId, priceCents } = listing;
  const stated = answerStanding(record, read.account_id, listingId);
  if (!stated || (stated.state === 'listed' && stated.price_cents === priceCents)) return;
  if (repricedTo(record, read.account_id, listingId, priceCents, answerObservationId)) return;
  const payload = {
    venue: 'csfloat',
    listingId,
    statedCents: stated.price_cents,
    observedCents: priceCents,
    statedState: stated.state,
    observedState: listing.state,
    answerObservationId,
    observationId: read.id,
  };
  addEvent(record, read.account_id, 'price-answer-contradicted', payload, read.finished_at);
}

/** Records the listing that CSFloat returned to a price change. Null for a listing we never saw. */
export function recordAnswer(
  record: RecordConnection,
  accountId: string,
  returned: { listingId: string; priceCents: number; state: string },
  generation: number,
  startedAt: string,
  finishedAt: string,
): number | null {
  const known = contract(record, accountId, returned.listingId);
  if (!known) return null;
  return record.transaction(() => {
    const observationId = insertObservation(record, {
      accountId,
      surface: 'csfloat-listing',
      generation,
      startedAt,
      finishedAt,
      complete: true,
      scopeKind: 'item',
      scopeId: returned.listingId,
    });
    const item = JSON.parse(known.item_json) as CsfloatItem;
    const listing = { ...returned, createdAt: '', type: known.type, item };
    publishContract(record, accountId, listing, observationId);
    return observationId;
  });
}

const MARK_GONE = sql`
  UPDATE venue_order SET gone_obs = ?
  WHERE account_id = ? AND venue = 'csfloat' AND ${liveSellSql(sql`venue_order`)}
    AND venue_order_id NOT IN (SELECT value FROM json_each(?))
`;

const MARK_SEEN = sql`
  UPDATE venue_order SET
    first_seen_obs = COALESCE(first_seen_obs, @observationId), last_seen_obs = @observationId,
    gone_obs = NULL
  WHERE account_id = @accountId AND order_id IN (SELECT value FROM json_each(@ids))
`;

// What CSFloat has answered to a price change since then is the newer statement.
const RESTATE = sql`
  UPDATE csfloat_order SET observation_id = @observationId
  WHERE account_id = @accountId AND order_id IN (SELECT value FROM json_each(@ids))
    AND observation_id = @statedAt
`;

const IN_SIGHT = sql`
  SELECT order_id FROM venue_order
  WHERE account_id = ? AND venue = 'csfloat' AND ${liveSellSql(sql`venue_order`)}
`;

/** Listings of a walk that were published before its end, under an observation of their own. */
export interface StatedBefore {
  ids: ReadonlySet<string>;
  observationId: number;
}

/**
 * Applies a complete walk of the stall. A listing that left it keeps its state: only a read of
 * that listing can tell a sale from a withdrawal.
 */
export function observeStall(
  record: RecordConnection,
  accountId: string,
  observationId: number,
  listings: readonly StatedListing[],
  before?: StatedBefore,
  /** Others that stand there. */
  unread: readonly UnreadListing[] = [],
): void {
  const inSight = () => record.statement(IN_SIGHT).pluck().all(accountId);
  const fold = () => {
    const shown = JSON.stringify([...listings, ...unread].map(({ listingId }) => listingId));
    record.statement(MARK_GONE).run(observationId, accountId, shown);
    const published = before
      ? [...before.ids]
      : listings
          .filter((listing) => publishContract(record, accountId, listing, observationId))
          .map(({ listingId }) => listingId);
    const seen = { accountId, observationId, ids: JSON.stringify(published) };
    record.statement(MARK_SEEN).run(seen);
    if (before) record.statement(RESTATE).run({ ...seen, statedAt: before.observationId });
    const isNew = ({ listingId }: UnreadListing) =>
      contract(record, accountId, listingId)?.state !== 'listed';
    noteUnreadListings(record, accountId, unread.filter(isNew), observationId);
  };
  record.transaction(() => writeNews(record, accountId, inSight, fold));
}

const HAS_ORDERS = sql`
  SELECT 1 FROM venue_order INDEXED BY order_state_page
  WHERE account_id = ? AND state = 'OPEN' AND venue = 'csfloat' AND side = ? LIMIT 1
`;

/** Whether anything stands in the stall, or in the book of buy orders, as far as is known. */
export function hasOrders(
  record: RecordConnection,
  accountId: string,
  side: 'SELL' | 'BUY',
): boolean {
  return record.statement(HAS_ORDERS).get(accountId, side) !== undefined;
}

const STILL_LISTED = sql`
  SELECT o.order_id FROM venue_order AS o
  JOIN csfloat_order AS told ON told.account_id = o.account_id AND told.order_id = o.order_id
  WHERE o.account_id = ? AND o.venue = 'csfloat' AND o.side = 'SELL' AND o.state = 'OPEN'
    AND told.state_word = 'listed'
`;

// Also what was made meanwhile, or what an earlier read has missed.
const KEEP_IN_SIGHT = sql`
  UPDATE venue_order SET
    first_seen_obs = COALESCE(first_seen_obs, @observationId),
    last_seen_obs = COALESCE(last_seen_obs, @observationId), gone_obs = NULL
  WHERE account_id = @accountId AND order_id IN (SELECT value FROM json_each(@ids))
`;

/** Nobody sees a stall that is away or private, and what stands in it can still be taken off. */
export function observeHiddenStall(
  record: RecordConnection,
  accountId: string,
  observationId: number,
): void {
  const inSight = () => record.statement(IN_SIGHT).pluck().all(accountId);
  const keep = () => {
    const listed = record.statement<[string], string>(STILL_LISTED).pluck().all(accountId);
    const ids = JSON.stringify(listed);
    record.statement(MARK_GONE).run(observationId, accountId, ids);
    record.statement(KEEP_IN_SIGHT).run({ accountId, observationId, ids });
  };
  record.transaction(() => writeNews(record, accountId, inSight, keep));
}
