import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import type { WireResponse } from '#engine/kernel/web.ts';
import { steamAccount } from '#sandbox/steam/accounts.ts';
import { steamItem } from '#sandbox/steam/items.ts';
import { accountId, MINUTE, openMarketDesk, SECOND } from '#sandbox/steam/market/desk.ts';
import { openRig } from '#sandbox/testing.ts';
import { json, type SimulatedWeb } from '#sandbox/web/simulated-web.ts';

const CASE = 4001;
/** Answers the sales that are asked for so, or those that `isRefused` picks by their count. */
function refuseSales(
  web: SimulatedWeb,
  answer: WireResponse,
  isRefused = (_asked: number) => true,
) {
  let asked = 0;
  web.listeners.add(({ route }) => {
    if (route === 'market-sell' && isRefused(++asked)) web.arrange(route, answer);
  });
}

const notListed = (message: string) => json({ success: false, message }, 502);

/** Anna's desk with so many cases, all put up in one press. */
async function openWithCases(count: number) {
  const items = Array.from({ length: count }, (_, index) => steamItem(String(1000 + index), CASE));
  const rig = openRig(steamAccount(accountId, 1, { items }));
  const { market, web } = rig.world;
  await rig.connect();
  await rig.ask({ type: 'refresh.now', accountIds: [accountId] });
  await rig.clock.forward(SECOND);
  await rig.ask({ type: 'refresh.now', accountIds: [accountId] });
  const heard = web.watch('market-sell');
  return {
    rig,
    market,
    web,
    heard,
    async listAll() {
      const members = rig.database
        .items(accountId)
        .map(({ local_id: localId }) => ({ accountId, localId, priceReceiveCents: 20 }));
      await rig.ask({ type: 'command.submit', commandId: randomUUID(), kind: 'LIST', members });
    },
    work: async () => {
      const { rows } = await rig.ask({ type: 'work.open', accountIds: [accountId] });
      return rows;
    },
  };
}

test('all cases of one press get on the market, however few may wait for the phone at once', async () => {
  const { rig, market, listAll, work } = await openWithCases(60);
  market.account(accountId).mostToConfirm = 25;
  await listAll();
  await rig.clock.forward(15 * MINUTE);
  const listings = () => market.listings(accountId);
  expect(listings()).toHaveLength(25);
  const causes = (await work()).map(({ retryCause }) => retryCause);
  expect(causes.filter((cause) => cause === 'phone-limit')).toHaveLength(35);

  for (let round = 0; round < 12; round += 1) {
    for (const { id } of market.waiting(accountId).slice(0, 5)) market.confirm(accountId, id);
    await rig.clock.forward(10 * MINUTE);
  }
  expect(listings().filter(({ state }) => state === 'active')).toHaveLength(60);
  expect(new Set(listings().map(({ assetId }) => assetId)).size).toBe(60);
  await rig.clock.forward(10 * MINUTE);
  expect(new Set((await work()).map(({ memberState }) => memberState))).toEqual(
    new Set(['COMPLETE']),
  );
});

test('a listing goes out within minutes of the confirmation that makes room, however late that comes', async () => {
  const { rig, market, listAll } = await openWithCases(2);
  market.account(accountId).mostToConfirm = 1;
  await listAll();
  await rig.clock.forward(40 * MINUTE);
  expect(market.listings(accountId)).toHaveLength(1);
  market.confirm(accountId);
  await rig.until(() => market.listings(accountId).length === 2, 4 * MINUTE);
});

test('a clock that was set back does not keep listings from going out once others are confirmed', async () => {
  const { rig, market, listAll } = await openWithCases(6);
  market.account(accountId).mostToConfirm = 3;
  await listAll();
  await rig.clock.forward(5 * MINUTE);
  rig.setDeskClock(-6 * 60 * MINUTE);
  for (const { id } of market.waiting(accountId)) market.confirm(accountId, id);
  await rig.clock.forward(15 * MINUTE);
  expect(market.listings(accountId)).toHaveLength(6);
});

test('four of ten requests are refused in passing, and all items are listed once', async () => {
  const { rig, market, web, heard, listAll } = await openWithCases(30);
  market.account(accountId).confirms.listings = false;
  const inPassing = notListed(
    'There was a problem listing your item. Refresh the page and try again.',
  );
  refuseSales(web, inPassing, (asked) => [1, 2, 5, 8].includes(asked % 10));
  await listAll();
  await rig.clock.forward(120 * MINUTE);
  expect(market.account(accountId).listings).toHaveLength(30);
  expect(heard.length).toBeGreaterThan(40);
});

test('who may not sell is told so in the words of Steam, after two tries for each item', async () => {
  const { rig, web, heard, listAll, work } = await openWithCases(3);
  const words = 'You may not use the <b>Community Market</b>.';
  refuseSales(web, notListed(words));
  await listAll();
  await rig.clock.forward(60 * MINUTE);
  expect(heard).toHaveLength(6);
  expect((await work()).map(({ reason }) => reason)).toEqual(
    Array(3).fill(
      'Steam never showed the listing after 2 attempts. It had answered: "You may not use the Community Market."',
    ),
  );
});

test.each([
  ['at once', 0, 'ENDED_NOT_APPLIED proven'],
  // It may be there by the first request.
  ['when it is asked again', 1, 'SUBMITTED unknown'],
])('a listing that Steam refuses for good %s', async (_when, unheard, told) => {
  const { web, submit, sellOrders, walk } = await openMarketDesk();
  web.arrange('market-sell', 'lost', unheard);
  web.arrange('market-sell', notListed('It would exceed the maximum wallet balance.'));
  const { ended } = await submit('LIST', 500);
  expect(await ended()).toMatchObject([
    ['FAILED', expect.stringContaining('maximum wallet balance')],
  ]);
  expect(sellOrders()).toEqual([told]);
  await walk();
  expect(sellOrders()).toEqual(['ENDED_NOT_APPLIED proven']);
});
