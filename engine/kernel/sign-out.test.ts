import { expect, test } from 'vitest';
import { steamAccount } from '#sandbox/steam/accounts.ts';
import { steamItem } from '#sandbox/steam/items.ts';
import { openRig } from '#sandbox/testing.ts';

const MINUTE_MS = 60_000;

test.each([true, false])(
  'a delist that is to be sent again waits for its account, which comes back with cs2 %s',
  async (cs2) => {
    const accountId = 'anna';
    const rig = openRig(steamAccount(accountId, 1, { items: [steamItem('11', 4001)] }));
    const { market, web } = rig.world;
    const listing = market.list(accountId, { assetId: '11', priceCents: 100 });
    await rig.connect();
    await rig.until(() => rig.database.raw.prepare('SELECT 1 FROM venue_order').get());
    web.arrange('market-delist', 'down');
    await rig.ask({ type: 'listing.remove', accountId, listingId: listing.id });
    await rig.until(() => rig.database.actions(accountId, 'READY').length > 0);

    await rig.ask({ type: 'session.signOut', accountId });
    // Whatever still judges the account's work wakes its drivers.
    await rig.during(rig.services.convergenceService.converge(accountId));
    await rig.clock.forward(10 * MINUTE_MS);
    expect(rig.database.actions(accountId)).toMatchObject([{ state: 'READY' }]);

    await rig.ask({ type: 'session.connect', accountId, cs2 });
    await rig.until(() => listing.state === 'cancelled');
  },
  60_000,
);
