import { accountRef } from '#engine/db/reads/surfaces.ts';
import { readNow } from '../evidence.ts';
import { provesAbsence } from '../proofs.ts';
import { settleSend } from './following.ts';
import type { Delivery } from './hops.ts';
import { isDead } from './offers.ts';
import { requireOpenSale, requireSameConnection, type Sale } from './sale.ts';

const DECLARE = 'CSFLOAT_CANNOT_DELIVER';

/**
 * An unanswered declaration that left the sale open has failed, and an offer may be sent again. One
 * that CSFloat is yet to act on would have the buyer refunded for an item that he gets.
 */
export function judgeDeclaration(delivery: Delivery, sale: Sale): void {
  const action = delivery.action(DECLARE);
  if (action && provesAbsence(delivery.context, action, sale.read)) giveUpUnheard(delivery, sale);
}

function giveUpUnheard(delivery: Delivery, sale: Sale): void {
  const action = delivery.action(DECLARE);
  // CSFloat has answered that the sale failed: a read that lags must not let an offer follow.
  if (action && delivery.context.database.latestAttempt(action.id)?.outcome === 'SUBMITTED') return;
  delivery.provedAbsent(DECLARE, sale.read, 'CSFloat still shows the sale open');
}

/** CSFloat refunds the buyer, so no offer may be left by which he gets the item all the same. */
export async function declareUndeliverable(delivery: Delivery, sale: Sale): Promise<void> {
  const { context, accountId, terms } = delivery;
  requireOpenSale(delivery);
  const { state, offerId } = sale.trade;
  if (state !== 'queued' && state !== 'pending')
    throw new Error(`CSFloat trade is already ${state}`);
  // To declare it twice does no harm.
  giveUpUnheard(delivery, sale);

  await readNow(context, accountId, accountRef('steam-trade-offers'), 'person');
  const look = await settleSend(delivery);
  const found = look.kind === 'found' ? look.offers.map(({ offer_id }) => offer_id) : [];
  const standing = [delivery.hop('CSFLOAT_SEND')?.offer_id, offerId, ...found].find(
    (id) => id != null && !isDead(context.steamTrades.offer(accountId, id)),
  );
  if (standing)
    throw new Error(`Cancel Steam offer ${standing} before declaring this sale undeliverable`);
  if (look.kind !== 'found' && delivery.action('CSFLOAT_SEND')?.state === 'AWAITING_OBSERVATION') {
    throw new Error(
      'It is not known yet whether Steam made the offer for this sale; try again in a few minutes',
    );
  }

  const action = delivery.hopAction(DECLARE, true);
  if (action === undefined) return;
  const { credential_ref } = sale.connection;
  await delivery.attempt(
    action,
    () => context.ports.csfloat.trades.cannotDeliver(accountId, credential_ref, terms.tradeId),
    () => requireSameConnection(delivery, sale),
  );
}
