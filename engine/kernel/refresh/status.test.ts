import { expect, test } from 'vitest';
import { steamAccount } from '#sandbox/steam/accounts.ts';
import { accountId, SECOND } from '#sandbox/steam/market/desk.ts';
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
