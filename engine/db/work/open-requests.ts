import type { RecordConnection } from '#engine/db/connection.ts';
import { type ActionRow, inFlightActions, isUnresolved } from './actions.ts';
import { takenMeanwhile } from './enqueue.ts';
import { actionParams } from './goals.ts';
import { step } from './steps.ts';
import { isActionUnsent } from './unsent.ts';

/**
 * The request that may have put an item on the Steam market, as long as nobody knows whether it has:
 * Steam has yet to answer it, or to show what came of it.
 */
export function openListingRequest(
  record: RecordConnection,
  accountId: string,
  localId: string,
): ActionRow | undefined {
  return inFlightActions(record, accountId, `item:${localId}`).find(
    (sent) =>
      sent.kind === 'CREATE_SELL_LISTING' && isUnresolved(sent) && !isActionUnsent(record, sent),
  );
}

/**
 * Whether a price corrects that of a listing which may have been made. It is taken on, and waits until
 * that is known.
 */
export function correctsOpenRequest(
  record: RecordConnection,
  member: { accountId: string; localId: string; priceReceiveCents?: number },
): boolean {
  const request = openListingRequest(record, member.accountId, member.localId);
  const hop = request && step(record, request.step_id ?? '');
  if (request === undefined || hop === undefined) return false;
  const asked = actionParams<{ priceReceiveCents: number }>(record, request);
  // Whoever asks again at the same price corrects nothing, unless another price came between.
  return (
    asked.priceReceiveCents !== member.priceReceiveCents ||
    takenMeanwhile(record, hop.command_id, member) === 'replaced'
  );
}
