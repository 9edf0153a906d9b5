/*
 * Checks that an asked price counts only in the currency it was meant in and only for a limited
 * time. Each test starts a simulated desk, changes the wallet, the clock or what the web answers,
 * and then reads the outcome from the step results and from the listings on the simulated market.
 * Some prices are refused when the command is submitted, so the request rejects; others are
 * accepted and fail later, just before sending, so the step ends as FAILED with a reason. Changing
 * the wallet alone tells the engine nothing: it has to look again first.
 */
import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { steamAccount } from '#sandbox/steam/accounts.ts';
import { steamItem } from '#sandbox/steam/items.ts';
import {
  accountId,
  hideWallet,
  MINUTE,
  openListedDesk,
  openMarketDesk,
} from '#sandbox/steam/market/desk.ts';
import { openRig } from '#sandbox/testing.ts';
import { NO_WALLET_TO_SELL } from '#shared/answers/told-apart.ts';

const DAY = 24 * 60 * MINUTE;

// Each case isolates one cause. After 14 days the currency is still 1, so only age can fail the
// price; after two hours it is 17, so only the currency can.
test.each([
  [
    'was asked for two weeks ago',
    14 * DAY,
    1,
    'Asked for on 2026-03-02 and not sent since; ask again',
  ],
  ['was meant for another currency', 2 * 60 * MINUTE, 17, 'The wallet is now in TRY; ask again'],
])('no price is sent that %s', async (_what, closedMs, currency, reason) => {
  const desk = await openMarketDesk();
  const { rig, market } = desk;
  // The members name no currency, so the comparison after the restart depends on the one recorded
  // when the command was taken on.
  const members = rig.database
    .items(accountId)
    .map(({ local_id: localId }) => ({ accountId, localId, priceReceiveCents: 1000 }));
  await rig.ask({ type: 'command.submit', commandId: randomUUID(), kind: 'LIST', members });
  // The first request is on its way when the engine ends.
  rig.restart();
  // Time passes and the wallet changes before the engine connects again, so it must judge the
  // remaining steps afresh.
  await rig.clock.forward(closedMs);
  expect(market.listings(accountId)).toHaveLength(1);
  market.account(accountId).wallet.currency = currency;
  await rig.connect();
  await rig.clock.forward(60 * MINUTE);
  // Sorting by state puts DONE first. That row is the request already sent before the restart; the
  // two that were still waiting fail.
  expect(desk.rows('SELECT state, reason FROM work_step ORDER BY state')).toEqual([
    { state: 'DONE', reason: null },
    { state: 'FAILED', reason },
    { state: 'FAILED', reason },
  ]);
  expect(market.listings(accountId)).toHaveLength(1);
  // The listing that went out keeps currency 1, even where the wallet has since moved to 17.
  expect(desk.book().openSteamListings(accountId)).toMatchObject([{ currency: 1 }]);
});

test('no price is sent while the wallet may have changed its currency unseen', async () => {
  const { rig, market, web, submit } = await openMarketDesk();
  const { bucket } = rig.engine.context.governors.forMutation(accountId, 'CREATE_SELL_LISTING');
  // Emptying the bucket holds the listing back, so nothing is sent before the restart.
  while (bucket.has()) bucket.debit();
  const sale = await submit('LIST', 1000);
  rig.restart();
  await rig.clock.forward(2 * 60 * MINUTE);
  market.account(accountId).wallet.currency = 17;
  hideWallet(web, 4);
  await rig.connect();
  expect(await sale.ended(60 * MINUTE)).toEqual([
    ['FAILED', 'The wallet is now in TRY; ask again'],
  ]);
  expect(market.listings(accountId)).toEqual([]);
});

test('a price that waits for its turn is not sent once the wallet was seen in another currency', async () => {
  const { rig, market, lookAtAll, submit } = await openMarketDesk();
  const { bucket } = rig.engine.context.governors.forMutation(accountId, 'CREATE_SELL_LISTING');
  while (bucket.has()) bucket.debit();
  const sale = await submit('LIST', 1000);
  market.account(accountId).wallet.currency = 17;
  // This look records the new currency while the price is still waiting for its turn.
  await lookAtAll();
  expect(await sale.ended()).toEqual([['FAILED', 'The wallet is now in TRY; ask again']]);
  expect(market.listings(accountId)).toEqual([]);
});

test('a look at the wallet from before the clock was set back tells no currency', async () => {
  const { rig, market, web, submit } = await openMarketDesk();
  // With the clock two hours back, the look made on opening now lies in the future and must not
  // vouch for the currency.
  rig.setDeskClock(-2 * 60 * MINUTE);
  // Both sources are down, so the engine cannot learn of the change until calmDown.
  web.misfortune = ({ name }) => (/^market-(wallet|billing)$/.test(name) ? 'down' : undefined);
  market.account(accountId).wallet.currency = 17;
  const sale = await submit('LIST', 1000);
  await rig.clock.forward(20 * MINUTE);
  web.calmDown();
  expect(await sale.ended()).toEqual([['FAILED', 'The wallet is now in TRY; ask again']]);
  expect(market.listings(accountId)).toEqual([]);
});

test.each([
  ['nobody has seen its wallet', 'Steam has not shown the wallet of this account yet'],
  ['it has none', NO_WALLET_TO_SELL],
])('no price of an account is taken on while %s', async (_why, told) => {
  const rig = openRig(steamAccount(accountId, 1, { items: [steamItem('1001', 7)] }));
  // The wallet is made missing or hidden before connecting, so the very first look already meets
  // that state.
  if (told === NO_WALLET_TO_SELL) rig.world.steam.account(accountId).lacksWallet = true;
  else hideWallet(rig.world.web, 100);
  await rig.connect();
  await rig.clock.forward(MINUTE);
  const localId = rig.database.items(accountId)[0]?.local_id ?? '';
  // Every call gets a fresh command id, so the second attempt counts as a new command and not a
  // repeat of the refused one.
  const list = () => {
    const members = [{ accountId, localId, priceReceiveCents: 1000 }];
    return rig.ask({ type: 'command.submit', commandId: randomUUID(), kind: 'LIST', members });
  };
  await expect(list()).rejects.toThrow(told);
  expect(rig.world.market.listings(accountId)).toEqual([]);
  rig.world.web.calmDown();
  delete rig.world.steam.account(accountId).lacksWallet;
  // The refusal rests on the last stored look, so the account must be read again before the same
  // request can pass.
  await rig.ask({ type: 'refresh.now', accountIds: [accountId] });
  await list();
  await rig.until(() => rig.world.market.listings(accountId).length === 1);
});

test('a figure that was read in another currency than the wallet has now is no price', async () => {
  const { market, rig, lookAtAll } = await openMarketDesk();
  market.account(accountId).wallet.currency = 17;
  await lookAtAll();
  const [item] = rig.database.items(accountId);
  const priced = { priceReceiveCents: 1000, currency: 1 };
  const { token } = await rig.ask({
    type: 'selection.matching',
    accountIds: [accountId],
    filter: {},
  });
  // The price can come with each member or once for a whole selection; both forms must be refused,
  // as 1 is not 17.
  for (const asked of [
    { members: [{ accountId, localId: item?.local_id ?? '', ...priced }] },
    { manifestToken: token, ...priced },
  ]) {
    const command = { type: 'command.submit', kind: 'LIST', ...asked } as const;
    await expect(rig.ask({ ...command, commandId: randomUUID() })).rejects.toThrow(
      'The wallet is now in TRY; ask again',
    );
  }
});

test('a listing from before the wallet changed its currency gets no new price', async () => {
  const { market, lookAtAll, submit } = await openListedDesk();
  market.account(accountId).wallet.currency = 17;
  await lookAtAll();
  // The second is the number that the listing has in dollars.
  for (const price of [5000, 1000]) {
    // Refused on submission whatever the number, because the listing itself is still in the old
    // currency.
    await expect(submit('REPRICE', price)).rejects.toThrow(
      /^The listing of item [\w-]+ is in USD and the wallet is now in TRY; take it off the market and list it again$/,
    );
  }
});
