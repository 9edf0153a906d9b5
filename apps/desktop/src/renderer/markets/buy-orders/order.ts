import type { NamedBuyOrder } from '#shared/answers/named.ts';
import type { MutationAnswer } from '#shared/venues/mutation.ts';
import type { GlyphName } from '../../kit/icon.tsx';
import type { Tone } from '../../kit/marks.tsx';
import { formatAmount } from '../../lib/money/format.ts';
import { formatRelative } from '../../lib/time/format.ts';
import { humanize } from '../../lib/words/text.ts';

export type BuyOrderBookRow = NamedBuyOrder;

/** The read that settles an order's fate. */
const VENUE_READ = { STEAM: 'market read', CSFLOAT: 'CSFloat read' } as const;

const NOT_FOUND_OPEN =
  'Steam did not find it open. It may just have filled; the next market read will say.';

const CANCEL_FAILURE: ReadonlyMap<string, string> = new Map([
  ['superseded', 'Replaced by a later cancel.'],
  [
    'complete-observation-proved-not-applied',
    'A market read after it still showed the order open, so nothing was cancelled.',
  ],
  ['unknown-or-completed-order', NOT_FOUND_OPEN],
  ['unknown-or-filled-order', NOT_FOUND_OPEN],
]);

export function buyOrderKey({ accountId, venue, buyOrderId }: BuyOrderBookRow): string {
  return `${accountId}:${venue}:${buyOrderId}`;
}

/** An order on CSFloat may ask for whatever fits an expression, and then names no item. */
export function buyOrderName({ hashName, constraints, buyOrderId }: BuyOrderBookRow): string {
  return hashName || constraints || `Order ${buyOrderId}`;
}

/** A reason comes as a sentence or as a code. */
export function cancelFailureText(reason: string): string {
  const text = reason.trim();
  if (!/\s/.test(text)) return CANCEL_FAILURE.get(text) ?? `${humanize(text)}.`;
  return /[.!?]$/.test(text) ? text : `${text}.`;
}

export interface BuyOrderStatus {
  label: string;
  tone: Tone;
  icon: GlyphName;
  detail: string | null;
  canCancel: boolean;
  canEdit: boolean;
}

export function buyOrderStatus(row: BuyOrderBookRow, now = Date.now()): BuyOrderStatus {
  const { cancelSentAt, editPending, cancelFailure, editFailure } = row;
  const read = VENUE_READ[row.venue];
  const waiting = { tone: 'warn', canCancel: false, canEdit: false } as const;
  if (cancelSentAt) {
    const detail = `Sent ${formatRelative(cancelSentAt, now)}. It leaves this list once a ${read} shows it gone.`;
    return { ...waiting, label: 'Cancelling', icon: 'hourglass', detail };
  }
  if (editPending) {
    const { sentAt, priceCents, quantity, filters } = editPending;
    const terms = `${formatAmount(priceCents, row.currency)} each, ${quantity.toLocaleString()} wanted${filters ? ', with new filters' : ''}`;
    const detail = `Asked ${formatRelative(sentAt, now)} for ${terms}. The terms shown stay until a ${read} shows the new ones.`;
    return { ...waiting, label: 'Changing', icon: 'pencil', detail };
  }
  const standing = { canCancel: true, canEdit: row.venue === 'CSFLOAT' && row.editable };
  const failure = cancelFailure || editFailure;
  if (failure) {
    const label = cancelFailure ? 'Cancel failed' : 'Change failed';
    const detail = cancelFailureText(failure);
    return { ...standing, label, tone: 'negative', icon: 'alert-triangle', detail };
  }
  return (row.purchased ?? 0) > 0
    ? { ...standing, label: 'Part filled', tone: 'accent', icon: 'shopping-cart', detail: null }
    : { ...standing, label: 'Open', tone: 'positive', icon: 'circle-dot', detail: null };
}

/** What an operation tells the page. */
export interface BuyOrderReport {
  tone: 'success' | 'unknown' | 'error' | 'info';
  title: string | null;
  detail: string;
}

function cancelling(name: string, how: string, venue: BuyOrderBookRow['venue']): BuyOrderReport {
  return {
    tone: 'success',
    title: `Cancelling ${name}`,
    detail: `${how}; the work panel shows how far it has got. The order stays listed until a ${VENUE_READ[venue]} shows it gone, and what it has already bought stays bought.`,
  };
}

/** What Steam answered to a cancel. */
export function describeOutcome(outcome: MutationAnswer, name: string): BuyOrderReport {
  switch (outcome.kind) {
    case 'DEFINITIVELY_REJECTED':
      return {
        tone: 'error',
        title: `Steam refused to cancel ${name}`,
        detail: outcome.reason ? cancelFailureText(outcome.reason) : 'No reason was given.',
      };
    case 'AMBIGUOUS':
      return {
        tone: 'unknown',
        title: `Not yet known whether ${name} was cancelled`,
        detail:
          'Steam did not answer clearly. The next market read shows whether the order is still open, and the work panel says which; if it is, the cancel is sent again.',
      };
    case 'SUBMITTED':
      return cancelling(name, 'Sent', 'STEAM');
  }
}

/** What the engine has taken on for CSFloat. A "refilter" is an edit that replaces the filters. */
export function describeAdmission(
  kind: 'cancel' | 'edit' | 'refilter',
  name: string,
): BuyOrderReport {
  if (kind === 'cancel') return cancelling(name, 'Queued', 'CSFLOAT');
  const filters = kind === 'edit' ? "order's own constraints carried through" : 'new filters';
  return {
    tone: 'success',
    title: `Changing ${name}`,
    detail: `Queued, with the ${filters}; the work panel shows how far it has got. The terms shown stay until a CSFloat read shows the new ones.`,
  };
}
