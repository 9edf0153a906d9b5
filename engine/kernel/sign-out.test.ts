import { expect, test } from 'vitest';
import { loose, openDesk } from '#sandbox/command-desk.ts';
import { openAnnasDesk } from '#sandbox/csfloat/testing.ts';
import { steamAccount } from '#sandbox/steam/accounts.ts';
import { steamItem } from '#sandbox/steam/items.ts';
import { openRig } from '#sandbox/testing.ts';

const MINUTE_MS = 60_000;

test.each([
  [true, false],
  [false, false],
  [true, true],
])(
  'a delist that is to be sent again waits for its account, which comes back with cs2 %s, its turn come %s',
  async (cs2, waitsForBudget) => {
    const accountId = 'anna';
    const rig = openRig(steamAccount(accountId, 1, { items: [steamItem('11', 4001)] }));
    const { market, web } = rig.world;
    const listing = market.list(accountId, { assetId: '11', priceCents: 100 });
    await rig.connect();
    await rig.until(() => rig.database.raw.prepare('SELECT 1 FROM venue_order').get());
    web.arrange('market-delist', 'down');
    await rig.ask({ type: 'listing.remove', accountId, listingId: listing.id });
    await rig.until(() => rig.database.actions(accountId, 'READY').length > 0);
    if (waitsForBudget) {
      const { bucket } = rig.engine.context.governors.forMutation(accountId, 'REMOVE_SELL_LISTING');
      for (let token = 0; token < 9; token += 1) bucket.debit();
      await rig.clock.forward(6000);
    }

    await rig.ask({ type: 'session.signOut', accountId });
    // Whatever still judges the account's work wakes its drivers.
    await rig.during(rig.services.convergenceService.converge(accountId));
    await rig.clock.forward(10 * MINUTE_MS);
    const [delist, ...others] = rig.database.actions(accountId);
    expect([delist?.state, others]).toEqual(['READY', []]);

    await rig.ask({ type: 'session.connect', accountId, cs2 });
    await rig.until(() => listing.state === 'cancelled');
  },
);

test.each([
  ['LIST', 'LIST DONE'],
  ['REPRICE', 'EDIT_PRICE AWAITING_OBSERVATION'],
] as const)(
  'a %s of a signed-out account says so, and goes out once it is connected',
  async (kind, sent) => {
    const { rig, members, submit, hops, listElsewhere } = await openDesk({ anna: loose(['1']) });
    if (kind === 'REPRICE') {
      await listElsewhere(['1']);
      await rig.clock.forward(30 * MINUTE_MS);
    }
    void rig.engine.context.locks.run('anna', () => rig.clock.sleep(1000));
    const commandId = await submit(kind, members(['1'], { priceReceiveCents: 500 }));
    await rig.ask({ type: 'session.signOut', accountId: 'anna' });
    await rig.clock.forward(10 * MINUTE_MS);
    const { rows } = await rig.send({ type: 'work.open', accountIds: ['anna'] });
    const reason = expect.stringContaining('signed out of Steam');
    expect(rows).toMatchObject([{ memberState: 'QUEUED', reason }]);
    await rig.connect();
    await rig.until(() => hops(commandId).includes(sent));
  },
);

test.each(['signed out', 'not signed in since the start'])(
  'a CSFloat sale is told while its seller is %s, and nothing is asked of Steam',
  async (how) => {
    const { rig, csfloat, market, web, look } = await openAnnasDesk();
    const accountId = 'anna';
    const { id } = csfloat.list(accountId, '101', 500);
    const onSteam = market.list(accountId, { assetId: '102', priceCents: 100 });
    await look();
    web.arrange('market-delist', 'down');
    await rig.ask({ type: 'listing.remove', accountId, listingId: onSteam.id });
    await rig.until(() => rig.database.actions(accountId, 'READY').length > 0);
    if (how === 'signed out') await rig.ask({ type: 'session.signOut', accountId });
    else rig.restart();
    const asked = new Set<string>();
    web.listeners.add(({ route }) => void asked.add(route.split('-')[0] ?? ''));
    csfloat.buyerBuys(accountId, id);
    await rig.clock.forward(30 * MINUTE_MS);
    const { rows } = await rig.send({ type: 'waiting.open', accountIds: [accountId] });
    expect(rows).toMatchObject([{ kind: 'CSFLOAT_SALE', wants: 'accept' }]);
    expect([...asked]).toEqual(['csfloat']);

    await rig.connect();
    await rig.until(() => onSteam.state === 'cancelled');
  },
);
