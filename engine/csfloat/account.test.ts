import { randomUUID } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { itemUseRefusal } from '#engine/db/holdings/use-guards.ts';
import { setMarketplaceProtection } from '#engine/db/protection.ts';
import { csfloatKeyOf } from '#sandbox/csfloat/state.ts';
import {
  anna,
  connectKey,
  eventsOf,
  openAnnasDesk,
  openCsfloatRig,
} from '#sandbox/csfloat/testing.ts';
import { steamAccount } from '#sandbox/steam/accounts.ts';
import { openRig } from '#sandbox/testing.ts';
import { json, page } from '#sandbox/web/simulated-web.ts';

const of = { accountId: 'anna', venue: 'csfloat' } as const;
const KEY = csfloatKeyOf('anna');

test('one key brings balance, stall, buy orders and trades, and is kept only in the vault', async () => {
  const rig = openRig(anna());
  const { csfloat, web } = rig.world;
  csfloat.list('anna', '101', 500);
  csfloat.buyerBuys('anna', csfloat.list('anna', '102', 900).id);
  csfloat.placeBuyOrder('anna', { expression: 'DefIndex == 7', price: 30, qty: 2 });
  await rig.connect();
  await rig.clock.forward(5000);
  const heard = web.watch();
  const answer = await connectKey(rig, 'anna');
  expect(answer).toEqual({ kind: 'connected', remoteSteamId: anna().steamId64, generation: 1 });
  await rig.clock.forward(5000);

  const status = await rig.ask({ type: 'marketplace.status', ...of });
  expect(status).toMatchObject({
    status: 'CONNECTED',
    availableCents: 50_000,
    pendingCents: 882,
    stall: { away: false, public: true },
    standing: { standing: 'excellent' },
  });
  const book = async (book: 'listings' | 'sales' | 'inventory') =>
    (await rig.ask({ type: 'csfloat.page', accountId: 'anna', book })).rows;
  expect(await book('listings')).toMatchObject([
    {
      state: 'listed',
      priceCents: 500,
      localId: rig.database.itemByAssetId('anna', '101')?.local_id,
    },
    { state: 'sold', priceCents: 900 },
  ]);
  expect(await book('sales')).toMatchObject([{ state: 'queued' }]);
  expect(await book('inventory')).toHaveLength(4);
  const orders = await rig.ask({ type: 'buyOrders.read', accountIds: ['anna'] });
  expect(orders).toMatchObject({ rows: [{ hashName: null, editable: false, openCents: 60 }] });

  const keys = heard.map(({ route, headers }) => [
    route.startsWith('csfloat'),
    headers.get('authorization'),
  ]);
  expect(new Set(keys.map(String))).toContain(`true,${KEY}`);
  expect(keys.filter(([isCsfloat, key]) => isCsfloat !== (key === KEY))).toEqual([]);
  expect(await rig.vault.get('csfloat-api-key:anna:1')).toBe(KEY);
  const path = rig.database.raw.name;
  const kept = [path, `${path}-wal`].map((file) => readFileSync(file, 'latin1'));
  for (const secret of [KEY, 'mail.example', 'ownToken', 'acct_sandbox', 'last4']) {
    expect([...kept, JSON.stringify([answer, status])].join().includes(secret), secret).toBe(false);
  }
});

test.each([
  ['a wrong key', 'wrong', { kind: 'rejected', reason: 'csfloat-invalid-key' }],
  ['a blank key', ' ', { kind: 'rejected', reason: 'csfloat-invalid-key' }],
  ["another's key", csfloatKeyOf('bert'), { kind: 'identity-mismatch' }],
  ['a check that is put off', KEY, { kind: 'unavailable', reason: 'csfloat-throttled' }],
])('%s leaves the connection as it is', async (_what, key, answer) => {
  const rig = await openCsfloatRig(anna(), steamAccount('bert', 2));
  if (key === KEY) rig.world.web.arrange('csfloat-me', 'limited');
  const connected = await rig.ask({ type: 'marketplace.status', ...of });
  expect(await connectKey(rig, 'anna', key)).toMatchObject(answer);
  expect(await rig.ask({ type: 'marketplace.status', ...of })).toEqual(connected);
  const gone = await rig.ask({ type: 'marketplace.disconnect', ...of, mode: 'disconnect' });
  expect(gone).toMatchObject({
    status: 'DISCONNECTED',
    generation: 2,
    availableCents: null,
    standing: null,
  });
  await connectKey(rig, 'anna', key);
  expect(await rig.ask({ type: 'marketplace.status', ...of })).toEqual(gone);
});

test('a new key takes the place of one that the vault cannot read, and a forgotten one is gone', async () => {
  const rig = await openCsfloatRig(anna());
  const { get } = rig.vault;
  rig.vault.get = (key) =>
    key.endsWith(':anna:1') ? Promise.reject(new Error('Sealed')) : get(key);
  expect(await rig.ask({ type: 'marketplace.refresh', ...of })).toMatchObject({
    status: 'UNAVAILABLE',
  });
  const connect = () => rig.send({ type: 'marketplace.connect', ...of, apiKey: KEY });
  const both = await rig.during(Promise.all([connect(), connect()]));
  expect(both).toMatchObject([{ generation: 2 }, { generation: 3 }]);
  const held = () =>
    Promise.all([1, 2, 3].map((version) => get(`csfloat-api-key:anna:${version}`)));
  expect(await held()).toEqual([null, null, KEY]);
  expect(await rig.ask({ type: 'marketplace.refresh', ...of })).toMatchObject({
    status: 'CONNECTED',
  });
  await rig.ask({ type: 'marketplace.disconnect', ...of, mode: 'forget' });
  expect(await held()).toEqual([null, null, null]);
});

test.each([
  ['401', json({}, 401), 'INVALID_KEY'],
  ['403', json({}, 403), 'RESTRICTED'],
  ['the page of a guard', page('<html>Just a moment...</html>', 403), 'THROTTLED'],
  ['429', json({}, 429, { 'X-RateLimit-Reset': '30' }), 'THROTTLED'],
  ['502', json({}, 502), 'UNAVAILABLE'],
] as const)(
  'a status read answered with %s marks the connection until CSFloat answers again',
  async (_what, answer, status) => {
    const rig = await openCsfloatRig(anna());
    rig.world.web.arrange('csfloat-me', answer);
    expect(await rig.ask({ type: 'marketplace.refresh', ...of })).toMatchObject({ status });
    await expect(rig.ask({ type: 'marketplace.stall', ...of, away: true })).rejects.toThrow(
      'Connect CSFloat first',
    );
    await rig.until(
      () => rig.services.csfloatAccount.status('anna').status === 'CONNECTED',
      20 * 60_000,
    );
  },
);

test('a rejected key stays so until CSFloat takes it, whatever fails meanwhile', async () => {
  const rig = await openCsfloatRig(anna());
  const { web } = rig.world;
  const heard = web.watch('csfloat-me');
  for (const status of [401, 500, 502, 500]) {
    web.arrange('csfloat-me', json({}, status));
    expect(await rig.ask({ type: 'marketplace.refresh', ...of })).toMatchObject({
      status: 'INVALID_KEY',
      reason: 'csfloat-invalid-key',
    });
  }
  expect(heard).toHaveLength(4);
  // The key is taken, though what CSFloat tells has another form.
  web.arrange('csfloat-me', json({ user: {} }));
  expect(await rig.ask({ type: 'marketplace.refresh', ...of })).toMatchObject({
    status: 'CONNECTED',
  });
});

test('an answer that comes after a disconnect connects nothing', async () => {
  const rig = await openCsfloatRig(anna());
  const read = rig.services.csfloatAccount.refreshStatus('anna');
  await rig.send({ type: 'marketplace.disconnect', ...of, mode: 'disconnect' });
  expect(await rig.during(read)).toMatchObject({ status: 'DISCONNECTED', flags: {} });
});

test('a suspension is told once, keeps the stall away, and its end is told too', async () => {
  const rig = await openCsfloatRig(anna());
  const until = new Date(rig.clock.now().getTime() + 3_600_000).toISOString();
  rig.world.csfloat.account('anna').suspendedUntil = until;
  const away = await rig.ask({ type: 'marketplace.stall', ...of, away: true });
  expect(away).toMatchObject({ stall: { away: true }, restriction: { until, state: 'suspended' } });
  await expect(rig.ask({ type: 'marketplace.stall', ...of, away: false })).rejects.toThrow(
    'CSFloat refused: your account is suspended',
  );
  await rig.clock.forward(2 * 3_600_000);
  expect(eventsOf(rig, 'csfloat-suspended')).toMatchObject([{ until }]);
  expect(eventsOf(rig, 'csfloat-suspension-lifted')).toMatchObject([{ until, stallAway: true }]);
});

test('a change of the stall whose answer is lost shows what CSFloat reads back', async () => {
  const rig = await openCsfloatRig(anna());
  rig.world.web.arrange('csfloat-settings', 'silent');
  await expect(rig.ask({ type: 'marketplace.stall', ...of, stallPublic: false })).rejects.toThrow(
    'CSFloat did not answer. The setting shows what CSFloat reads back.',
  );
  expect(rig.services.csfloatAccount.status('anna').stall).toEqual({ away: false, public: false });
});

test('a saved key is taken into use again without being typed, and a forgotten one is not', async () => {
  const rig = await openCsfloatRig(anna());

  await rig.ask({ type: 'marketplace.disconnect', ...of, mode: 'disconnect' });
  expect(await rig.ask({ type: 'marketplace.connect', ...of })).toMatchObject({
    kind: 'connected',
  });
  await rig.ask({ type: 'marketplace.disconnect', ...of, mode: 'forget' });
  await expect(rig.ask({ type: 'marketplace.connect', ...of })).rejects.toThrow('paste one');
});

test.each(['disconnect', 'forget'] as const)(
  'after "%s", what was for sale on CSFloat can be sold on Steam, and the way there is told',
  async (mode) => {
    const { rig, csfloat, localId, look } = await openAnnasDesk();
    const [listed, sold] = ['101', '102'].map((id) => csfloat.list('anna', id, 500));
    csfloat.buyerBuys('anna', sold?.id ?? '');
    await look();

    expect(await rig.ask({ type: 'marketplace.status', ...of })).toMatchObject({
      openSales: ['AK-47 | Redline (Field-Tested)'],
    });
    await rig.ask({ type: 'marketplace.disconnect', ...of, mode });
    csfloat.delist('anna', listed?.id ?? '');
    await rig.clock.forward(60 * 60_000);
    const refusal = () =>
      itemUseRefusal(rig.database, 'anna', localId('101'), 'steam-list', rig.clock.text());
    expect(refusal()).toMatch(/not connected.*Connect it, or switch off the protection/);
    setMarketplaceProtection(rig.database, false);
    expect(refusal()).toBeNull();
    setMarketplaceProtection(rig.database, true);
    await connectKey(rig, 'anna');
    await look();
    expect(refusal()).toBeNull();
  },
);

test('a listing on Steam waits for the first looks with another key', async () => {
  const { rig, market, localId } = await openAnnasDesk();
  await connectKey(rig, 'anna');
  const members = [{ accountId: 'anna', localId: localId('101'), priceReceiveCents: 500 }];
  await rig.ask({ type: 'command.submit', commandId: randomUUID(), kind: 'LIST', members });
  await rig.until(() => market.listings('anna').length === 1);
});

test('nothing is listed on Steam that may stand in a CSFloat stall which the desk has never seen open', async () => {
  const rig = openRig(anna());
  const { csfloat, market } = rig.world;
  csfloat.list('anna', '101', 500);
  csfloat.account('anna').away = true;
  await rig.connect();
  await connectKey(rig, 'anna');
  await rig.clock.forward(5 * 60_000);
  const list = (assetId: string) => {
    const localId = rig.localIdOf(assetId) ?? '';
    const members = [{ accountId: 'anna', localId, priceReceiveCents: 500 }];
    return rig.ask({ type: 'command.submit', commandId: randomUUID(), kind: 'LIST', members });
  };
  await expect(list('101')).rejects.toThrow('Show the stall');
  await rig.ask({ type: 'marketplace.stall', ...of, away: false });
  await rig.clock.forward(10_000);
  await rig.ask({ type: 'marketplace.stall', ...of, away: true });
  await rig.clock.forward(10_000);
  await expect(list('101')).rejects.toThrow('committed to CSFloat listing');
  await list('102');
  await rig.until(() => market.listings('anna').length === 1);
});

test.each([
  ['has another form', json({ user: {} })],
  ['fails', json({ code: 1, message: 'internal error' }, 500)],
  ['is turned away by a page', page('Sorry, you have been blocked', 403)],
])(
  'an item is listed on Steam though what CSFloat tells of the account %s',
  async (_how, answer) => {
    const { rig, market, web, localId } = await openAnnasDesk();
    web.arrange('csfloat-me', answer, 999);
    await rig.clock.forward(35 * 60_000);
    const members = [{ accountId: 'anna', localId: localId('101'), priceReceiveCents: 500 }];
    await rig.ask({ type: 'command.submit', commandId: randomUUID(), kind: 'LIST', members });
    await rig.until(() => market.listings('anna').length === 1);
  },
);

test('while CSFloat is away, a listing on Steam is refused with since when it has not answered', async () => {
  const { rig, web, localId } = await openAnnasDesk();
  const readAt = rig.database.latestCompleteObservation('anna', 'csfloat-stall')?.finished_at;
  web.misfortune = ({ name }) => (name.startsWith('csfloat') ? 'down' : undefined);
  await rig.clock.forward(10 * 60_000);
  await rig.ask({ type: 'marketplace.refresh', ...of });
  const now = rig.clock.text();
  expect(itemUseRefusal(rig.database, 'anna', localId('101'), 'steam-list', now)).toContain(
    `CSFloat has not answered since ${readAt}`,
  );
});
