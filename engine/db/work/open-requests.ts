import type { RecordConnection } from '#engine/db/connection.ts';
import { replacedRequests } from '#engine/db/holdings/holders.ts';
import { itemByLocalId } from '#engine/db/holdings/items.ts';
import { latestCompleteObservation } from '#engine/db/reads/observations.ts';
import { marketRef } from '#engine/db/reads/surfaces.ts';
import { sql } from '#engine/db/sql.ts';
import { type ActionRow, inFlightActions } from './actions.ts';
import { latestAttempt } from './attempts.ts';
import type { ChangeKind } from './change-kinds.ts';
import { isTakenBack } from './commands.ts';
import { marketShowsBy } from './evidence.ts';
import { actionParams } from './goals.ts';
import { takenMeanwhile } from './newest-wish.ts';
import { step } from './steps.ts';
import { changeOut } from './unsent.ts';

/** The commands that give an item its price on the Steam market, and what each of them sends for that. */
const PRICING: Readonly<Record<string, ChangeKind>> = {
  LIST: 'CREATE_SELL_LISTING',
  REPRICE: 'UPDATE_SELL_LISTING_PRICE',
};

/** Just after a listing was made, Steam may show an old page. */
const SHOWN_WITHIN_MS = 20_000;

/**
 * A listing that Steam put off, where the item has left the inventory: Steam may have made it all the
 * same, and keep the item. Only a look at the market tells.
 */
function perhapsKeptFor(
  record: RecordConnection,
  accountId: string,
  localId: string,
): ActionRow | undefined {
  if (itemByLocalId(record, accountId, localId)?.location !== 'MISSING') return undefined;
  const walk = latestCompleteObservation(record, accountId, marketRef.surface);
  const putOff = [
    ...inFlightActions(record, accountId, `item:${localId}`),
    ...replacedRequests(record, accountId, localId),
  ].filter(({ id, kind }) => kind === PRICING.LIST && latestAttempt(record, id)?.retry_after);
  return putOff.find(
    (request) =>
      walk === undefined || walk.started_at < marketShowsBy(record, request, SHOWN_WITHIN_MS),
  );
}

const LEFT_UNTOLD = sql`
  SELECT action.* FROM venue_order AS listing INDEXED BY order_resource
  JOIN action ON action.id = listing.action_id
  WHERE listing.account_id = ? AND listing.local_id = ? AND listing.state = 'PENDING_EXTERNAL'
    AND listing.venue = 'steam' AND listing.side = 'SELL' AND listing.gone_obs IS NOT NULL
    AND action.state = 'AWAITING_OBSERVATION'
`;

/**
 * The request for a listing that waited for the phone and is gone. Whoever sees a wrong price there declines
 * it and asks anew, minutes before Steam's history could tell that it was not confirmed instead.
 */
function leftUntold(
  record: RecordConnection,
  accountId: string,
  localId: string,
): ActionRow | undefined {
  return record.statement<[string, string], ActionRow>(LEFT_UNTOLD).get(accountId, localId);
}

/**
 * The request that may have put an item on the Steam market, or changed its price there, as long as
 * nobody knows whether it has: Steam has yet to answer it, or to show what came of it.
 */
export function openPriceRequest(
  record: RecordConnection,
  accountId: string,
  localId: string,
): ActionRow | undefined {
  const out = changeOut(record, accountId, `item:${localId}`);
  const isPrice = out !== undefined && Object.values(PRICING).includes(out.kind);
  if (isPrice) return out;
  return perhapsKeptFor(record, accountId, localId) ?? leftUntold(record, accountId, localId);
}

/** Whether a command that prices an item has to wait for what is out. */
export function awaitsPriceRequest(
  record: RecordConnection,
  commandKind: string,
  { accountId, localId }: { accountId: string; localId: string },
): boolean {
  return commandKind in PRICING && openPriceRequest(record, accountId, localId) !== undefined;
}

/**
 * Whether Steam may have taken another price for the item than this one, or this very price. Another is
 * corrected by it: it is taken on, and waits until it is known what became of that.
 */
export function priceOnItsWay(
  record: RecordConnection,
  commandKind: string,
  member: { accountId: string; localId: string; priceReceiveCents?: number; currency?: number },
): 'none' | 'another' | 'this' {
  const request = openPriceRequest(record, member.accountId, member.localId);
  if (request === undefined || request.kind !== PRICING[commandKind]) return 'none';
  if (request.id === leftUntold(record, member.accountId, member.localId)?.id) return 'another';
  // One that waits for the phone can be taken back by itself, and its trader is told so.
  const hop = step(record, request.step_id ?? '');
  if (request.resolution !== null || hop === undefined) return 'none';
  const asked = actionParams<{ priceReceiveCents: number; currency?: number }>(record, request);
  const { currency = asked.currency } = member;
  // Whoever asks again at the same price corrects nothing, unless another price or a stop came between.
  const isAnother =
    asked.priceReceiveCents !== member.priceReceiveCents ||
    (asked.currency ?? currency) !== currency ||
    isTakenBack(record, hop.command_id) ||
    takenMeanwhile(record, hop.command_id, member) === 'replaced';
  return isAnother ? 'another' : 'this';
}
