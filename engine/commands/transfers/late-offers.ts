import type { TransferBatch } from '#engine/db/trades/transfer-batches.ts';
import { isBatchEnded } from '#engine/db/trades/transfers.ts';
import type { TransferContext } from './context.ts';
import { addReply, sendOf, transferOfMessage } from './hops.ts';
import { correlatedOffer, isLive } from './offer-match.ts';

/**
 * Steam may make an offer minutes after it was asked, and an old page may hide it for longer. By then
 * its transfer was given up or stopped. The offer would hold the items for two weeks, so the transfer
 * takes it up again, or cancels it where its trader has decided otherwise.
 */
export function takeUpLateOffers(context: TransferContext, accountId: string): void {
  const { database, batches, steps, now } = context;
  for (const { message } of batches.liveSentOffers(accountId)) {
    const commandId = transferOfMessage(message);
    const batch = commandId === undefined ? null : batches.batch(commandId, accountId);
    if (!batch || !isBatchEnded(batch) || batch.offer_id !== null) continue;
    const offer = correlatedOffer(context, batch);
    if (!isLive(offer)) continue;
    const { hop, action } = sendOf(context, batch);
    const isWanted = hop.state !== 'STOPPED' && !wasDecidedOtherwise(context, batch);
    database.transaction(() => {
      database.resolveAction(action, offer.last_seen_obs, true, now());
      const taken = { state: 'AWAITING_OBSERVATION', offer_id: offer.offer_id } as const;
      steps.update(hop.id, { ...taken, reason: null }, now());
      if (!isWanted) addReply(context, batch, 'cancel', offer.offer_id);
    });
  }
}

function wasDecidedOtherwise({ batches }: TransferContext, batch: TransferBatch): boolean {
  const { command_id: commandId, account_id: accountId } = batch;
  return batches
    .assets(commandId, accountId)
    .some(({ localId }) => batches.wasAskedSince(commandId, accountId, localId));
}
