import { expect, test } from 'vitest';
import { rowsOf } from '#engine/db/testing.ts';
import { BOX, openDesk } from '#sandbox/command-desk.ts';
import { rifle } from '#sandbox/csfloat/testing.ts';
import { steamItem } from '#sandbox/steam/items.ts';
import { hideWallet } from '#sandbox/steam/market/desk.ts';
import { Owner } from '#sandbox/steam/owner.ts';

const MINUTE = 60_000;
const ITEMS = { 'a rifle': rifle('101'), 'a case': steamItem('102', 4001) };

// Steam leaves what is for sale in the inventory, or keeps it and gives it back under a new id.
const cases = [false, true].flatMap((keepsItems) =>
  (['a rifle', 'a case'] as const).map((what) => ({ what, keepsItems })),
);

async function listed(what: keyof typeof ITEMS, keepsItems: boolean) {
  const desk = await openDesk({ anna: [ITEMS[what], steamItem('103', 4001)] });
  const { rig, submit, members } = desk;
  const { market } = rig.world;
  market.account('anna').keepsItems = keepsItems;
  const item = members([ITEMS[what].id]);
  const price = (priceReceiveCents: number) =>
    item.map((member) => ({ ...member, priceReceiveCents }));
  const done = async (commandId: string) => {
    await rig.until(() => desk.state(commandId) === 'COMPLETE');
    await rig.until(() => desk.hops(commandId).every((hop) => hop.endsWith('DONE')));
  };
  await done(await submit('LIST', price(500)));
  await rig.clock.forward(6 * MINUTE);
  return { ...desk, market, item, price, done };
}

test.each(cases)(
  '$what that is for sale counts as held (market keeps it: $keepsItems)',
  async (one) => {
    const { rig, item, market, within } = await listed(one.what, one.keepsItems);
    expect(within(null)).toHaveLength(one.keepsItems ? 1 : 2);
    const localId = item[0]?.localId ?? '';
    expect(rig.database.itemByLocalId('anna', localId)?.location).toBe('MAIN');
    expect(rig.database.countMainItems('anna')).toBe(one.keepsItems ? 3 : 4);
    market.account('anna').isGoodDay = true;
    market.buyerBuys('anna', market.listings('anna')[0]?.id ?? '');
    await rig.ask({ type: 'market.sync', accountId: 'anna' });
    expect(rig.database.itemByLocalId('anna', localId)?.location).toBe('MISSING');
  },
);

test.each(cases)(
  '$what is listed anew and then stored (market keeps it: $keepsItems)',
  async (one) => {
    const { submit, market, item, price, done, within } = await listed(one.what, one.keepsItems);
    await done(await submit('RELIST', price(700), { force: true }));
    expect(market.listings('anna')).toMatchObject([{ priceCents: 700 }]);
    const stored = item.map((member) => ({ ...member, destinationCasketId: BOX }));
    await done(await submit('DELIST_TO_STORE', stored));
    expect([market.listings('anna'), within(BOX).length]).toEqual([[], 1]);
  },
);

test.each(cases)(
  '$what is listed anew although its owner plays (market keeps it: $keepsItems)',
  async ({ what, keepsItems }) => {
    const { rig, submit, market, price, done } = await listed(what, keepsItems);
    const owner = new Owner(rig.world.steam, 'anna');
    owner.play(true);
    await rig.clock.forward(MINUTE);
    const commandId = await submit('RELIST', price(700), { force: true });
    await rig.clock.forward(40 * MINUTE);
    // Only the game tells under which id the market has given it back.
    expect(market.listings('anna')).toHaveLength(keepsItems ? 0 : 1);
    owner.play(false);
    await done(commandId);
    expect(market.listings('anna')).toMatchObject([{ priceCents: 700 }]);
  },
);

test.each(['a rifle', 'a case'] as const)(
  '%s that its owner saw leave while he played is listed anew beside another that came',
  async (what) => {
    const { rig, submit, members, state } = await openDesk({ anna: [ITEMS[what]] });
    const { market, steam } = rig.world;
    market.account('anna').keepsItems = true;
    const owner = new Owner(steam, 'anna');
    const item = members([ITEMS[what].id]);
    const price = (priceReceiveCents: number) =>
      item.map((member) => ({ ...member, priceReceiveCents }));
    owner.play(true);
    await rig.clock.forward(MINUTE);
    await submit('LIST', price(500));
    await rig.clock.forward(10 * MINUTE);
    expect(market.listings('anna')).toMatchObject([{ priceCents: 500 }]);
    const commandId = await submit('RELIST', price(700), { force: true });
    await rig.clock.forward(30 * MINUTE);
    steam.give('anna', steamItem('999', 4001));
    owner.play(false);
    await rig.until(() => state(commandId) === 'COMPLETE');
    expect(market.listings('anna')).toMatchObject([{ priceCents: 700 }]);
  },
);

test.each(['a rifle', 'a case'] as const)(
  '%s that Steam gives back only after hours is listed anew and then stored',
  async (what) => {
    const { rig, submit, market, item, price, done, within } = await listed(what, true);
    market.account('anna').returnsAfterMs = 5 * 60 * MINUTE;
    const relist = await submit('RELIST', price(700), { force: true });
    await rig.clock.forward(60 * MINUTE);
    const { rows } = await rig.ask({ type: 'work.open', accountIds: ['anna'] });
    expect(rows[0]?.reason).toBe('Waiting for Steam to give the item back after its listing ended');
    await rig.clock.forward(5 * 60 * MINUTE);
    await done(relist);
    expect(market.listings('anna')).toMatchObject([{ priceCents: 700 }]);
    const stored = item.map((member) => ({ ...member, destinationCasketId: BOX }));
    const store = await submit('DELIST_TO_STORE', stored);
    await rig.clock.forward(6 * 60 * MINUTE);
    await done(store);
    expect([market.listings('anna'), within(BOX).length]).toEqual([[], 1]);
  },
);

test('an item that Steam has yet to give back is not told to be gone from the account', async () => {
  const { rig, submit, market, item, state } = await listed('a rifle', true);
  market.account('anna').returnsAfterMs = 60 * MINUTE;
  const [listing] = market.listings('anna');
  await rig.ask({ type: 'listing.remove', accountId: 'anna', listingId: listing?.id ?? '' });
  await rig.clock.forward(5 * MINUTE);
  const stored = item.map((member) => ({ ...member, destinationCasketId: BOX }));
  const commandId = await submit('STORE', stored);
  await rig.until(() => state(commandId) === 'PARTIAL');
  const { rows } = await rig.ask({ type: 'work.open', accountIds: ['anna'] });
  const told = rows.find((row) => row.commandId === commandId);
  expect(told?.reason).toContain('is not back in the inventory yet');
});

test('an item that Steam has yet to give back is listed at the last price asked for once it is', async () => {
  const { rig, submit, market, price, done } = await listed('a rifle', true);
  market.account('anna').returnsAfterMs = 60 * MINUTE;
  await submit('RELIST', price(600), { force: true });
  await rig.clock.forward(5 * MINUTE);
  const commandId = await submit('LIST', price(700));
  await rig.clock.forward(5 * MINUTE);
  const { rows } = await rig.ask({ type: 'work.open', accountIds: ['anna'] });
  const told = rows.find((row) => row.commandId === commandId);
  expect(told?.reason).toBe('Waiting for Steam to give the item back after its listing ended');
  await rig.clock.forward(60 * MINUTE);
  await done(commandId);
  expect(market.listings('anna')).toMatchObject([{ priceCents: 700 }]);
});

test.each(['RELIST', 'DELIST_TO_STORE'] as const)(
  'a %s that waited for a day lapses, and leaves the listing as it is',
  async (kind) => {
    const { rig, submit, hops, market, item } = await listed('a rifle', false);
    rig.world.web.arrange('market-delist', 'down', 2);
    const asked = item.map((one) => ({ ...one, priceReceiveCents: 700, destinationCasketId: BOX }));
    const commandId = await submit(kind, asked, { force: true });
    await rig.clock.forward(10_000);
    rig.restart();
    await rig.clock.forward(25 * 60 * MINUTE);
    await rig.connect();
    await rig.until(() => hops(commandId)[0]?.includes('FAILED'));
    expect(hops(commandId)[0]).toMatch(
      /^DELIST FAILED: Asked for on .* and not sent since; ask again/,
    );
    expect(market.listings('anna')).toMatchObject([{ priceCents: 500 }]);
  },
);

test('of alike cases only the one to be listed anew is looked for when one comes', async () => {
  const all = ['102', '103', '104'];
  const { rig, submit, members, state } = await openDesk({
    anna: all.map((id) => steamItem(id, 4001)),
  });
  const { market, steam, web } = rig.world;
  market.account('anna').keepsItems = true;
  const items = members(all).map((item) => ({ ...item, priceReceiveCents: 500 }));
  await submit('LIST', items);
  await rig.clock.forward(20 * MINUTE);
  const listingOf = (id: string) =>
    market.listings('anna').find(({ assetId }) => assetId === id)?.id ?? '';

  for (const route of ['market-history', 'market-history-query']) web.arrange(route, 'down', 99);
  market.buyerBuys('anna', listingOf('103'));
  market.delist('anna', listingOf('104'));
  await rig.clock.forward(30 * MINUTE);
  steam.give('anna', steamItem('999', 4001));
  await rig.clock.forward(30 * MINUTE);
  const relisted = items.slice(0, 1).map((item) => ({ ...item, priceReceiveCents: 700 }));
  const relist = await submit('RELIST', relisted, { force: true });
  await rig.clock.forward(30 * MINUTE);
  web.calmDown();
  await rig.clock.forward(3 * 60 * MINUTE);
  expect([state(relist), market.listings('anna')]).toMatchObject([
    'COMPLETE',
    [{ priceCents: 700 }],
  ]);
  const states = rowsOf(rig.database, 'SELECT state FROM venue_order ORDER BY state');
  expect(states.map((order) => order.state)).toEqual([
    'ENDED_CANCELLED_BY_US',
    'ENDED_CANCELLED_EXTERNALLY',
    'ENDED_FILLED',
    'OPEN',
  ]);
});

test('a case is listed anew that its owner takes off the market just before the desk does', async () => {
  const { submit, market, price, done } = await listed('a case', true);
  const commandId = await submit('RELIST', price(700), { force: true });
  market.delist('anna', market.listings('anna')[0]?.id ?? '');
  await done(commandId);
  expect(market.listings('anna')).toMatchObject([{ priceCents: 700 }]);
});

test('a case that came back is left to what its owner begins with it', async () => {
  const desk = await openDesk({ anna: [steamItem('102', 4001), steamItem('103', 4001)] });
  const { rig, submit, members, state } = desk;
  const { market } = rig.world;
  market.account('anna').keepsItems = true;
  const items = members(['102', '103']).map((item) => ({ ...item, priceReceiveCents: 500 }));
  await submit('LIST', items);
  await rig.clock.forward(20 * MINUTE);
  market.delist('anna', market.listings('anna').find((one) => one.assetId === '103')?.id ?? '');
  await rig.clock.forward(5000);
  const back = members(desk.within(null)).map((item) => ({ ...item, priceReceiveCents: 900 }));
  const relisted = items.slice(0, 1).map((item) => ({ ...item, priceReceiveCents: 700 }));
  const work = [await submit('LIST', back), await submit('RELIST', relisted, { force: true })];
  await rig.clock.forward(30 * MINUTE);
  expect(work.map(state)).toEqual(['COMPLETE', 'COMPLETE']);
  expect(market.listings('anna').map(({ priceCents }) => priceCents)).toEqual([900, 700]);
});

test('a case that comes is not taken for one that sold just before it was to be listed anew', async () => {
  const { rig, submit, market, price, state } = await listed('a case', true);
  const { steam, web } = rig.world;
  for (const route of ['market-history', 'market-history-query']) web.arrange(route, 'down', 99);
  const commandId = await submit('RELIST', price(700), { force: true });
  market.buyerBuys('anna', market.listings('anna')[0]?.id ?? '');
  await rig.clock.forward(30 * MINUTE);
  steam.give('anna', steamItem('999', 4001));
  await rig.clock.forward(30 * MINUTE);
  web.calmDown();
  await rig.clock.forward(3 * 60 * MINUTE);
  expect([state(commandId), market.listings('anna')]).toEqual(['COMPLETE', []]);
  expect(rowsOf(rig.database, 'SELECT state FROM venue_order')).toEqual([
    { state: 'ENDED_FILLED' },
  ]);
});

test.each(['a rifle', 'a case'] as const)(
  '%s that its owner lists and takes back by hand before its turn is listed once it is back',
  async (what) => {
    const { rig, submit, members, state } = await openDesk({ anna: [ITEMS[what]] });
    const { market, web } = rig.world;
    Object.assign(market.account('anna'), { keepsItems: true, returnsAfterMs: 120 * MINUTE });
    hideWallet(web, 99);
    await rig.clock.forward(120 * MINUTE);
    const item = members([ITEMS[what].id]).map((one) => ({ ...one, priceReceiveCents: 700 }));
    const commandId = await submit('LIST', item);
    await rig.clock.forward(MINUTE);
    const byHand = market.list('anna', { assetId: ITEMS[what].id, priceCents: 900 });
    await rig.clock.forward(30 * MINUTE);
    market.delist('anna', byHand.id);
    await rig.clock.forward(30 * MINUTE);
    web.calmDown();
    await rig.clock.forward(120 * MINUTE);
    expect([state(commandId), market.listings('anna')]).toMatchObject([
      'COMPLETE',
      [{ priceCents: 700 }],
    ]);
  },
);

test('a case is listed anew although Steam never answered that it took it off the market', async () => {
  const { rig, submit, market, price, done } = await listed('a case', true);
  rig.world.web.arrange('market-delist', 'silent');
  const commandId = await submit('RELIST', price(700), { force: true });
  await rig.clock.forward(10 * MINUTE);
  await done(commandId);
  expect(market.listings('anna')).toMatchObject([{ priceCents: 700 }]);
});

test('a case is listed anew although an old page shows its listing after it came back', async () => {
  const { rig, submit, market, price, done } = await listed('a case', true);
  const { web } = rig.world;
  web.onChange = () => {
    web.onChange = () => {};
    web.arrange('market-listings', 'old');
  };
  await done(await submit('RELIST', price(700), { force: true }));
  expect(market.listings('anna')).toMatchObject([{ priceCents: 700 }]);
});

test('what waits for its confirmation on the phone can be taken off the market into storage', async () => {
  const { rig, submit, members, state, within } = await openDesk({ anna: [rifle('101')] });
  rig.world.market.account('anna').confirms.listings = true;
  const [item] = members(['101']);
  if (item === undefined) throw new Error('The desk shows no rifle.');
  await submit('LIST', [{ ...item, priceReceiveCents: 500 }]);
  await rig.clock.forward(64 * MINUTE);
  const commandId = await submit('DELIST_TO_STORE', [{ ...item, destinationCasketId: BOX }]);
  await rig.clock.forward(10 * MINUTE);
  expect([state(commandId), within(BOX)]).toEqual(['COMPLETE', ['101']]);
});

test('what its owner declines on the phone while he plays can be listed anew at once', async () => {
  const { rig, submit, members, hops } = await openDesk({ anna: [rifle('101')] });
  const { market, steam } = rig.world;
  market.account('anna').confirms.listings = true;
  const item = members(['101'], { priceReceiveCents: 500 });
  new Owner(steam, 'anna').play(true);
  const commandId = await submit('LIST', item);
  await rig.clock.forward(40 * MINUTE);
  market.decline('anna');
  await rig.until(() => hops(commandId)[0]?.startsWith('LIST FAILED'), 30 * MINUTE);
  expect(hops(commandId)).toEqual(['LIST FAILED: It was not confirmed']);
  await submit('LIST', item);
  await rig.until(() => market.listings('anna').length === 1);
});
