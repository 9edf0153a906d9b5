import { isConfirmedByEmail } from '#engine/db/confirmations/way.ts';
import { later } from '#engine/db/instants.ts';
import type { OfferStatus, TradeStatus } from '#engine/db/schema/alphabets.ts';
import { executedTrade } from '#engine/db/trades/executed.ts';
import { endedOfferStateCodes, type TradeOfferRow } from '#engine/db/trades/offers.ts';
import type { TransferBatch } from '#engine/db/trades/transfer-batches.ts';
import { confirmOffer } from '#engine/db/trades/transfers.ts';
import { mayShowChange } from '#engine/db/work/evidence.ts';
import { isSignedIn } from '#engine/kernel/signed-in.ts';
import { isPlayed } from '../context.ts';
import { followVoid } from './changed-items.ts';
import type { TransferContext } from './context.ts';
import { reconcileDelivery } from './delivery.ts';
import { carried, overtake, prove, sendOf, tell } from './hops.ts';
import { correlatedOffer, isLive } from './offer-match.ts';
import { acceptOffer, dispatchCancel } from './replies.ts';
import { CONNECT_SOURCE, judgeLostSend } from './sending.ts';

const CONFIRMED_WITHIN_MS = 60 * 60_000;
/** Until that is done, Steam lets confirmations of such offers come to nothing without a word. */
const ACKNOWLEDGE =
  'If that does not help, open steamcommunity.com/my/tradeoffers in a browser as the sender and ' +
  'press “Acknowledge” on the notice about trade protection; Steam wants that once';

/** How an offer ended, where Steam's own word would tell a person little. */
const ENDINGS: Partial<Record<OfferStatus, string>> = {
  INVALID: 'Steam no longer knows the offer',
  INVALID_ITEMS: 'Offer is void: an item in it has left the account or was changed',
  CANCELLED_BY_SECOND_FACTOR: 'Offer was turned down by its sender, who was to confirm it',
};

const UNDONE: readonly TradeStatus[] = ['FAILED', 'ROLLED_BACK', 'REVERSED'];

/** Does what the state of a sent batch's offer asks for. */
export async function followOffer(context: TransferContext, batch: TransferBatch): Promise<void> {
  const offer = correlatedOffer(context, batch);
  if (!offer) return judgeLostSend(context, batch);
  if (!adopt(context, batch, offer)) return;

  if (endedOfferStateCodes.includes(offer.state_code)) {
    const end = () => endOffer(context, batch, offer);
    const isVoid = offer.status === 'INVALID_ITEMS' && batch.cancel_action_id === null;
    return isVoid ? followVoid(context, batch, offer, end) : end();
  }
  if (isLive(offer) && batch.cancel_action_id !== null) {
    return context.locks.run(batch.account_id, () => dispatchCancel(context, batch));
  }
  const { status, escrow_until: heldUntil } = offer;
  const isHoldOver = status === 'ESCROW' && heldUntil !== null && heldUntil <= context.now();
  if ((isLive(offer) || isHoldOver) && !(await isSignedIn(context, batch.account_id))) {
    return tell(context, batch, CONNECT_SOURCE);
  }
  switch (status) {
    case 'PENDING_CONFIRMATION': {
      const isOld = later(offer.created_at, CONFIRMED_WITHIN_MS) <= context.now();
      const { account_id: sender, send_action_id: sending } = batch;
      const confirm = confirmOffer(isConfirmedByEmail(context.database, sender, sending));
      return tell(context, batch, isOld ? `${confirm}. ${ACKNOWLEDGE}` : confirm);
    }
    case 'ESCROW': {
      const until = heldUntil === null ? '' : ` until ${heldUntil}`;
      return tell(context, batch, `Steam is holding the trade${until}`);
    }
    case 'ACCEPTED':
      noteAcceptance(context, batch, offer);
      tell(context, batch, await whatHidesItems(context, batch));
      return followTrade(context, batch, offer);
    case 'ACTIVE':
      return acceptOffer(context, batch, offer.offer_id);
  }
}

/** Takes the offer as proof of the send, unless the walk that showed it began before that. */
function adopt(context: TransferContext, batch: TransferBatch, offer: TradeOfferRow): boolean {
  const { database, steps, now } = context;
  const { hop, action } = sendOf(context, batch);
  if (action.state === 'DONE' && hop.offer_id === offer.offer_id) return true;
  const walk = database.observation(batch.account_id, offer.last_seen_obs);
  if (!walk || !mayShowChange(database, action, walk)) return false;
  database.transaction(() => {
    if (action.state !== 'DONE') database.resolveAction(action, walk.id, true, now());
    steps.update(hop.id, { offer_id: offer.offer_id }, now());
  });
  return true;
}

function noteAcceptance(
  context: TransferContext,
  batch: TransferBatch,
  offer: TradeOfferRow,
): void {
  const { database, batches, steps } = context;
  const walk = database.observation(batch.account_id, offer.last_seen_obs);
  if (walk && batch.accepted_at === null) {
    const accepted = { accepted_at: walk.finished_at, accepted_obs: walk.id };
    steps.updateTransferDetail(batch.send_step_id, accepted);
  }
  const received = batches.offer(batch.destination_account_id, offer.offer_id);
  if (received?.status === 'ACCEPTED') {
    prove(context, carried(context, batch, 'accept'), received.last_seen_obs);
  }
}

/** What keeps the desk from seeing that the items have gone over, where a person can do something. */
async function whatHidesItems(
  context: TransferContext,
  { account_id: accountId, destination_account_id: destinationId }: TransferBatch,
): Promise<string | null> {
  for (const [side, id] of [
    ['source', accountId],
    ['destination', destinationId],
  ] as const) {
    if (isPlayed(context, id)) {
      return `CS2 is played elsewhere on the ${side} account; the desk looks where the items are after that`;
    }
    if (!(await isSignedIn(context, id))) {
      return `Connect the ${side} account, so that the desk sees where the items are`;
    }
    if (context.ports.gc.isOutOfReach(id)) {
      return `CS2 does not let the desk in on the ${side} account; the desk looks where the items are after that`;
    }
  }
  return null;
}

/** An offer stays accepted when Steam undoes its trade, and its items would be awaited for ever. */
function followTrade(context: TransferContext, batch: TransferBatch, offer: TradeOfferRow): void {
  const trade = executedTrade(context.database, batch.account_id, offer.trade_id ?? '');
  if (trade && UNDONE.includes(trade.status)) {
    endUndelivered(
      context,
      batch,
      'FAILED',
      trade.last_seen_obs,
      `Trade ${trade.status.toLowerCase()}`,
    );
  } else {
    reconcileDelivery(context, batch, offer);
  }
}

export function endOffer(
  context: TransferContext,
  batch: TransferBatch,
  offer: TradeOfferRow,
): void {
  const { status, last_seen_obs: walkId } = offer;
  const isCancelled = batch.cancel_action_id !== null && status === 'CANCELLED';
  context.database.transaction(() => {
    if (isCancelled) prove(context, carried(context, batch, 'cancel'), walkId);
    const state = isCancelled ? 'STOPPED' : 'FAILED';
    endUndelivered(
      context,
      batch,
      state,
      walkId,
      ENDINGS[status] ?? `Offer ${status.toLowerCase()}`,
    );
  });
}

function endUndelivered(
  context: TransferContext,
  batch: TransferBatch,
  state: 'STOPPED' | 'FAILED',
  walkId: number,
  reason: string,
): void {
  context.database.transaction(() => {
    overtake(context, carried(context, batch, 'accept'), reason);
    overtake(context, carried(context, batch, 'cancel'), reason);
    context.steps.settle(batch.send_step_id, state, walkId, context.now(), reason);
  });
}
