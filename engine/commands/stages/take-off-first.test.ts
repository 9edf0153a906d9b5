/*
 * Puts a listing on the simulated market that the engine was told had failed, then asks for other
 * prices and watches the old one go. The first sell request makes the listing and still gets a
 * 502, so the engine learns of it only later. The tests then hold back the budget, fill the
 * phone's waiting places or keep a long bulk running, and look at which prices are left.
 */
import { expect, test } from 'vitest';
import { loose, openDesk } from '#sandbox/command-desk.ts';
import { json } from '#sandbox/web/simulated-web.ts';

const MINUTE = 60_000;
const NOT_NOW = json({ success: false, message: 'There was a problem listing your item.' }, 502);

/** Steam has made a listing at 1590 though it said "not now". */
async function openWithSlip(state: 'active' | 'to-confirm') {
  const desk = await openDesk({ anna: loose(['1', '2']) });
  const { rig, members, submit } = desk;
  const { market, web } = rig.world;
  // Limits the trick to one request; otherwise a later sell request would make another listing at
  // 1590 and fail as well.
  let isMade = false;
  web.listeners.add(({ route }) => {
    if (route !== 'market-sell' || isMade) return;
    isMade = true;
    market.list('anna', { assetId: '1', priceCents: 1590, state });
    web.arrange(route, NOT_NOW);
  });
  await submit('LIST', members(['1'], { priceReceiveCents: 1590 }));
  await rig.clock.forward(200);
  const pricesOf = (wanted: string) =>
    market
      .listings('anna')
      .filter(({ assetId }) => assetId === wanted)
      .map(({ priceCents }) => priceCents);
  return { ...desk, market, pricesOf };
}

test('a price that was replaced while it waited for its turn stays replaced', async () => {
  const { rig, members, submit, hops, pricesOf } = await openWithSlip('active');
  const { bucket } = rig.engine.context.governors.forMutation('anna', 'CREATE_SELL_LISTING');
  // A hundred debits leave the bucket without room for a sell request, so the correction is still
  // waiting when the reprice comes. It is repeated after the steps in between, as time and the
  // sync could let the correction through.
  const drain = () => {
    for (let spent = 0; spent < 100; spent += 1) bucket.debit();
  };
  drain();
  const correction = await submit('LIST', members(['1'], { priceReceiveCents: 159_000 }));
  await rig.clock.forward(200);
  drain();
  await rig.ask({ type: 'market.sync', accountId: 'anna' });
  drain();
  await rig.during(submit('REPRICE', members(['1'], { priceReceiveCents: 150_000 })));
  await rig.until(() => !pricesOf('1').includes(1590), 60 * MINUTE);
  await rig.clock.forward(15 * MINUTE);
  expect([hops(correction), pricesOf('1')]).toEqual([
    ['LIST FAILED: Superseded by a later request'],
    [150_000],
  ]);
});

test('a wrong price is taken off the phone also while no more listings may wait there', async () => {
  const { rig, members, submit, market, pricesOf } = await openWithSlip('to-confirm');
  market.account('anna').confirms.listings = true;
  // The unknown listing of item 1 already fills this one place, so the new price can't be listed
  // until the old one is gone.
  market.account('anna').mostToConfirm = 1;
  await submit('LIST', members(['2'], { priceReceiveCents: 500 }));
  await submit('LIST', members(['1'], { priceReceiveCents: 159_000 }));
  await rig.until(() => !pricesOf('1').includes(1590), 15 * MINUTE);
});

test('a wrong price is taken off before the bulk that it went out with goes on', async () => {
  const assetIds = Array.from({ length: 60 }, (_, n) => String(n + 1));
  const { rig, members, submit } = await openDesk({ anna: loose(assetIds) });
  const { market } = rig.world;
  await submit('LIST', members(assetIds, { priceReceiveCents: 1590 }));
  await rig.until(() => market.listings('anna').length > 0);
  const [slip] = market.listings('anna');
  await submit('LIST', members([slip?.assetId ?? ''], { priceReceiveCents: 159_000 }));
  await rig.until(() => market.listings('anna').some(({ priceCents }) => priceCents === 159_000));
  expect(market.listings('anna')).not.toContain(slip);
  // Of 60 items fewer than 20 are up when the new price appears, so the correction did not wait
  // for the rest of the bulk.
  expect(market.listings('anna').length).toBeLessThan(20);
});
