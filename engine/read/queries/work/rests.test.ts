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
  await rig.clock.forward(150_000);
  const waits = await Promise.all(
    rig.accountIds.map(async (accountId) => {
      const { rows } = await rig.ask({ type: 'work.open', accountIds: [accountId] });
      return rows.filter((row) => row.memberState === 'RETRYING').map((row) => row.retryAt ?? '');
    }),
  );
  expect(waits).not.toContainEqual([]);
  const [end = '', ...others] = new Set(waits.flat());
  expect([end > rig.clock.text(), others]).toEqual([true, []]);
});

test('what Steam has put off is queued like the others once its time has come', async () => {
  const { rig, members, submit } = await openDesk({ anna: loose(ids(40)) });
  rig.world.market.account('anna').isGoodDay = false;
  await submit('LIST', members(ids(40), { priceReceiveCents: 500 }));
  const putOff = new Set<string>();
  for (let looks = 0; looks < 40; looks += 1) {
    await rig.clock.forward(3000);
    const { rows } = await rig.ask({ type: 'work.open', accountIds: ['anna'] });
    const retrying = rows.filter((row) => row.memberState === 'RETRYING');
    for (const row of retrying) putOff.add(row.memberId);
    expect(retrying.filter(({ retryAt }) => (retryAt ?? '') < rig.clock.text())).toEqual([]);
  }
  expect(putOff.size).toBeGreaterThan(0);
});
