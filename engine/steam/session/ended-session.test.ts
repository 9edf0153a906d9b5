import { expect, test } from 'vitest';
import { SIGNED_OUT } from '#engine/kernel/router/held-work.ts';
import { accountId, MINUTE, openListedDesk, openMarketDesk } from '#sandbox/steam/market/desk.ts';
import { ODD_ANSWERS } from '#sandbox/steam/market/routes.ts';

type Desk = Awaited<ReturnType<typeof openMarketDesk>>;

/** From now on, the account's web session has ended whenever the desk posts a change, so many times. */
function endBefore(route: string, times: number, { rig, web }: Desk) {
  const posts = web.watch(route);
  web.listeners.add((heard) => {
    if (heard.route === route && posts.length <= times) rig.world.steam.endWebSessions(accountId);
  });
  return posts;
}

test('a listing is sent until Steam hears it, however often its web session has just ended', async () => {
  const desk = await openMarketDesk();
  const posts = endBefore('market-sell', 4, desk);
  expect(await (await desk.submit('LIST', 1000)).ended()).toEqual([['DONE', null]]);
  expect([posts.length, desk.market.listings(accountId).length]).toEqual([5, 1]);
});

test('so is a new price', async () => {
  const desk = await openListedDesk();
  const posts = endBefore('market-reprice', 4, desk);
  expect(await (await desk.submit('REPRICE', 1200)).ended()).toEqual([['DONE', null]]);
  expect([posts.length, desk.listing.priceCents]).toEqual([5, 1200]);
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
