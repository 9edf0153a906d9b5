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

/** An account that has sixty items, to list so many of. */
async function openSeller() {
  const items = Array.from({ length: 60 }, (_, n) => steamItem(String(1000 + n), 7));
  const rig = openRig(steamAccount(accountId, 1, { items }));
  rig.world.market.account(accountId).confirms.listings = false;
  await rig.connect();
  await rig.clock.forward(MINUTE);
  const members = items.map(({ id }) => {
    return { accountId, localId: rig.localIdOf(id) ?? '', priceReceiveCents: 700 };
  });
  return {
    rig,
    list: (from: number, to?: number) => {
      const some = { kind: 'LIST', members: members.slice(from, to) } as const;
      return rig.ask({ type: 'command.submit', commandId: randomUUID(), ...some });
    },
    needsSteam: async () => {
      const [status] = await rig.ask({ type: 'refresh.status', accountIds: [accountId] });
      return status?.needsSteam;
    },
  };
}

test('a bulk needs what Steam lets this computer ask, but not while it is turned away', async () => {
  const { rig, list, needsSteam } = await openSeller();
  await list(0, 1);
  expect(await needsSteam()).toBe(false);
  await list(1);
  await rig.clock.forward(30 * SECOND);
  expect(await needsSteam()).toBe(true);
  rig.world.steamSites.shutOut('market-sell', 60 * MINUTE);
  await rig.clock.forward(5 * MINUTE);
  expect(await needsSteam()).toBe(false);
});

test('a bulk needs Steam also while another page is shut for long', async () => {
  const { rig, list, needsSteam } = await openSeller();
  const { steamRests } = rig.engine.context.governors;
  for (let refusals = 0; refusals < 6; refusals += 1) {
    const turn = await rig.during(steamRests.turn('history', 60 * MINUTE), 60 * MINUTE);
    turn.turnedAway();
  }
  await list(0);
  await rig.clock.forward(30 * SECOND);
  expect(await needsSteam()).toBe(true);
});
