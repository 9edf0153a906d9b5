import { beforeEach, expect, test, vi } from 'vitest';
import { openAnnasDesk } from '#sandbox/csfloat/testing.ts';
import { json, page } from '#sandbox/web/simulated-web.ts';

const DAY_MS = 24 * 3_600_000;

let ahead = 0;

beforeEach(() => {
  // Whatever was told before, by another test too, was told long ago.
  ahead += DAY_MS;
  const now = Date.now.bind(Date);
  vi.spyOn(Date, 'now').mockImplementation(() => now() + ahead);
  return () => void vi.restoreAllMocks();
});

const SECRET = '76561198000000042';
const listings = { success: true, start: 0, total: 1, listings: [] };
const offer = { tradeofferid: SECRET, trade_offer_state: SECRET.repeat(2) };
const sale = { id: '7', state: 'escrow', seller_id: SECRET, buyer_id: SECRET };

test.each([
  [
    'market-listings',
    json(listings),
    "An answer of Steam's market could not be read: mylistings malformed: HTTP 200: total_count is missing",
  ],
  [
    'market-history',
    page(`<html>${SECRET}</html>`),
    "A page of Steam's market could not be read: myhistory failed or malformed: HTTP 200: it is no JSON",
  ],
  [
    'trade-inventory',
    json({ success: 1, total_inventory_count: SECRET.repeat(2) }),
    'An answer of Steam (Trade inventory) could not be read: Malformed trade inventory: total_inventory_count is an odd string',
  ],
  [
    'trade-offers',
    json({ response: { trade_offers_sent: [offer] } }),
    'An answer of Steam (GetTradeOffers/v1) could not be read: Trade field trade_offer_state is not an integer',
  ],
  [
    'csfloat-stall',
    json({ data: [{ id: SECRET, price: SECRET }], total_count: 1 }),
    'An answer of CSFloat (listing) could not be read: price is an odd string',
  ],
  [
    'csfloat-trades',
    json({ trades: [sale], count: 1 }),
    'An answer of CSFloat (open trades) could not be read: state is odd',
  ],
  [
    'csfloat-orders',
    json({ orders: [{ id: SECRET, market_hash_name: SECRET, price: 3, qty: 1 }] }),
    'An answer of csfloat-buy-orders could not be read: count-missing-or-changed',
  ],
])('once an hour the log says what is odd with the answer of %s', async (route, answer, line) => {
  const { rig, web, look: refresh } = await openAnnasDesk();
  const look = async () => {
    await refresh();
    // It is read only where something rests on it.
    await rig.during(rig.services.tradeService.syncEligibility('anna'));
  };
  const log = vi.spyOn(console, 'warn').mockReturnValue();
  const lines = () => log.mock.calls.map(([text]) => text);
  web.arrange(route, answer, 100);
  await look();
  await rig.clock.forward(60_000);
  await look();
  expect(lines()).toEqual([line]);
  ahead += DAY_MS;
  await look();
  expect(lines()).toEqual([line, line]);
});
