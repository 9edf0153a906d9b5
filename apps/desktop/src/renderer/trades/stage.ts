import type {
  CsfloatTradeMatch,
  TradeEntry,
  TradeEntryDetail,
  TradeStage,
} from '#shared/answers/trades.ts';
import type { GlyphName } from '../kit/icon.tsx';
import { formatDateTime } from '../lib/time/format.ts';
import { LISTING_STATUS, type StateTone, stateLabel, TRADE_STATUS } from '../lib/words/states.ts';
import { capitalise } from '../lib/words/text.ts';

interface StageWord {
  label: string;
  tone: StateTone;
  icon: GlyphName;
  hint: string;
}

/** In the order of the State filter. */
export const TRADE_STAGE: Readonly<Record<TradeStage, StageWord>> = {
  'to-be-confirmed': {
    label: 'To be confirmed',
    tone: 'accent',
    icon: 'hourglass',
    hint: 'Nothing has moved yet, or nothing Steam has said proves it did',
  },
  'reversal-period': {
    label: 'Reversal period',
    tone: 'warn',
    icon: 'trade-protected',
    hint: 'The trade happened, and Steam can still reverse it until its settlement date',
  },
  finalized: {
    label: 'Finalized',
    tone: 'positive',
    icon: 'check-circle',
    hint: 'Complete, and past the reversal period: Steam can no longer reverse it',
  },
  reversed: {
    label: 'Reversed',
    tone: 'negative',
    icon: 'undo',
    hint: 'Steam rolled the trade back',
  },
  ended: {
    label: "Didn't go through",
    tone: 'quiet',
    icon: 'x-circle',
    hint: 'Declined, cancelled, expired, failed or no longer listed',
  },
};

/** The stage in a word or two; the first rule that holds decides. */
export function stageBadge(trade: TradeEntry): StageWord {
  const { stage, tradeStatus, offerStatus, reversesTradeId } = trade;
  const word = TRADE_STAGE[stage];
  if (reversesTradeId && tradeStatus === 'COMPLETE') {
    const hint = 'Steam returned the items of a trade it reversed';
    return { ...word, label: 'Returned', icon: 'undo', hint };
  }
  if (stage !== 'to-be-confirmed' && stage !== 'ended') return word;
  if (hasVanished(trade)) return { ...word, label: 'No longer listed' };
  const code = tradeStatus && tradeStatus !== 'COMPLETE' ? tradeStatus : offerStatus;
  if (!code) return word;
  if (trade.isBeingCancelled)
    return { ...word, label: 'Being cancelled', tone: 'warn', icon: 'undo' };
  if (code === 'PENDING_CONFIRMATION' && trade.direction === 'SENT') {
    return { ...word, ...LISTING_STATUS[trade.toConfirm ?? 'PENDING_CONFIRMATION'] };
  }
  const { label, icon = word.icon } = stateLabel(TRADE_STATUS, code);
  return { ...word, label, icon };
}

function hasVanished({ stage, listed, tradeStatus }: TradeEntry): boolean {
  return stage === 'ended' && listed === 0 && !tradeStatus;
}

export function hadReversalPeriod({ settlesAt, acceptedAt }: TradeEntry): boolean {
  return settlesAt !== null && (!acceptedAt || Date.parse(settlesAt) > Date.parse(acceptedAt));
}

interface StateLine {
  headline: string;
  detail: string | null;
  tone: StateTone;
  icon: GlyphName;
}

type Trade = Omit<TradeEntryDetail, 'groups' | 'csfloat' | 'second'>;

function line(
  tone: StateTone,
  icon: GlyphName,
  headline: string,
  detail: string | null = null,
): StateLine {
  return { headline, detail, tone, icon };
}

function accepted({ acceptedAt }: Trade): string {
  return acceptedAt ? ` Accepted ${formatDateTime(acceptedAt)}.` : '';
}

/** Of a sale whose buyer CSFloat refunds while he can still have the item, or has it. */
export function describeUnpaid(
  trade: Pick<TradeEntryDetail, keyof TradeEntry | 'escrowUntil'> & {
    csfloat: readonly Pick<CsfloatTradeMatch, 'role' | 'state' | 'ending'>[];
  },
): StateLine | null {
  const isHeld = (trade.tradeStatus ?? trade.offerStatus) === 'ESCROW';
  if (isHeld && trade.csfloat.some(({ role }) => role === 'sale')) {
    const when = trade.escrowUntil ? `on ${formatDateTime(trade.escrowUntil)}` : 'then';
    return line(
      'negative',
      'alert-triangle',
      'Cancel this held trade on Steam: CSFloat does not pay for it',
      `CSFloat refunds the buyer before the hold ends, and Steam still hands him the item ${when}.`,
    );
  }
  const refunded = trade.csfloat.filter(
    ({ role, state }) => role === 'sale' && (state === 'failed' || state === 'cancelled'),
  );
  const isOffered = trade.offerStatus === 'ACTIVE' || trade.offerStatus === 'PENDING_CONFIRMATION';
  if (trade.stage === 'to-be-confirmed' && isOffered && refunded.length > 0) {
    const detail = 'Whoever accepts it now has the item, and nobody pays for it.';
    return line(
      'negative',
      'alert-triangle',
      'Cancel this offer: CSFloat has refunded the buyer',
      detail,
    );
  }
  if (!refunded.some(({ ending }) => ending === 'unpaid')) return null;
  const detail =
    trade.stage === 'reversal-period'
      ? `CSFloat has refunded him. Steam can still reverse this trade until ${formatDateTime(trade.settlesAt)}.`
      : 'CSFloat has refunded him, and Steam can no longer reverse this trade.';
  return line(
    'negative',
    'alert-triangle',
    'The buyer has the item, and nobody pays for it',
    detail,
  );
}

/** How far the trade has come, in a sentence. `other` names the other side. */
export function describeTradeState(trade: Trade, other: string): StateLine {
  switch (trade.stage) {
    case 'reversal-period':
      return line(
        'warn',
        'trade-protected',
        `In the reversal period until ${formatDateTime(trade.settlesAt)}`,
        `Steam can still reverse this trade until then.${accepted(trade)}`,
      );
    case 'finalized':
      return describeFinalized(trade);
    case 'reversed':
      return describeReversed(trade);
    case 'to-be-confirmed':
    case 'ended':
      return describeOpenOrEnded(trade, other);
  }
}

function describeFinalized(trade: Trade): StateLine {
  if (trade.reversesTradeId) {
    const detail = `Steam returned the items of trade ${trade.reversesTradeId} after reversing it.`;
    return line('quiet', 'undo', 'Return of a reversed trade', detail);
  }
  const [headline, detail] = hadReversalPeriod(trade)
    ? [
        `Finalized ${formatDateTime(trade.settlesAt)}`,
        `The reversal period is over: Steam can no longer reverse this trade.${accepted(trade)}`,
      ]
    : [
        `Completed ${formatDateTime(trade.acceptedAt ?? trade.sortAt)}`,
        "Steam's trade history shows the items moved.",
      ];
  return line('positive', 'check-circle', headline, detail);
}

function describeReversed({ tradeStatus, reversedByTradeId }: Trade): StateLine {
  if (tradeStatus !== 'REVERSED') {
    return line(
      'negative',
      'undo',
      'Steam reversed this trade',
      'Items that moved were moved back.',
    );
  }
  const carrier = reversedByTradeId ? `trade ${reversedByTradeId}` : 'a separate trade';
  const headline = 'Steam reversed this trade in its reversal period';
  return line('negative', 'undo', headline, `The items went back in ${carrier}.`);
}

/** What the history says of the trade goes before what the offer says of itself. */
function describeOpenOrEnded(trade: Trade, other: string): StateLine {
  if (trade.tradeStatus === 'COMPLETE' && trade.origin === 'own-transfer') {
    const headline = 'Complete on Steam. Waiting for both inventories to show the items';
    return line('accent', 'hourglass', headline);
  }
  switch (trade.tradeStatus) {
    case 'PENDING': {
      const detail = `As of ${formatDateTime(trade.sortAt)}, Steam had not finished it.`;
      return line('accent', 'hourglass', 'Steam is still processing this trade', detail);
    }
    case 'ESCROW':
      return heldBySteam(trade);
    case 'FAILED':
      return line('negative', 'x-circle', 'Steam reports this trade failed');
    case 'UNKNOWN':
      return unrecognised(trade.rawTradeStatus);
  }
  if (hasVanished(trade)) {
    const headline = "Steam no longer lists this offer; its outcome wasn't observed";
    return line('warn', 'alert-circle', headline);
  }
  return describeOffer(trade, other);
}

function describeOffer(trade: Trade, other: string): StateLine {
  const sent = trade.direction === 'SENT';
  const they = capitalise(other);
  switch (trade.offerStatus) {
    case 'ACTIVE':
      if (trade.isBeingCancelled) {
        return line('warn', 'undo', 'Being cancelled; Steam has yet to do so');
      }
      return line(
        'accent',
        'hourglass',
        sent
          ? `Waiting for ${other} to accept`
          : 'Waiting for you to accept or decline it in Steam',
        trade.expiresAt && `Expires ${formatDateTime(trade.expiresAt)}.`,
      );
    case 'PENDING_CONFIRMATION':
      if (!sent) return line('accent', 'hourglass', `Waiting for ${other} to confirm it`);
      return describeUnconfirmed(trade.toConfirm ?? 'PENDING_CONFIRMATION');
    case 'ACCEPTED':
      return line(
        'accent',
        'hourglass',
        "Accepted. Waiting for Steam's trade history to show it",
        `An accepted offer is not a delivery until the history lists the trade.${accepted(trade)}`,
      );
    case 'ESCROW':
      return heldBySteam(trade);
    case 'DECLINED':
      return line('quiet', 'ban', `${sent ? they : 'You'} declined it`);
    case 'CANCELLED':
      return line(
        'quiet',
        'x-circle',
        sent ? 'Cancelled before it was accepted' : `${they} cancelled it`,
      );
    case 'CANCELLED_BY_SECOND_FACTOR':
      return line(
        'quiet',
        'x-circle',
        'Cancelled because its confirmation was declined or timed out',
      );
    case 'EXPIRED':
      return line('quiet', 'clock', 'Expired before it was accepted');
    case 'INVALID_ITEMS':
      return line(
        'warn',
        'alert-circle',
        'Steam ended it because an item in it was no longer available',
      );
    case 'INVALID':
      return line('warn', 'alert-circle', 'Steam marked this offer invalid');
    case 'COUNTERED':
      return line(
        'quiet',
        'arrow-left-right',
        `${sent ? they : 'You'} replied with a counter-offer`,
      );
    default:
      return unrecognised(trade.rawOfferState);
  }
}

function describeUnconfirmed(toConfirm: NonNullable<Trade['toConfirm']>): StateLine {
  const { tone, icon } = LISTING_STATUS[toConfirm];
  const stays = 'Nothing leaves the account until you do.';
  const goes = 'Confirmed, it would still go out.';
  switch (toConfirm) {
    case 'PENDING_CONFIRMATION':
      return line(tone, icon, 'Waiting for you to confirm on the Steam mobile app', stays);
    case 'CONFIRM_BY_EMAIL':
      return line(tone, icon, 'Waiting for you to open the link that Steam e-mailed you', stays);
    case 'TO_DECLINE':
      return line(tone, icon, 'Being cancelled; decline it in the Steam mobile app', goes);
    case 'TO_IGNORE_BY_EMAIL':
      return line(tone, icon, 'Being cancelled; ignore the link that Steam e-mailed you', goes);
  }
}

function heldBySteam({ escrowUntil }: Trade): StateLine {
  const detail = escrowUntil && `They are released ${formatDateTime(escrowUntil)}.`;
  return line('accent', 'lock', 'Accepted. Steam is holding the items', detail);
}

function unrecognised(code: number | null): StateLine {
  return line(
    'warn',
    'alert-circle',
    `Steam reported a state this app doesn't recognise${code === null ? '' : ` (code ${code})`}`,
    'It stays under Current until Steam reports something this app can read.',
  );
}
