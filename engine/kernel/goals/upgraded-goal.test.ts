import { rmSync } from 'node:fs';
import { expect, test } from 'vitest';
import { longAgo, OldRecord } from '#engine/db/schema/upgrades/testing.ts';
import { accountId, MINUTE, openMarketDesk, RIFLE } from '#sandbox/steam/market/desk.ts';

test('the goal of an upgraded record is listed once, and not again after the trader took it off', async () => {
  const desk = await openMarketDesk();
  const { rig, market } = desk;
  const { local_id, def_index, quality, stable_key, kit, unit_kind, group_key } =
    rig.database.itemByAssetId(accountId, RIFLE)!;
  const old = new OldRecord();
  const steamId64 = rig.world.steam.account(accountId).steamId64;
  old.raw.prepare('UPDATE account SET steam_id64 = ? WHERE id = ?').run(steamId64, accountId);
  old.put('item', {
    ...{ local_id, def_index, quality, stable_key, kit, unit_kind, group_key },
    account_id: accountId,
    current_asset_id: RIFLE,
    location: 'MAIN',
    quantity: 1,
    first_seen_obs: 1,
    last_seen_obs: 1,
  });
  old.put('desired_state', {
    id: 'goal',
    account_id: accountId,
    target_kind: 'sell-listing',
    target_id: local_id,
    version: 1,
    intent: 'LISTED_AT',
    params_json: '{"priceReceiveCents":500}',
    created_at: longAgo,
  });
  const path = rig.database.raw.name;
  rig.database.close();
  rmSync(path);
  old.raw.prepare('VACUUM INTO ?').run(path);

  const sent = desk.web.watch('market-sell');
  await desk.restart();
  await rig.clock.forward(5 * MINUTE);
  const [listing, ...others] = market.listings(accountId);
  expect([listing, others]).toMatchObject([{ assetId: RIFLE, priceCents: 500 }, []]);
  expect(rig.database.actions(accountId)).toMatchObject([{ state: 'DONE', desired_id: 'goal' }]);

  market.delist(accountId, listing!.id);
  await rig.clock.forward(30 * MINUTE);
  expect(desk.sellOrders()).toEqual(['ENDED_CANCELLED_EXTERNALLY proven']);
  expect(rig.database.desiredState('goal')?.suspended_reason).not.toBeNull();
  expect(sent).toHaveLength(1);
});
