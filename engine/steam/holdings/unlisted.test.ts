import { expect, onTestFinished, test } from 'vitest';
import { EngineRig } from '#sandbox/engine-rig.ts';
import { steamAccount } from '#sandbox/steam/accounts.ts';
import { steamItem } from '#sandbox/steam/items.ts';
import { STRANGER } from '#sandbox/steam/trades/trades.ts';

const MINUTE = 60_000;

test('items that the game does not list are gone only once all are known to have left', async () => {
  const rig = new EngineRig([
    steamAccount('ada', 1, { items: [steamItem('5', 7), steamItem('7', 9)] }),
    steamAccount('ben', 2),
  ]);
  onTestFinished(() => rig.close());
  const { market, steam, trades } = rig.world;
  await rig.connect();
  await rig.clock.forward(5 * MINUTE);

  steam.behaviour.itemType = 101;
  rig.restart();
  await rig.connect();
  await rig.clock.forward(30 * MINUTE);
  const states = () =>
    rig.accountIds.map((id) => rig.engine.context.ports.gc.connectionStatus(id).state);
  const places = () => rig.database.items('ada').map(({ location }) => location);
  expect([states(), places()]).toEqual([
    ['DISCONNECTED', 'CONNECTED'],
    ['MAIN', 'MAIN'],
  ]);

  const { id } = trades.send({ from: 'ada', to: STRANGER, gives: ['5'] });
  trades.confirm(id);
  trades.accept(id);
  const listing = market.list('ada', { assetId: '7', priceCents: 100 });
  await rig.clock.forward(30 * MINUTE);
  expect(states()[0]).toBe('DISCONNECTED');
  market.buyerBuys('ada', listing.id);
  await rig.until(() => states()[0] === 'CONNECTED', 120 * MINUTE);
  await rig.clock.forward(MINUTE);
  expect(places()).toEqual(['MISSING', 'MISSING']);
});

test('an inventory that a reversed trade has emptied is believed to be empty', async () => {
  const rig = new EngineRig([steamAccount('ada', 1)]);
  onTestFinished(() => rig.close());
  const { steam, trades } = rig.world;
  trades.state.assetIds = 'kept';
  const { id } = trades.send({ from: STRANGER, to: 'ada', gives: [steamItem('5', 7)] });
  const trade = trades.accept(id);
  await rig.connect();
  await rig.clock.forward(5 * MINUTE);

  steam.behaviour.itemType = 101;
  rig.restart();
  trades.reverse(trade?.id ?? '');
  await rig.connect();
  await rig.until(
    () => rig.database.itemByAssetId('ada', '5')?.location === 'MISSING',
    120 * MINUTE,
  );
});
