/*
 * Plays out, in a simulated Steam with a clock moved by hand, what happens to a listing that is
 * older than the desk's connection: a new price, a removal, a stop, a sale. openDesk lists the
 * rifle, connects an hour later and returns helpers that send commands and read the answers. Each
 * test then acts through the desk or directly on the market, and moves the clock before it checks,
 * since the work needs time to get through.
 */
import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { steamAccount } from '#sandbox/steam/accounts.ts';
import { steamItem } from '#sandbox/steam/items.ts';
import { Owner } from '#sandbox/steam/owner.ts';
import { openRig } from '#sandbox/testing.ts';
import type { CommandOf } from '#shared/commands/types.ts';

const MINUTE = 60_000;
const accountId = 'anna';
const [USD, JPY] = [1, 8];

/**
 * A rifle has been for sale since before the desk knew its account. Either Steam keeps what is for sale, or its
 * owner plays, so that the game shows the rifle only later.
 */
async function openDesk({ currency = USD, isPlayed = false } = {}) {
  // Two like rifles: 101 goes on sale below, while 102 stays in the inventory for comparison.
  const items = ['101', '102'].map((id) => steamItem(id, 7));
  const rig = openRig(steamAccount(accountId, 1, { items }));
  const { market, steam } = rig.world;
  const account = market.account(accountId);
  account.keepsItems = !isPlayed;
  // Only a lower price waits for the phone. From 100_000, a change to 120_000 goes straight
  // through, while one to 90_000 stays pending and can still be stopped.
  account.confirms = { listings: false, lowerPrices: 'phone', buyOrders: false };
  account.wallet.currency = currency;
  // Must come before the connect, or the desk would see the rifle in the inventory first and the
  // listing would not be an old one.
  const { id: listingId } = market.list(accountId, { assetId: '101', priceCents: 100_000 });
  await rig.clock.forward(60 * MINUTE);
  new Owner(steam, accountId).play(isPlayed);
  await rig.connect();
  await rig.clock.forward(6 * MINUTE);

  // Sends a command with a single member and answers its id, by which a test can follow or stop
  // it. The tests also pass a listing's id as localId, for an item that is named by its listing
  // alone.
  const submit = async (kind: 'REPRICE' | 'LIST', localId: string, priceReceiveCents: number) => {
    const members = [{ accountId, localId, priceReceiveCents, currency }];
    const command: CommandOf<'command.submit'> = {
      type: 'command.submit',
      commandId: randomUUID(),
      kind,
      members,
    };
    await rig.send(command);
    return command.commandId;
  };
  return {
    rig,
    market,
    listingId,
    submit,
    // The first member is enough, because submit puts just one in each command.
    state: (commandId: string) => rig.database.commandMembers(commandId)[0]?.state,
    // Gives the first row only, so it suits an account with one listing; undefined means that
    // nothing is listed.
    async listing() {
      const page = await rig.ask({ type: 'listings.page', accountIds: [accountId], pageSize: 9 });
      return page.kind === 'page' ? page.rows[0] : undefined;
    },
    // A row without a matchKey is shown by its name. That is how the old listing appears as AK-47,
    // apart from the like rifle in the inventory.
    async held() {
      const answer = await rig.ask({ type: 'inventory.positions', accountIds: [accountId] });
      if (answer.kind !== 'positions') throw new Error('Too many kinds are held.');
      return answer.rows.map(({ matchKey, hashName, quantity }) => [
        matchKey || hashName,
        quantity,
      ]);
    },
    async work() {
      const { rows } = await rig.ask({ type: 'work.open', accountIds: [accountId] });
      return rows.map(({ commandKind, memberState, hashName }) => [
        commandKind,
        memberState,
        hashName,
      ]);
    },
  };
}

test.each([USD, JPY])(
  'a listing from before the desk knew the account is priced anew in place, taken off and put back (currency %i)',
  async (currency) => {
    const { rig, market, listingId, listing, submit, held, work } = await openDesk({ currency });
    expect(await held()).toEqual([
      ['7::4:', 1],
      ['AK-47', 1],
    ]);
    const [holdings] = await rig.ask({ type: 'portfolio.read', accountIds: [accountId] });
    expect(holdings?.counts.itemsListed).toBe(1);
    const localId = (await listing())?.localId ?? '';
    await submit('REPRICE', localId, 120_000);
    await rig.until(() => market.listings(accountId)[0]?.priceCents === 120_000);
    await rig.clock.forward(6 * MINUTE);
    // The same listingId and localId as before show that the price changed in place, without a
    // removal and a new listing.
    expect(await listing()).toMatchObject({ listingId, localId, receiveCents: 120_000 });
    expect(await work()).toEqual([['REPRICE', 'COMPLETE', 'AK-47']]);

    // Asking twice for the same removal must do no harm: the delist completes and two rifles are
    // held, not three.
    await rig.ask({ type: 'listing.remove', accountId, listingId });
    await rig.ask({ type: 'listing.remove', accountId, listingId });
    await rig.clock.forward(20 * MINUTE);
    expect(await work()).toContainEqual(['DELIST', 'COMPLETE', 'AK-47']);
    // Back in the inventory, the rifle has its matchKey and joins the other one: 1 + 1 = 2 under
    // one key.
    expect(await held()).toEqual([['7::4:', 2]]);

    // Found as the one that is not 102, so the test does not depend on the asset id under which
    // the rifle returned.
    const [back] = rig.world.steam.account(accountId).items.filter(({ id }) => id !== '102');
    await submit('LIST', rig.localIdOf(back?.id ?? '') ?? '', 90_000);
    await rig.until(() => market.listings(accountId).length === 1);
    await rig.clock.forward(10 * MINUTE);
    // Listed once more, the rifle still counts as held, and this time it keeps its key because the
    // desk saw it in the inventory before the sale.
    expect(await held()).toEqual([['7::4:', 2]]);
  },
);

test('a lower price for such a listing can be stopped, and one that sells first ends as sold', async () => {
  const { rig, market, listingId, listing, submit, state } = await openDesk();
  const lower = await submit('REPRICE', listingId, 90_000);
  await rig.clock.forward(MINUTE);
  // After a minute the lower price is only pending, which leaves time for the stop; the market
  // must still show 100_000 afterwards.
  expect((await listing())?.pendingPriceChange).toMatchObject({ receiveCents: 90_000 });
  await rig.ask({ type: 'command.stop', commandId: lower });
  await rig.clock.forward(10 * MINUTE);
  expect(market.listings(accountId)).toMatchObject([{ priceCents: 100_000 }]);
  expect(state(lower)).toBe('STOPPED');

  // A raise needs no phone, so the reprice is held up here to let the buyer come first. The
  // command must then end as SOLD.
  rig.world.web.arrange('market-reprice', 'down', 1);
  const later = await submit('REPRICE', listingId, 110_000);
  market.account(accountId).isGoodDay = true;
  market.buyerBuys(accountId, listingId);
  await rig.clock.forward(60 * MINUTE);
  expect(state(later)).toBe('SOLD');
  expect(await listing()).toBeUndefined();
});

test('a price that was asked for before the game showed the item still counts as asked for it', async () => {
  // While the owner plays, the rifle has no local id yet, so the first price is asked for by the
  // listing's id.
  const { rig, listingId, listing, submit, state } = await openDesk({ isPlayed: true });
  const lower = await submit('REPRICE', listingId, 90_000);
  await rig.clock.forward(MINUTE);
  new Owner(rig.world.steam, accountId).play(false);
  await rig.until(() => rig.localIdOf('101'));
  // The item has its local id by now, and a new walk lets the listing carry it too.
  await rig.ask({ type: 'market.sync', accountId });
  const { localId } = (await listing()) ?? {};
  expect(localId).toBe(rig.localIdOf('101'));
  // The same rifle under its other name: the 90_000 asked for by listing id still waits, so 80_000
  // by local id is refused.
  await expect(submit('REPRICE', localId ?? '', 80_000)).rejects.toThrow('waits for its confirm');
  await rig.ask({ type: 'command.stop', commandId: lower });
  await rig.clock.forward(10 * MINUTE);
  expect([state(lower), (await listing())?.pendingPriceChange]).toEqual(['STOPPED', null]);
});

test('a trading card is no item of the game, whatever its number, and can be taken off the market', async () => {
  const { rig, market, held, work } = await openDesk();
  // The card shares its asset id with the second rifle and its name starts with the game's app id,
  // 730. Only appId 753 tells it apart, so the held items must stay as they were.
  const card = { appId: 753, assetId: '102', hashName: '730-Chicken', priceCents: 5 };
  const { id: listingId } = market.list(accountId, card);
  await rig.ask({ type: 'market.sync', accountId });
  expect(await held()).toEqual([
    ['7::4:', 1],
    ['AK-47', 1],
  ]);
  const page = await rig.ask({ type: 'listings.page', accountIds: [accountId], pageSize: 9 });
  const rows = page.kind === 'page' ? page.rows : [];
  // Looked up by listing id because the rifle is listed as well. Without a local id, the card can
  // only be removed by its listing.
  expect(rows.find((row) => row.listingId === listingId)).toMatchObject({ localId: null });
  await rig.ask({ type: 'listing.remove', accountId, listingId });
  await rig.clock.forward(60 * MINUTE);
  expect(await work()).toEqual([['DELIST', 'COMPLETE', '730-Chicken']]);
});
