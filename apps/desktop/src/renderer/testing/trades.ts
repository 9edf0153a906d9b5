import type { Named } from '#shared/answers/catalogue.ts';
import type { NamedTradeDetail } from '#shared/answers/named.ts';
import type { LedgerPageRow, OrderRow } from '#shared/answers/records.ts';
import type { TradeLineIdentity } from '#shared/answers/trades.ts';
import { grouped } from '../lib/grouped.ts';
import { pageOf } from './holdings.ts';
import type { StandInAnswers } from './stand-in.ts';
import { minutesAgo, named } from './work.ts';

const PAGE = 100;
const NAMES = ['AK-47 | Redline', 'AWP | Asiimov', 'M4A1-S | Hyper Beast'];

function itemOf(index: number) {
  const name = `${NAMES[index % NAMES.length]} (Field-Tested)`;
  const kind = { defIndex: 7, paintIndex: 282, quality: 4, paintWear: 0.2 + index / 1e4 };
  return { identitySource: 'holding' as const, hashName: name, ...kind, ...named(name) };
}

/** An offer of one item that north_desk sent to a stranger, who took it long ago. */
export function trade(id: number, changes: Partial<NamedTradeDetail> = {}): NamedTradeDetail {
  const at = minutesAgo(id * 47);
  return {
    accountId: 'north_desk',
    entryKey: `offer:${id}`,
    canonicalKey: `offer:${id}`,
    offerId: String(id),
    tradeId: `7${id}`,
    direction: 'SENT',
    offerStatus: 'ACCEPTED',
    tradeStatus: 'COMPLETE',
    counterpartySteamId64: '76561198011223344',
    peerAccountId: null,
    phase: 'past',
    stage: 'finalized',
    originClass: 'other',
    flow: 'out',
    listed: 1,
    sortAt: at,
    createdAt: at,
    acceptedAt: at,
    settlesAt: null,
    reversesTradeId: null,
    transferState: null,
    giveQuantity: 1,
    receiveQuantity: 0,
    origin: 'other',
    csfloatCheck: 'unmatched',
    csfloatTrades: 0,
    csfloatPriceCents: null,
    transferCommandId: null,
    second: null,
    message: null,
    rawOfferState: 3,
    confirmationMethod: null,
    expiresAt: null,
    escrowUntil: null,
    offerUpdatedAt: at,
    rawTradeStatus: 3,
    initiatedAt: at,
    tradeUpdatedAt: null,
    settledAt: null,
    reversedByTradeId: null,
    firstSeenAt: at,
    lastSeenAt: at,
    lineSource: 'trade',
    tradeProtectedUntil: null,
    transfer: null,
    csfloat: [],
    coverage: [],
    timeline: [{ at, source: 'offer', raw: 3, status: 'ACCEPTED' }],
    groups: [],
    groupsTruncated: false,
    ...itemOf(0),
    ...changes,
  };
}

function linesOf(entry: NamedTradeDetail, side: 'GIVE' | 'RECEIVE'): Named<TradeLineIdentity>[] {
  const length = side === 'GIVE' ? entry.giveQuantity : entry.receiveQuantity;
  return Array.from({ length }, (_, index) => ({
    accountId: entry.accountId,
    lineKey: `${entry.tradeId ?? entry.offerId}:${side}:${index}`,
    side,
    assetId: String(38_201_144_000 + index),
    newAssetId: null,
    classId: '310776560',
    instanceId: '0',
    quantity: 1,
    missing: entry.stage === 'ended' ? 1 : 0,
    localId: `item-${index}`,
    holderAccountId: entry.peerAccountId ?? entry.accountId,
    location: entry.peerAccountId || side === 'RECEIVE' ? 'MAIN' : 'MISSING',
    casketId: null,
    endReason: 'traded',
    tradeProtectedUntil: entry.settlesAt,
    tradableAfter: null,
    paintSeed: 661,
    csfloatTradeId: entry.csfloatTrades > 0 ? '900' : null,
    csfloatPriceCents: entry.csfloatPriceCents,
    groupKey: itemOf(index).name,
    ...itemOf(index),
  }));
}

function withGroups(entry: NamedTradeDetail): NamedTradeDetail {
  const lines = [...linesOf(entry, 'GIVE'), ...linesOf(entry, 'RECEIVE')];
  const groups = grouped(lines, ({ side, groupKey }) => side + groupKey).flatMap(([, copies]) =>
    copies.slice(0, 1).map((first) => ({
      ...first,
      quantity: copies.length,
      lines: copies.length,
      minWear: first.paintWear,
      maxWear: copies.at(-1)?.paintWear ?? null,
    })),
  );
  return { ...entry, groups };
}

/** What a shell answers about these trades. */
export function engineTrading(trades: NamedTradeDetail[]): StandInAnswers {
  const find = (entryKey: string) => trades.find((entry) => entry.entryKey === entryKey);
  return {
    'trades.summary': () => ({
      counts: trades.map(({ phase, stage, originClass, flow }) => ({
        phase,
        stage,
        origin: originClass,
        flow,
        count: 1,
      })),
    }),
    'trades.list': ({ stage, origin, flow, cursor }) =>
      pageOf(
        trades
          .filter(
            (entry) =>
              entry.stage === (stage ?? entry.stage) &&
              entry.originClass === (origin ?? entry.originClass) &&
              [flow ?? entry.flow, 'both'].includes(entry.flow),
          )
          .map((entry) => ({ ...entry, second: null })),
        PAGE,
        cursor,
      ),
    'trades.entry': ({ entryKey }) => {
      const entry = find(entryKey);
      return entry ? withGroups(entry) : null;
    },
    'trades.items': ({ entryKey, side, groupKey, cursor }) => {
      const entry = find(entryKey);
      if (!entry) throw new Error('That trade is no longer recorded');
      const lines = linesOf(entry, side).filter((line) => !groupKey || line.groupKey === groupKey);
      return pageOf(lines, PAGE, cursor);
    },
  };
}

/** A transfer of 16 items, a CSFloat purchase, a swap that waits, and one that was declined. */
export function someTrades(): NamedTradeDetail[] {
  const protectedNow = { stage: 'reversal-period', settlesAt: minutesAgo(-9000) } as const;
  const open = { tradeId: null, tradeStatus: null, acceptedAt: null };
  return [
    trade(1, {
      ...protectedNow,
      origin: 'own-transfer',
      originClass: 'transfers',
      peerAccountId: 'pier_nine',
      giveQuantity: 16,
    }),
    trade(2, {
      ...protectedNow,
      origin: 'csfloat-purchase',
      originClass: 'marketplace',
      direction: 'RECEIVED',
      flow: 'in',
      giveQuantity: 0,
      receiveQuantity: 1,
      csfloatTrades: 1,
      csfloatPriceCents: 3871,
    }),
    trade(3, {
      ...open,
      stage: 'to-be-confirmed',
      offerStatus: 'ACTIVE',
      direction: 'RECEIVED',
      flow: 'both',
      giveQuantity: 2,
      receiveQuantity: 3,
      message: '<b>hi</b>',
    }),
    trade(4, { ...open, stage: 'ended', offerStatus: 'DECLINED' }),
  ];
}

/** An open Steam listing. */
export function order(orderId: string, changes: Partial<OrderRow> = {}): OrderRow {
  const price = { priceCents: 1000, currency: 1 };
  const listing = { venue: 'steam', side: 'SELL', state: 'OPEN' } as const;
  return {
    accountId: 'north_desk',
    orderId,
    hashName: 'Fracture Case',
    openedAt: minutesAgo(90),
    ...price,
    ...listing,
    ...changes,
  };
}

/** A sale on the market. */
export function ledgerEvent(
  sourceKey: string,
  changes: Partial<LedgerPageRow> = {},
): LedgerPageRow {
  return {
    accountId: 'north_desk',
    sourceKey,
    kind: 'MARKET_SALE',
    occurredAt: minutesAgo(30),
    quantity: 1,
    amountCents: 500,
    feeCents: null,
    currency: 1,
    amountBasis: 'EVIDENCED',
    orderId: null,
    tradeId: null,
    listingId: null,
    correctsSourceKey: null,
    ...changes,
  };
}

/** What a shell answers that has these records on file, and no more of them than their rows. */
export function engineRecording(orders: OrderRow[], ledger: LedgerPageRow[] = []): StandInAnswers {
  return {
    'orders.page': ({ filter, cursor }) =>
      pageOf(
        orders.filter(
          ({ orderId, state }) =>
            orderId === (filter?.search ?? orderId) && state === (filter?.state ?? state),
        ),
        PAGE,
        cursor,
      ),
    'orders.detail': () => null,
    'history.page': () => pageOf([], PAGE),
    'trades.page': () => pageOf([], PAGE),
    'ledger.page': ({ cursor }) => pageOf(ledger, PAGE, cursor),
    'ledger.detail': ({ id }) => ledger.find(({ sourceKey }) => sourceKey === id) ?? null,
  };
}
