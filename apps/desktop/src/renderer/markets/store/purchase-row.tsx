/*
 * Renders one store purchase as a list item: a badge for its state, a line of what was bought, any
 * transaction id and error, and the buttons that the state allows. It holds no state of its own.
 * Presses go out through the two callbacks, and the row changes when a new record is passed in.
 */
import type { StorePurchaseRecord, StorePurchaseState } from '#shared/answers/store.ts';
import { Button } from '../../kit/button.tsx';
import { StatusBadge, type Tone } from '../../kit/marks.tsx';
import { formatAmount } from '../../lib/money/format.ts';
import { formatDateTime } from '../../lib/time/format.ts';

/**
 * Typed as a full Record, so a state added to the union does not compile until it has a label and
 * tone here.
 */
const STATE_LABEL: Record<StorePurchaseState, { label: string; tone: Tone }> = {
  ADMITTED: { label: 'Admitted, sending to Steam', tone: 'connecting' },
  INITIALISING: { label: 'Sending to Steam', tone: 'connecting' },
  AWAITING_APPROVAL: { label: 'Approve in the Steam checkout window', tone: 'accent' },
  FINALISING: { label: 'Approved, asking Steam to deliver', tone: 'connecting' },
  AWAITING_OBSERVATION: { label: 'Waiting for the inventory to show it', tone: 'connecting' },
  COMPLETED: { label: 'Delivered', tone: 'success' },
  REJECTED: { label: 'Refused', tone: 'error' },
  CANCELLING: { label: 'Cancelling', tone: 'connecting' },
  CANCELLED: { label: 'Cancelled', tone: 'neutral' },
  UNRESOLVED: { label: 'Needs attention', tone: 'warn' },
};

const CONTINUABLE: StorePurchaseState[] = ['AWAITING_APPROVAL', 'UNRESOLVED'];
/**
 * Builds on the list above, so a purchase that can be continued can also be cancelled.
 * INITIALISING, FINALISING and CANCELLING are in neither list, so those rows show no button.
 */
const CANCELLABLE: StorePurchaseState[] = [...CONTINUABLE, 'ADMITTED', 'AWAITING_OBSERVATION'];

interface PurchaseRowProps {
  purchase: StorePurchaseRecord;
  busy: boolean;
  onCancel(): void;
  onContinue(): void;
}

export function PurchaseRow({ purchase, busy, onCancel, onContinue }: PurchaseRowProps) {
  const { state, txnId, error } = purchase;
  return (
    <li className="store-purchase">
      <div>
        <StatusBadge {...STATE_LABEL[state]} />
        <div className="store-bought">{describe(purchase)}</div>
        {txnId && <div className="hint">Transaction {txnId}</div>}
        {error && (
          <div className="hint" role="alert">
            {error}
          </div>
        )}
      </div>
      {CANCELLABLE.includes(state) && (
        <Button size="sm" disabled={busy} onClick={onCancel}>
          Cancel
        </Button>
      )}
      {CONTINUABLE.includes(state) && (
        <Button size="sm" disabled={busy} onClick={onContinue}>
          Continue
        </Button>
      )}
    </li>
  );
}

/**
 * Two units with one observed read "2 × key (1 seen)"; with none observed the bracket is left out.
 * The total is the one stored on the record, not a sum over the lines.
 */
function describe({ lines, requestedTotalCents, currency, createdAt }: StorePurchaseRecord) {
  const bought = lines.map(({ quantity, entryKey, observedQuantity }) => {
    const seen = observedQuantity > 0 ? ` (${observedQuantity} seen)` : '';
    return `${quantity} × ${entryKey}${seen}`;
  });
  const total = formatAmount(requestedTotalCents, currency);
  return `${bought.join(', ')} · ${total} · ${formatDateTime(createdAt)}`;
}
