import { expect, test } from 'vitest';
import { ids, loose, openDesk } from '#sandbox/command-desk.ts';
import { MARKET_CHANGES } from '#sandbox/steam/sites.ts';

test('all that Steam turned away counts down to the end of its latest pause, on every account', async () => {
  const desk = await openDesk({ anna: loose(ids(2)), ben: loose(ids(2, 101)) });
  const { rig, members, submit } = desk;
  const priced = { priceReceiveCents: 500 };
  rig.world.steamSites.shutOut(MARKET_CHANGES, 200_000);
  await submit('LIST', [...members(ids(2), priced), ...members(ids(2, 101), priced, 'ben')]);
  // After the first pause one of them has tried again, and was told to wait for longer.
  await rig.clock.forward(90_000);
  const waits = await Promise.all(
    rig.accountIds.map(async (accountId) => {
      const { rows } = await rig.ask({ type: 'work.open', accountIds: [accountId] });
      return rows.filter((row) => row.memberState === 'RETRYING').map((row) => row.retryAt ?? '');
    }),
  );
  expect(waits.map((rows) => rows.length)).toEqual([2, 2]);
  const [end = '', ...others] = new Set(waits.flat());
  expect([end > rig.clock.text(), others]).toEqual([true, []]);
});
