import { later } from '#engine/db/instants.ts';
import { hasEnded, type SteamListingRow } from '#engine/db/orders/orders.ts';
import {
  listingWorkErrors,
  PRICE_EDIT_DEADLINE_MS,
  type PriceChangeParams,
} from '#engine/db/orders/price-changes.ts';
import type { StepRow } from '#engine/db/work/steps.ts';
import { isTimeYet } from '#shared/instants.ts';
import type { CommandContext } from '../context.ts';
import { isDue } from '../stages/resends.ts';
import type { StageRound, Turn } from '../stages/round.ts';
import { sendToMarket } from '../stages/sends.ts';
import { isPriceOnPhone } from './withdrawals.ts';

const LONGEST_HOLD_MS = 10 * 60_000;

/** Does what can be done now for an EDIT_PRICE hop. The caller holds the account's lock. */
export async function advancePriceEdit(
  context: CommandContext,
  round: StageRound,
  turn: Turn,
): Promise<void> {
  const { database, orders, steps, withdrawals, now } = context;
  const { hop, action } = turn;
  if (action.state !== 'READY') {
    round.inFlight += 1;
    return withdrawIfDue(context, hop.id);
  }
  if (!isDue(context, action)) return;
  const { listingId } = database.actionParams<PriceChangeParams>(action);
  const listingNow = () => orders.steamListing(hop.account_id, listingId);
  const listing = listingNow();
  if (listing !== undefined) {
    if (hasEnded(listing)) return steps.refuse(action.id, listingWorkErrors.leftMarket, now());
    // Whether a listing that is gone was sold or taken off, the history has yet to tell.
    if (listing.gone_obs !== null || waitsForHold(context, hop, listing)) return;
    const refusal = refreeze(context, turn, listing);
    if (refusal !== null) return steps.refuse(action.id, refusal, now());
  }

  await sendToMarket(context, round, { ...turn, action: database.action(action.id) ?? action });
  void withdrawals.sendOwedDiscards(hop.account_id);
  if (database.action(action.id)?.state === 'READY') waitsForHold(context, hop, listingNow());
  await withdrawIfDue(context, hop.id);
}

function waitsForHold(
  context: CommandContext,
  hop: StepRow,
  listing: SteamListingRow | undefined,
): boolean {
  const readyAt = listing?.reprice_ready_at;
  // Nothing tells when Steam's cooldown began, only that it takes minutes.
  const since = readyAt == null ? null : later(readyAt, -LONGEST_HOLD_MS);
  if (readyAt == null || since === null || isTimeYet(since, LONGEST_HOLD_MS, context.now())) {
    return false;
  }
  wakeAt(context, hop, readyAt);
  return true;
}

/** Lets the change start from the price that the listing has now. Answers why it must not be sent. */
function refreeze(
  { database, steps, now }: CommandContext,
  { hop, action }: Turn,
  { price_cents: priceCents }: SteamListingRow,
): string | null {
  const asked = database.actionParams<PriceChangeParams>(action);
  const { listingId, fromPriceCents } = asked;
  if (priceCents === null || priceCents === fromPriceCents) return null;
  const listed = `The listing of item ${hop.local_id}`;
  if (priceCents === asked.priceReceiveCents) return `${listed} is already at that price`;
  if (database.command(hop.command_id)?.authority === 'STRATEGY') {
    return `${listed} moved from ${fromPriceCents} to ${priceCents} cents before this automated price change was sent, so nothing was sent; the strategy asks again against the new price`;
  }
  const params = { ...asked, fromPriceCents: priceCents };
  const payload = { stepId: hop.id, listingId, admittedAt: fromPriceCents, sentAt: priceCents };
  database.transaction(() => {
    database.setActionParams(action.id, params);
    steps.update(hop.id, { params_json: JSON.stringify(params) }, now());
    database.addEvent(hop.account_id, 'price-change-refrozen', payload, now());
  });
  return null;
}

async function withdrawIfDue(context: CommandContext, hopId: string): Promise<void> {
  const { steps, withdrawals, work } = context;
  const now = context.now();
  const hop = steps.step(hopId);
  const change = hop && work.actionOf(hop);
  if (hop === undefined || !isPriceOnPhone(change)) return;
  const latest = later(now, PRICE_EDIT_DEADLINE_MS);
  // After the clock was set back, the time begins anew.
  const deadline = hop.deadline_at !== null && hop.deadline_at < latest ? hop.deadline_at : latest;
  if (hop.deadline_at !== deadline) steps.update(hopId, { deadline_at: deadline }, now);
  if (deadline > now) wakeAt(context, hop, deadline);
  else await withdrawals.withdrawOverdue(change);
}

function wakeAt(context: CommandContext, hop: StepRow, at: string): void {
  context.wakeAt({ commandId: hop.command_id, accountId: hop.account_id }, Date.parse(at));
}
