import type { RecordConnection } from '#engine/db/connection.ts';
import { latestObservation, type ObservationRow } from '#engine/db/reads/observations.ts';
import { type ActionRow, actionOfHop } from '#engine/db/work/actions.ts';
import { latestAttempt } from '#engine/db/work/attempts.ts';
import { actionAnsweredAt, mayShowChange, wouldShowChange } from '#engine/db/work/evidence.ts';
import type { StepRow } from '#engine/db/work/steps.ts';
import { type StoreLineRow, setObservedQuantity } from '#engine/db/work/store-lines.ts';
import type { StorePurchaseState } from '#shared/answers/store.ts';
import { namedItemsSeen, newUnits } from './deliveries.ts';
import { endCancelled, endCompleted, rejectPurchase } from './endings.ts';
import { openPurchases, type StorePurchaseRow, storePurchase } from './purchases.ts';

const NEVER_ANSWERED =
  'Steam never answered the purchase request, and the inventory and wallet observed afterwards show nothing bought';

/** What of a purchase went out to Steam. */
type Sent = Record<'init' | 'finalize' | 'cancel', ActionRow | undefined>;

function sentOf(record: RecordConnection, { init, finalize, cancel }: StorePurchaseRow): Sent {
  const sent = (hop: StepRow | undefined) => {
    const action = hop && actionOfHop(record, hop);
    return action && latestAttempt(record, action.id) ? action : undefined;
  };
  return { init: sent(init), finalize: sent(finalize), cancel: sent(cancel) };
}

/** Since when walks can tell what became of each of the account's open purchases. */
export function proofsAwaitedSince(record: RecordConnection, accountId: string): string[] {
  return openPurchases(record, accountId).flatMap((purchase) => {
    const { init, finalize, cancel } = sentOf(record, purchase);
    // A finalize may follow a cancel that Steam refused.
    const steps = purchase.txnId === null ? [init] : [finalize, cancel];
    const asked = steps.filter((action) => action !== undefined);
    if (asked.some((action) => action.state === 'RUNNING')) return [];
    return asked
      .map((action) => actionAnsweredAt(record, action))
      .sort()
      .slice(-1);
  });
}

/** Ends the account's purchases that its latest walks explain. Answers where each open one stands now. */
export function reconcilePurchases(
  record: RecordConnection,
  accountId: string,
  now: string,
): StorePurchaseState[] {
  const whole = (surface: string) => {
    const latest = latestObservation(record, accountId, surface);
    return latest?.complete === 1 && latest.error === null ? latest : undefined;
  };
  return openPurchases(record, accountId).map((purchase) => {
    judge(record, purchase, whole('gc-inventory'), whole('steam-wallet'), now);
    return (storePurchase(record, purchase.id) ?? purchase).state;
  });
}

function judge(
  record: RecordConnection,
  purchase: StorePurchaseRow,
  inventory: ObservationRow | undefined,
  wallet: ObservationRow | undefined,
  now: string,
): void {
  const { state, txnId } = purchase;
  if (state === 'ADMITTED' || state === 'FINALISING') return;
  const sent = sentOf(record, purchase);
  // Steam charges for nothing that was not finalized, also when it refuses to cancel it. Items like
  // those asked for then came from elsewhere.
  const isAbandoned = purchase.cancel?.state === 'STOPPED' && sent.finalize === undefined;
  if (state === 'AWAITING_APPROVAL' && !isAbandoned) return;
  // Its answer is on the way, and must not find the purchase ended.
  if (Object.values(sent).some((action) => action?.state === 'RUNNING')) return;

  const deliveredBy = sent.finalize && deliveryProof(record, purchase, sent.finalize, inventory);
  if (deliveredBy !== undefined) {
    endCompleted(record, purchase, deliveredBy, now);
    return;
  }
  if (!inventory || !wallet) return;
  const isWalkedAfter = (action: ActionRow | undefined) =>
    action !== undefined &&
    [inventory, wallet].every((walk) => wouldShowChange(record, action, walk));

  if (isWalkedAfter(sent.cancel)) {
    // A cancel that waits to be sent again has only its refusal behind it.
    const isCancelled = state === 'CANCELLING' && sent.cancel?.state === 'AWAITING_OBSERVATION';
    if (isCancelled || isAbandoned) endCancelled(record, purchase, inventory.id, now);
  } else if (state === 'AWAITING_OBSERVATION' && txnId === null && isWalkedAfter(sent.init)) {
    rejectPurchase(record, purchase, NEVER_ANSWERED, now, inventory.id);
  }
}

/** The observation that shows every line delivered: by the items Steam named, or by counting. */
function deliveryProof(
  record: RecordConnection,
  purchase: StorePurchaseRow,
  finalize: ActionRow,
  inventory: ObservationRow | undefined,
): number | undefined {
  const named = namedItemsSeen(record, purchase, finalize);
  const namedUnits = (line: StoreLineRow) =>
    named.filter(({ defIndex }) => defIndex === line.def_index).length;
  if (purchase.lines.every((line) => namedUnits(line) >= line.quantity)) {
    return Math.max(...named.map(({ observationId }) => observationId));
  }
  const canCount = inventory && mayShowChange(record, finalize, inventory);
  let isWhole = true;
  for (const line of purchase.lines) {
    const units = canCount ? newUnits(record, purchase, line) : namedUnits(line);
    const observed = Math.min(units, line.quantity);
    if (observed !== line.observed_quantity) {
      setObservedQuantity(record, line.step_id, line.line_index, observed);
    }
    isWhole &&= observed === line.quantity;
  }
  return isWhole ? inventory?.id : undefined;
}
