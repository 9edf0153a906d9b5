import type { Named } from '#shared/answers/catalogue.ts';
import type {
  CsfloatCheck,
  TradeEntry,
  TradeEntryDetail,
  TradeFlow,
  TradeLineIdentity,
  TradeListRow,
  TradeStage,
} from '#shared/answers/trades.ts';
import { type AccountCard, ownerName } from '../accounts/account-card.ts';
import type { GlyphName } from '../kit/icon.tsx';
import { formatUsd } from '../lib/money/format.ts';
import { plural } from '../lib/words/text.ts';

export type TradeItem = Named<TradeLineIdentity>;
export type TradeSide = TradeItem['side'];

type Trade = Omit<TradeListRow, 'second'>;

export const TRADE_FLOW = {
  out: { label: 'Sent', icon: 'arrow-up-right' },
  in: { label: 'Received', icon: 'arrow-down-left' },
  both: { label: 'Swap', icon: 'arrow-left-right' },
  none: null,
} as const satisfies Record<TradeFlow, { label: string; icon: GlyphName } | null>;

export const SIDE_ICON = { GIVE: TRADE_FLOW.out.icon, RECEIVE: TRADE_FLOW.in.icon } as const;

const CSFLOAT_CHECK: Readonly<Record<CsfloatCheck, string>> = {
  unmatched: 'Not matched to a CSFloat trade or a transfer between your accounts',
  'not-connected':
    "CSFloat isn't connected for this account, so a CSFloat purchase can't be checked",
  incomplete:
    "CSFloat's list of trades couldn't be fully read, so a CSFloat purchase can't be ruled out",
  'not-yet-covered': "CSFloat hasn't been checked since this trade started",
};

const CSFLOAT_TITLE = {
  'csfloat-purchase': 'CSFloat purchase',
  'csfloat-sale': 'CSFloat sale',
  'csfloat-mixed': 'CSFloat trades',
};

const TOWARDS_PEER = { 'csfloat-purchase': 'from', 'csfloat-sale': 'to', 'csfloat-mixed': 'with' };

export function tradeKey({ accountId, entryKey }: Pick<TradeEntry, 'accountId' | 'entryKey'>) {
  return `${accountId}:${entryKey}`;
}

export function itemKey({ accountId, lineKey }: TradeItem): string {
  return `${accountId}:${lineKey}`;
}

/** The name of the other side, where that is another of the trader's accounts. */
export function peerOf({ peerAccountId }: TradeEntry, accounts: readonly AccountCard[]) {
  return peerAccountId && ownerName({ accountId: peerAccountId }, accounts);
}

const GAVE = { GIVE: 'You gave', RECEIVE: 'You received' };

const SIDE_HEADING: Readonly<Record<TradeStage, Record<TradeSide, string>>> = {
  'to-be-confirmed': { GIVE: 'You give', RECEIVE: 'You receive' },
  'reversal-period': GAVE,
  finalized: GAVE,
  reversed: { GIVE: 'You gave, then got back', RECEIVE: 'You received, then gave back' },
  ended: { GIVE: 'You would have given', RECEIVE: 'You would have received' },
};

export function sideHeading(side: TradeSide, { stage }: TradeEntry): string {
  return SIDE_HEADING[stage][side];
}

/** Why a side holds nothing. */
export function emptySideText(
  side: TradeSide,
  { origin, csfloat }: Pick<TradeEntryDetail, 'origin' | 'csfloat'>,
  peer: string | null,
): string {
  const isOwn = origin === 'own-transfer' || origin === 'own-accounts';
  const where = peer ?? 'your other account';
  if (side === 'RECEIVE') {
    if (isOwn) return `Nothing comes back: the items go to ${where}.`;
    if (origin !== 'csfloat-sale') return 'Nothing comes back in this trade.';
    return csfloat.some(({ state }) => state === 'failed' || state === 'cancelled')
      ? 'Nothing comes back in Steam, and CSFloat has refunded the buyer.'
      : 'Nothing comes back in Steam: CSFloat pays you for the sale.';
  }
  if (isOwn) return `Nothing goes out: the items come from ${where}.`;
  return origin === 'csfloat-purchase'
    ? 'Nothing goes out in Steam: the purchase was paid for on CSFloat.'
    : 'Nothing goes out in this trade.';
}

interface TradeOrigin {
  title: string;
  detail: string | null;
  icon: GlyphName;
  venue?: 'csfloat';
}

/** What the trade was for. */
export function describeOrigin(
  { origin, direction, csfloatTrades, csfloatPriceCents, csfloatCheck }: Trade,
  { account, peer, itemName }: { account: string; peer: string | null; itemName: string | null },
): TradeOrigin {
  const other = peer ?? 'another of your accounts';
  switch (origin) {
    case 'csfloat-purchase':
    case 'csfloat-sale':
    case 'csfloat-mixed': {
      const parts = [
        csfloatTrades > 1 ? plural(csfloatTrades, 'item') : itemName,
        csfloatPriceCents !== null && formatUsd(csfloatPriceCents),
        peer && `${TOWARDS_PEER[origin]} ${peer}`,
      ];
      const detail = parts.filter(Boolean).join(' · ') || null;
      return { title: CSFLOAT_TITLE[origin], detail, icon: 'shopping-cart', venue: 'csfloat' };
    }
    case 'own-transfer': {
      const detail = direction === 'RECEIVED' ? `${other} → ${account}` : `${account} → ${other}`;
      return { title: 'Transfer by Kestrova', detail, icon: 'arrow-left-right' };
    }
    case 'own-accounts': {
      const detail = `With ${other} · not sent by Kestrova`;
      return { title: 'Between your accounts', detail, icon: 'users' };
    }
    case 'other':
      return { title: 'Other', detail: csfloatCheck && CSFLOAT_CHECK[csfloatCheck], icon: 'globe' };
  }
}

export function tradeTitle({ origin, direction }: Trade, peer: string | null): string {
  const who = peer ?? 'another user';
  const way = direction === 'RECEIVED' ? 'from' : 'to';
  if (origin === 'own-transfer') return `Transfer ${way} ${who}`;
  if (origin !== 'own-accounts' && origin !== 'other') return CSFLOAT_TITLE[origin];
  return direction ? `Offer ${way} ${who}` : `Trade with ${who}`;
}

export function tradeQuantity({ giveQuantity, receiveQuantity }: Trade): number {
  return giveQuantity + receiveQuantity;
}

export function quantityLine(trade: Trade): string {
  const quantity = tradeQuantity(trade);
  return quantity > 0 ? plural(quantity, 'item') : 'No items recorded';
}

/** Where a traded item is today. */
export function whereNow(
  { localId, holderAccountId, side, location, endReason }: TradeItem,
  { tradeStatus }: TradeEntry,
  accounts: readonly AccountCard[],
): { text: string; icon: GlyphName } {
  if (!localId || !holderAccountId) {
    const text =
      side === 'RECEIVE' && tradeStatus !== 'COMPLETE'
        ? 'Not yours yet: it is still with the other party'
        : 'Not matched to an item any of your accounts holds';
    return { text, icon: 'info' };
  }
  const holder = ownerName({ accountId: holderAccountId }, accounts);
  if (location === 'MAIN') return { text: `In ${holder}'s inventory`, icon: 'package' };
  if (location === 'CASKET') return { text: `In a storage unit on ${holder}`, icon: 'archive' };
  const gone = `No longer held by ${holder}`;
  if (endReason === 'traded') return { text: `${gone}: traded away`, icon: 'arrow-left-right' };
  return endReason === 'sold'
    ? { text: `${gone}: sold`, icon: 'tag' }
    : { text: gone, icon: 'info' };
}
