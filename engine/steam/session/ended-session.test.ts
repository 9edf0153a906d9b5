import { expect, test } from 'vitest';
import { SIGNED_OUT } from '#engine/kernel/router/held-work.ts';
import { buyingOn } from '#sandbox/steam/market/buying.ts';
import { accountId, MINUTE, openListedDesk, openMarketDesk } from '#sandbox/steam/market/desk.ts';
import { ODD_ANSWERS } from '#sandbox/steam/market/routes.ts';
import { SAYS_SESSION_ENDED } from '#sandbox/steam/sites.ts';
import { cookieOf } from '#sandbox/steam/web-sessions.ts';
import type { HeardRequest } from '#sandbox/web/simulated-web.ts';
import { NO_SESSION, SESSION_BACK } from '#shared/answers/told-apart.ts';

type Desk = Awaited<ReturnType<typeof openMarketDesk>>;

/** From now on, the account's web session has ended whenever the desk posts a change, so many times. */
function endBefore(route: string, times: number, { rig, web }: Desk) {
  const posts = web.watch(route);
  web.listeners.add((heard) => {
    if (heard.route === route && posts.length <= times) rig.world.steam.endWebSessions(accountId);
  });
  return posts;
}

const WAYS = Object.entries({ 'the usual answers': null, ...SAYS_SESSION_ENDED });

const sessionsOf = (heard: HeardRequest[]) =>
  new Set(heard.map((request) => cookieOf(request, 'steamLoginSecure'))).size;

test.each(WAYS)(
  'a listing is sent until Steam hears it, however often its web session has ended by %s',
  async (_, answer) => {
    const desk = await openMarketDesk();
    desk.rig.world.steamSites.toEndedSessions = answer;
    const posts = endBefore('market-sell', 4, desk);
    expect(await (await desk.submit('LIST', 1000)).ended()).toEqual([['DONE', null]]);
    expect([posts.length, desk.market.listings(accountId).length]).toEqual([5, 1]);
  },
);

test('so is a new price', async () => {
  const desk = await openListedDesk();
  const posts = endBefore('market-reprice', 4, desk);
  expect(await (await desk.submit('REPRICE', 1200)).ended()).toEqual([['DONE', null]]);
  expect([posts.length, desk.listing.priceCents]).toEqual([5, 1200]);
});

test.each(WAYS)('reads that meet %s go on with one new web session', async (_, answer) => {
  const { rig, web } = await openMarketDesk();
  await rig.clock.forward(15 * MINUTE);
  rig.world.steamSites.toEndedSessions = answer;
  rig.world.steam.endWebSessions(accountId);
  const heard = web.watch();
  const { market, trade } = rig.engine.context.ports;
  const reads = [
    market.getMyHistoryPage(accountId, 0, 100),
    market.getWallet(accountId),
    trade.getTradeInventoryPage(accountId, 'free'),
    trade.getMyTradeUrl(accountId),
  ];
  await rig.during(Promise.all(reads));
  expect(sessionsOf(heard)).toBe(2);
});

test('a page that leads everybody to sign in costs no new web session', async () => {
  const { rig, web } = await openMarketDesk();
  await rig.clock.forward(15 * MINUTE);
  web.arrange('market-history', SAYS_SESSION_ENDED['a sign-in page'], 999);
  const heard = web.watch('market-history', 'trade-link');
  const { market } = rig.engine.context.ports;
  for (let read = 0; read < 20; read += 1) {
    const page = rig.during(market.getMyHistoryPage(accountId, 0, 100));
    await expect(page).rejects.toThrow('it is no JSON');
    await rig.clock.forward(MINUTE);
  }
  expect(sessionsOf(heard)).toBe(1);
  expect(heard.filter(({ route }) => route === 'trade-link').length).toBeLessThan(4);
});

test('a buy order that was filled while Steam led everybody to sign in is placed once', async () => {
  const desk = await openMarketDesk();
  const { market, web } = desk;
  const posts = web.watch('market-buy-order');
  web.formOf = ({ name }, answer) => {
    if (name !== 'market-buy-order') return answer;
    market.sellerFills(accountId, market.buyOrders(accountId)[0]?.id ?? '', 3);
    web.arrange('trade-link', SAYS_SESSION_ENDED['a sign-in page'], 2);
    return SAYS_SESSION_ENDED['a sign-in page'];
  };
  const { create, ended } = buyingOn(desk);
  await create(600, 3);
  expect([await ended(), posts.length]).toEqual([['DONE', null], 1]);
});

test('a listing that is led to the sign-in page for hours is sent ever more seldom, and given up', async () => {
  const desk = await openMarketDesk();
  const posts = desk.web.watch('market-sell');
  desk.web.arrange('market-sell', ODD_ANSWERS.login, 999);
  expect(await (await desk.submit('LIST', 1000)).ended(4 * 60 * MINUTE)).toEqual([
    ['FAILED', 'Steam never showed the listing after 2 attempts'],
  ]);
  expect(posts.length).toBeLessThan(30);
});

test('a listing that only waits for a sign-in says so, and goes out after that', async () => {
  const desk = await openMarketDesk();
  const { rig, web } = desk;
  const posts = web.watch('market-sell');
  const { bucket } = rig.engine.context.governors.forMutation(accountId, 'CREATE_SELL_LISTING');
  while (bucket.has()) bucket.debit();
  const listing = await desk.submit('LIST', 1000);
  rig.world.steam.revokeSignIns(accountId);
  await rig.clock.forward(30 * MINUTE);
  const { rows } = await rig.ask({ type: 'work.open', accountIds: [accountId] });
  expect([posts.length, rows.map(({ reason }) => reason)]).toEqual([0, [SIGNED_OUT]]);
  await rig.during(rig.signIn(accountId));
  expect(await listing.ended()).toEqual([['DONE', null]]);
  expect(posts).toHaveLength(1);
});

test('what was pressed without a connection waits for one until it is back, and goes out soon after', async () => {
  const { rig, submit } = await openMarketDesk();
  const { steam } = rig.world;
  const told = async () => {
    const { rows } = await rig.ask({ type: 'work.open', accountIds: [accountId] });
    return rows.map(({ reason }) => reason);
  };
  steam.online = false;
  steam.dropLine();
  const listing = await submit('LIST', 1000);
  await rig.until(() => listing.action()?.state === 'AWAITING_OBSERVATION');
  expect(await told()).toEqual([NO_SESSION]);
  steam.online = true;
  const { gc } = rig.engine.context.ports;
  await rig.until(() => gc.connectionStatus(accountId).state === 'CONNECTED');
  expect(await told()).toEqual([SESSION_BACK]);
  expect(await listing.ended(MINUTE / 4)).toEqual([['DONE', null]]);
});
