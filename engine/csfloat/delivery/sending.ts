import type { ActionRow } from '#engine/db/work/actions.ts';
import { wouldShowChange } from '#engine/db/work/evidence.ts';
import { isSignedIn } from '#engine/kernel/signed-in.ts';
import { BUYER_LEAVES_REASON } from '#shared/answers/work.ts';
import { CS2 } from '#shared/venues/steam-web.ts';
import { nowMsOf } from '../context.ts';
import { endedOfferText, hasEndedForAnother, settleSend, unreadText } from './following.ts';
import type { Delivery } from './hops.ts';
import {
  csfloatOfferMessage,
  isDead,
  matchesOffer,
  mayBeOut,
  noOfferText,
  readOffers,
} from './offers.ts';
import {
  isCancelAsked,
  readSale,
  requireOpenSale,
  requireSameConnection,
  type Sale,
  SELLER_SIGNED_OUT,
  validateOwnership,
} from './sale.ts';

const SEND = 'CSFLOAT_SEND';
const NOTIFY = 'CSFLOAT_NOTIFY';

/** One step for a sale that was accepted: find the offer and tell CSFloat of it, or send one. */
export async function deliverPending(delivery: Delivery, sale: Sale): Promise<void> {
  delivery.finish('CSFLOAT_ACCEPT', sale.read);
  if (delivery.isWaitingOut(SEND)) return;
  // An offer that the seller has made elsewhere is followed by this hop too.
  if (!delivery.isStopped()) delivery.ensureHop(SEND);
  const look = await settleSend(delivery);
  if (look.kind === 'unsent' || look.kind === 'absent') return sendOffer(delivery, sale);
  const send = delivery.openHop(SEND);
  if (look.kind === 'unread' && send && !mayBeOut(delivery)) {
    // This press goes on by itself once Steam tells its offers.
    const { steps, now } = delivery.context;
    steps.setState(send.id, 'RETRYING', now(), unreadText);
  }
  if (look.kind !== 'found' || look.offers.length > 1) return;
  const [offer] = look.offers;
  if (isDead(offer)) {
    requireWanted(delivery);
    if (hasEndedForAnother(delivery, offer)) return sendOffer(delivery, sale, true);
    throw new Error(endedOfferText(delivery, offer));
  }
  await tell(delivery, sale, offer.offer_id);
}

/** Has CSFloat hear of the offer that is out. Where none is, the next one waits for a press. */
export async function tellOfOffer(delivery: Delivery, sale: Sale): Promise<void> {
  const look = await settleSend(delivery);
  if (look.kind === 'unread' || look.kind === 'unresolved') return;
  if (look.kind !== 'found' || isDead(look.offers[0])) delivery.finish(NOTIFY, sale.read);
  else if (look.offers.length === 1) await tell(delivery, sale, look.offers[0].offer_id);
}

function requireWanted(delivery: Delivery): void {
  if (isCancelAsked(delivery)) throw new Error(BUYER_LEAVES_REASON);
}

/** Whether the item may go to the buyer now. Asked again just before it does. */
function requireSendable(delivery: Delivery, sale: Sale): void {
  const { context, accountId } = delivery;
  requireWanted(delivery);
  const { offerId } = sale.trade;
  if (offerId !== null && !isDead(context.steamTrades.offer(accountId, offerId))) {
    throw new Error(
      `CSFloat names Steam offer ${offerId} for this sale; review it before another one is sent`,
    );
  }
  validateOwnership(delivery, sale);
}

const assetIdSentBy = ({ context }: Delivery, send: ActionRow): string | undefined =>
  context.database.actionParams<{ assetId?: string }>(send).assetId;

async function sendOffer(delivery: Delivery, sale: Sale, isAnew = false): Promise<void> {
  const { context, accountId, terms } = delivery;
  const [assetId] = delivery.assetIds;
  const { clock, trade: steam } = context.ports;
  const { buyerSteamId, tradeToken: token } = sale.trade;
  if (delivery.isStopped()) return;
  // From here on its seller is told what keeps this offer from leaving, not how the last one ended.
  if (isAnew) context.steps.setState(delivery.ensureHop(SEND).id, 'QUEUED', context.now());
  // Steam turned down what the item no longer is, which says nothing of what it is now.
  const last = delivery.action(SEND);
  const isChanged = last !== undefined && assetIdSentBy(delivery, last) !== assetId;
  if (delivery.ensureHop(SEND).state === 'FAILED' && !isChanged) {
    if (last?.resolution === 'OBSERVED_NOT_APPLIED') throw new Error(last.error ?? noOfferText);
    throw new Error('Steam rejected this send; review the sale before another action');
  }
  // Until then nobody can look at the item, and to ask for a look would lead nowhere.
  if (!(await isSignedIn(context, accountId))) throw new Error(SELLER_SIGNED_OUT);
  requireSendable(delivery, sale);
  if (token === null) throw new Error('CSFloat has not provided a valid buyer trade token');
  const holds = await steam.getHoldDurations(accountId, buyerSteamId, token);
  context.ledger.noteOwnHold(accountId, holds.mySeconds, context.now(), terms.tradeId);
  if (holds.mySeconds !== 0 || holds.theirSeconds !== 0) {
    throw new Error('A Steam trade hold prevents delivery');
  }
  // The buyer may leave while the offer waits for its turn.
  const { steamRests } = context.governors;
  const { bucket } = context.governors.forMutation(accountId, SEND);
  await clock.sleep(Math.max(0, bucket.nextTokenAtMs() - nowMsOf(context)));
  let latest: Sale;
  do {
    await steamRests.changesOpen();
    // An offer may have come to light since, or the seller has sent one himself: it holds the item.
    await readOffers(delivery);
    latest = await readSale(delivery);
  } while (steamRests.changesRestUntilMs() !== null);
  if (delivery.isStopped()) return;
  const action = delivery.hopAction(SEND, isChanged || isAnew);
  if (action === undefined) {
    throw new Error(`The send is ${delivery.action(SEND)?.state.toLowerCase()}; review the sale`);
  }
  const offer = {
    partnerSteamId64: buyerSteamId,
    token,
    message: csfloatOfferMessage(terms.tradeId),
    give: [{ appId: CS2, contextId: '2', assetId, quantity: 1 }],
  };
  await delivery.attempt(
    action,
    () => steam.sendOffer(accountId, offer),
    () => {
      if (delivery.assetIds[0] !== assetId) throw new Error('The item has changed; press again');
      requireSendable(delivery, latest);
    },
  );
}

/** CSFloat is told again until its trade names the offer. */
async function tell(delivery: Delivery, sale: Sale, offerId: string): Promise<void> {
  if (sale.trade.offerId === offerId) return delivery.finish(NOTIFY, sale.read);
  const { context, accountId } = delivery;
  const { database, ports, now } = context;
  const told = delivery.action(NOTIFY);
  if (told?.state === 'AWAITING_OBSERVATION' && wouldShowChange(database, told, sale.read)) {
    database.resolveAction(told, sale.read.id, false, now());
  }
  const action = delivery.hopAction(NOTIFY, true);
  if (action === undefined) return;
  const { credential_ref } = sale.connection;
  await delivery.attempt(
    action,
    () =>
      ports.csfloat.trades.notifyOffer(accountId, credential_ref, offerId, [delivery.assetIds[0]]),
    () => {
      requireSameConnection(delivery, sale);
      requireOpenSale(delivery);
      if (!matchesOffer(delivery, offerId)) {
        throw new Error('Steam offer changed before CSFloat notification');
      }
    },
  );
}
