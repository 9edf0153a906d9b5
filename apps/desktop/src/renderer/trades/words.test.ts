import { expect, test } from 'vitest';
import type { NamedTradeDetail } from '#shared/answers/named.ts';
import type { TradeFlow } from '#shared/answers/trades.ts';
import { factsText } from '../kit/record/facts.tsx';
import { trade } from '../testing/trades.ts';
import { tradeFacts } from './facts.ts';
import { countOf, offeredChoices } from './filters.ts';
import { describeTradeState, describeUnpaid, stageBadge } from './stage.ts';
import { describeOrigin, type TradeItem, tradeTitle, whereNow } from './words.ts';

type Changes = Partial<NamedTradeDetail>;

const [JUNE_1, JUNE_8] = ['2026-06-01T12:00:00Z', '2026-06-08T12:00:00Z'];
const OPEN: Changes = { stage: 'to-be-confirmed', tradeStatus: null };
const ENDED: Changes = { stage: 'ended', tradeStatus: null };

test.each<[Changes, string, string | RegExp]>([
  [{ ...ENDED, tradeStatus: 'FAILED' }, 'Failed, quiet', 'Steam reports this trade failed'],
  [{ reversesTradeId: '9' }, 'Returned, positive', 'Return of a reversed trade'],
  [{ acceptedAt: JUNE_1, settlesAt: JUNE_8 }, 'Finalized, positive', /^Finalized .*2026/],
  [{ acceptedAt: JUNE_1, settlesAt: JUNE_1 }, 'Finalized, positive', /^Completed .*2026/],
  [
    { stage: 'reversed', tradeStatus: 'REVERSED' },
    'Reversed, negative',
    'Steam reversed this trade in its reversal period',
  ],
  [
    { ...ENDED, offerStatus: 'ACTIVE', listed: 0 },
    'No longer listed, quiet',
    "Steam no longer lists this offer; its outcome wasn't observed",
  ],
  [{ ...ENDED, offerStatus: 'DECLINED' }, 'Declined, quiet', 'The other party declined it'],
  [
    { ...ENDED, offerStatus: 'DECLINED', direction: 'RECEIVED' },
    'Declined, quiet',
    'You declined it',
  ],
  [
    { ...OPEN, tradeStatus: 'COMPLETE', origin: 'own-transfer' },
    'Accepted, accent',
    'Complete on Steam. Waiting for both inventories to show the items',
  ],
  [{ ...OPEN, tradeStatus: 'PENDING' }, 'Pending, accent', 'Steam is still processing this trade'],
  [
    { ...OPEN, offerStatus: 'BRAND_NEW', rawOfferState: 14 },
    'Brand new, accent',
    "Steam reported a state this app doesn't recognise (code 14)",
  ],
  [{ ...OPEN, offerStatus: null, rawOfferState: null }, 'To be confirmed, accent', /recognise$/],
  [
    { ...OPEN, offerStatus: 'ACTIVE', isBeingCancelled: 1 },
    'Being cancelled, warn',
    'Being cancelled; Steam has yet to do so',
  ],
  [
    { ...OPEN, offerStatus: 'PENDING_CONFIRMATION', toConfirm: 'CONFIRM_BY_EMAIL' },
    'Confirm by e-mail, accent',
    'Waiting for you to open the link that Steam e-mailed you',
  ],
])('%j has the badge "%s" and the headline %s', (changes, badge, headline) => {
  const entry = trade(1, changes);
  const { label, tone } = stageBadge(entry);
  expect(`${label}, ${tone}`).toBe(badge);
  expect(describeTradeState(entry, 'the other party').headline).toMatch(headline);
});

test.each<[Changes, string, 'reversed' | 'unpaid' | null, string | undefined]>([
  [{ ...OPEN, offerStatus: 'ACTIVE' }, 'pending', null, undefined],
  [
    { ...OPEN, offerStatus: 'ACTIVE' },
    'failed',
    null,
    'Cancel this offer: CSFloat has refunded the buyer',
  ],
  [
    { ...OPEN, offerStatus: 'ESCROW' },
    'pending',
    null,
    'Cancel this held trade on Steam: CSFloat does not pay for it',
  ],
  [{ ...ENDED, offerStatus: 'CANCELLED' }, 'failed', null, undefined],
  [
    { stage: 'reversal-period' },
    'failed',
    'unpaid',
    'The buyer has the item, and nobody pays for it',
  ],
  [{ stage: 'reversed' }, 'failed', 'reversed', undefined],
])('%j of a sale that is %s and %s is unpaid: %s', (changes, state, ending, headline) => {
  const csfloat = [{ role: 'sale', state, ending }] as const;
  expect(describeUnpaid({ ...trade(1, changes), csfloat })?.headline).toBe(headline);
});

const PURCHASE: Changes = { origin: 'csfloat-purchase', csfloatTrades: 2 };

test.each<[Changes, string, string | null]>([
  [
    { ...PURCHASE, csfloatPriceCents: 123_456 },
    'CSFloat purchase',
    '2 items · $1,234.56 USD · from reserve',
  ],
  [{ origin: 'csfloat-sale', csfloatTrades: 1 }, 'CSFloat sale', 'AK-47 · to reserve'],
  [{ origin: 'own-transfer', direction: 'RECEIVED' }, 'Transfer from reserve', 'reserve → north'],
  [
    { origin: 'own-accounts', direction: null },
    'Trade with reserve',
    'With reserve · not sent by Kestrova',
  ],
  [{ csfloatCheck: null }, 'Offer to reserve', null],
])('%j is titled "%s" and was for: %s', (changes, title, detail) => {
  const entry = trade(1, changes);
  const names = { account: 'north', peer: 'reserve', itemName: 'AK-47' };
  expect([tradeTitle(entry, 'reserve'), describeOrigin(entry, names).detail]).toEqual([
    title,
    detail,
  ]);
});

test('a swap counts as sent and as received, and a choice without trades is offered only while chosen', () => {
  const flows: Record<TradeFlow, number> = { out: 3, in: 2, both: 4, none: 1 };
  const kind = { phase: 'past', stage: 'finalized', origin: 'other' } as const;
  const counts = Object.entries(flows).map(([flow, count]) => ({
    ...kind,
    flow: flow as TradeFlow,
    count,
  }));
  expect([countOf(counts, { flow: 'out' }), countOf(counts, { flow: 'in' })]).toEqual([7, 6]);
  const texts = (...what: Parameters<typeof offeredChoices>) =>
    offeredChoices(...what).map(({ text }) => text);
  expect(texts('origin', counts, {})).toEqual(['Other (10)']);
  expect(texts('origin', counts, { origin: 'transfers', flow: 'in' })).toEqual([
    'Transfers (0)',
    'Other (6)',
  ]);
  expect(texts('origin', null, {})).toEqual(['Marketplace', 'Transfers', 'Other']);
});

test.each<[Partial<TradeItem>, string | null, string]>([
  [{ localId: null, side: 'RECEIVE' }, null, 'Not yours yet: it is still with the other party'],
  [{ localId: null, side: 'GIVE' }, null, 'Not matched to an item any of your accounts holds'],
  [{ location: 'CASKET' }, 'COMPLETE', 'In a storage unit on north'],
  [{ location: 'MISSING', endReason: 'sold' }, 'COMPLETE', 'No longer held by north: sold'],
])('%j of a trade that is %s: "%s"', (changes, tradeStatus, text) => {
  const item = { localId: 'one', holderAccountId: 'north', ...changes } as TradeItem;
  expect(whereNow(item, trade(1, { tradeStatus }), []).text).toBe(text);
});

test('the details tell what is known, and a party without a SteamID64 has no profile', () => {
  const walk = { accountId: 'a', surface: 'steam-trade-offers', observedAt: JUNE_1 };
  const entry = trade(1, {
    counterpartySteamId64: '0',
    rawOfferState: null,
    acceptedAt: JUNE_1,
    settlesAt: JUNE_1,
    coverage: [
      { ...walk, complete: 0, error: 'HTTP 500' },
      { ...walk, surface: 'csfloat-trades', observedAt: null, complete: 0, error: null },
    ],
  });
  const text = factsText(tradeFacts(entry, 'north', null));
  expect(text).toMatch(/^Offer number: 1\nTrade id: 71\nDirection: Sent by north\nCreated: /);
  expect(text).toMatch(/Settled: .*\n.*Offer state: Accepted \(code \?\)/s);
  expect(text).toContain(' · did not finish (HTTP 500)\nCSFloat trades: Never read');
  expect(text).not.toMatch(/Profile|Expires|Message/);
});
