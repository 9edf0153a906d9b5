import { expect, test } from 'vitest';
import { BOX, openDesk } from '#sandbox/command-desk.ts';
import { rifle } from '#sandbox/csfloat/testing.ts';
import { steamItem } from '#sandbox/steam/items.ts';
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

test('a case is listed anew although Steam never answered that it took it off the market', async () => {
  const { rig, submit, market, price, done } = await listed('a case', true);
  rig.world.web.arrange('market-delist', 'silent');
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
