import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { steamAccount } from '#sandbox/steam/accounts.ts';
import { steamItem } from '#sandbox/steam/items.ts';
import { accountId, MINUTE, SECOND } from '#sandbox/steam/market/desk.ts';
import { openRig } from '#sandbox/testing.ts';

test('the status names what the last look did not finish, until one does', async () => {
  const rig = openRig(steamAccount(accountId, 1, {}));
  await rig.connect();
  async function refresh() {
    const read = rig.ask({ type: 'refresh.now', accountIds: [accountId] });
    await rig.clock.forward(10 * SECOND);
    await read;
    const [status] = await rig.ask({ type: 'refresh.status', accountIds: [accountId] });
    return status?.scopes.flatMap(({ ref, failed }) => (failed ? [[ref.surface, failed]] : []));
  }
  expect(await refresh()).toEqual([]);
  rig.world.web.arrange('market-listings', 'down', 10);
  expect(await refresh()).toEqual([['steam-market', 'mylistings failed: HTTP 502']]);
  rig.world.web.calmDown();
  expect(await refresh()).toEqual([]);
});

test('a bulk needs what Steam lets this computer ask, but not while it is turned away for long', async () => {
  const items = Array.from({ length: 60 }, (_, n) => steamItem(String(1000 + n), 7));
  const rig = openRig(steamAccount(accountId, 1, { items }));
  rig.world.market.account(accountId).confirms.listings = false;
  await rig.connect();
  await rig.clock.forward(MINUTE);
  const members = items.map(({ id }) => {
    return { accountId, localId: rig.localIdOf(id) ?? '', priceReceiveCents: 700 };
  });
  const list = (some: typeof members) =>
    rig.ask({ type: 'command.submit', commandId: randomUUID(), kind: 'LIST', members: some });
  const needsSteam = async () => {
    const [status] = await rig.ask({ type: 'refresh.status', accountIds: [accountId] });
    return status?.needsSteam;
  };
  await list(members.slice(0, 1));
  expect(await needsSteam()).toBe(false);
  await list(members.slice(1));
  await rig.clock.forward(30 * SECOND);
  expect(await needsSteam()).toBe(true);
  rig.world.steamSites.shutOut('market-sell', 60 * MINUTE);
  await rig.clock.forward(5 * MINUTE);
  expect(await needsSteam()).toBe(true);
  await rig.clock.forward(15 * MINUTE);
  expect(await needsSteam()).toBe(false);
});
