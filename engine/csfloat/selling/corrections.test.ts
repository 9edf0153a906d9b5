import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import type { WireResponse } from '#engine/kernel/web.ts';
import { openAnnasDesk } from '#sandbox/csfloat/testing.ts';
import { STRANGER } from '#sandbox/steam/trades/trades.ts';
import { json, type WebFault } from '#sandbox/web/simulated-web.ts';

const MINUTE_MS = 60_000;

/** A desk of which every change on CSFloat is written down, and a way to give the rifle 101 a price there. */
async function openPricedDesk(what: 'listing' | 'reprice', itemListed = {}) {
  const desk = await openAnnasDesk();
  const { csfloat, web, look, list, submit } = desk;
  const listed = what === 'reprice' ? csfloat.list('anna', '101', 80_000) : undefined;
  Object.assign(listed?.item ?? {}, itemListed);
  await look();
  const sent: string[] = [];
  web.listeners.add(({ route, body }) => {
    if (route === 'csfloat-delist') sent.push('taken off');
    if (route === 'csfloat-list' || route === 'csfloat-reprice') sent.push(JSON.parse(body).price);
  });
  return {
    ...desk,
    sent,
    route: listed ? 'csfloat-reprice' : 'csfloat-list',
    prices: () => csfloat.stall('anna').map(({ price }) => price),
    ask: (priceCents: number) =>
      listed
        ? submit({ type: 'csfloat.reprice', listingId: listed.id, priceCents })
        : list(['101'], priceCents),
  };
}

test.each([
  ['listing', 'silent', 'stays', [900, 'taken off', 90_000]],
  ['listing', 'slow', 'is killed', [900, 'taken off', 90_000]],
  ['listing', 'lost', 'is killed', [900, 90_000]],
  ['reprice', 'silent', 'is killed', [900, 'taken off', 90_000]],
  ['reprice', 'lost', 'stays', [900, 90_000]],
] as const)(
  'a %s is corrected before CSFloat has answered (%s), while the desk %s',
  async (what, fault, desk, requests) => {
    const { rig, web, route, ask, ended, restart, prices, sent } = await openPricedDesk(what);
    web.arrange(route, fault);
    await ask(900);
    await rig.clock.forward(3000);
    const correction = await ask(90_000);
    const { rows } = await rig.send({ type: 'work.open', accountIds: ['anna'] });
    expect(rows.map(({ reason }) => reason)).toContain(
      'Waiting for CSFloat to show what became of the earlier price',
    );
    if (desk === 'is killed') await restart();
    expect((await ended(correction, 20 * MINUTE_MS)).at(-1)).toMatch(/ DONE$/);
    expect(prices()).toEqual([90_000]);
    expect(sent).toEqual(requests);
  },
);

test('of several corrections the last one counts, also while the wrong listing is being taken off', async () => {
  const { rig, web, ask, ended, hops, prices, sent } = await openPricedDesk('listing');
  web.arrange('csfloat-list', 'silent');
  web.arrange('csfloat-delist', 'lost');
  await ask(900);
  await rig.clock.forward(1000);
  const replaced = [await ask(80_000), await ask(85_000)];
  await rig.until(() => sent.includes('taken off'));
  const last = await ask(90_000);
  expect(await ended(last, 20 * MINUTE_MS)).toEqual(['CREATE DONE']);
  for (const id of replaced) expect(hops(id).at(-1)).toContain('Superseded by a later request');
  expect(prices()).toEqual([90_000]);
  expect(sent).toEqual([900, 'taken off', 'taken off', 90_000]);
});

test.each([
  ['listing', 'it', 3000, []],
  ['listing', 'it', 35_000, []],
  ['reprice', 'it', 3000, [80_000]],
  ['reprice', 'it', 35_000, [80_000]],
  ['listing', 'its correction', 3000, []],
  ['reprice', 'its correction', 3000, []],
] as const)(
  'a %s does not stand at its price where %s was stopped %i ms after the request went out',
  async (what, stopped, afterMs, before) => {
    const { rig, web, route, ask, restart, prices } = await openPricedDesk(what);
    web.arrange(route, 'slow');
    const slip = await ask(900);
    await rig.clock.forward(afterMs);
    const { rows: out } = await rig.send({ type: 'work.open', accountIds: ['anna'] });
    expect(out).toMatchObject([{ canStop: 1 }]);
    const commandId = stopped === 'it' ? slip : await ask(90_000);
    await rig.ask({ type: 'command.stop', commandId });
    const { rows: stoppedRows } = await rig.send({ type: 'work.open', accountIds: ['anna'] });
    const told = stoppedRows.find((row) => row.commandId === slip);
    if (stopped === 'it') expect(told?.reason).toMatch(/^Stopped\. .* is taken back$/);
    await restart();
    await rig.until(() => prices().includes(900));
    await rig.clock.forward(10 * MINUTE_MS);
    expect(prices()).toEqual(before);
    const { rows } = await rig.send({ type: 'work.open', accountIds: ['anna'] });
    expect(rows[0]).toMatchObject({ memberState: 'COMPLETE' });
  },
);

test('a wrong price that CSFloat confirms after its correction was stopped is taken off', async () => {
  const { rig, web, ask, prices } = await openPricedDesk('reprice');
  web.latencyMs = 20_000;
  await ask(900);
  await rig.until(() => prices().includes(900));
  const commandId = await ask(90_000);
  await rig.ask({ type: 'command.stop', commandId });
  web.latencyMs = 150;
  await rig.clock.forward(10 * MINUTE_MS);
  expect(prices()).toEqual([]);
});

/** What CSFloat tells of an item that the desk does not find. */
const UNTOLD = { asset_id: '777', float_value: 0.5, paint_seed: 3 };

test.each([
  ['item', {}],
  ['item that could not be told', UNTOLD],
])('a delisting of an %s that CSFloat has put off gives way to a new price', async (_, item) => {
  const { csfloat, web, submit, rig, ask, ended, prices } = await openPricedDesk('reprice', item);
  web.arrange('csfloat-delist', json({}, 429, { 'Retry-After': '300' }));
  await submit({ type: 'csfloat.cancel', listingId: csfloat.stall('anna')[0]?.id ?? '' });
  await rig.clock.forward(5000);
  expect(await ended(await ask(90_000))).toEqual(['REPRICE DONE']);
  await rig.clock.forward(10 * MINUTE_MS);
  expect(prices()).toEqual([90_000]);
});

test.each<WebFault | WireResponse>(['silent', 'slow', json({}, 429, { 'Retry-After': '300' })])(
  'a wrong price is corrected although its item was told only after it went out: %s',
  async (fate) => {
    const desk = await openPricedDesk('reprice', UNTOLD);
    const { csfloat, web, rig, look, ask, ended, prices, sent } = desk;
    web.arrange('csfloat-reprice', fate);
    await ask(900);
    await rig.until(() => sent.length > 0);
    const rifle = csfloat.inventory('anna').find((item) => item.asset_id === '101');
    Object.assign(csfloat.stall('anna')[0]?.item ?? {}, rifle);
    await look();
    await ended(await ask(90_000));
    await rig.clock.forward(10 * MINUTE_MS);
    expect(prices()).toEqual([90_000]);
  },
);

test('a wrong price of an item that could not be told is taken off, as it can not be listed anew', async () => {
  const { web, ask, ended, prices } = await openPricedDesk('reprice', UNTOLD);
  web.arrange('csfloat-reprice', 'silent');
  await ask(900);
  expect(await ended(await ask(90_000))).toEqual(['CANCEL DONE']);
  expect(prices()).toEqual([]);
});

test.each([
  ['stopped', /^CREATE STOPPED/],
  ['a day old', /^CREATE FAILED: Asked for on .* ask again$/],
] as const)('a wrong price is taken off also where its correction is %s', async (how, end) => {
  const { rig, web, ask, ended, prices, sent } = await openPricedDesk('listing');
  web.arrange('csfloat-list', 'silent');
  web.arrange('csfloat-delist', 'lost');
  await ask(900);
  await rig.clock.forward(1000);
  const commandId = await ask(90_000);
  if (how === 'a day old') rig.setDeskClock(25 * 60 * MINUTE_MS);
  await rig.until(() => sent.includes('taken off'));
  if (how === 'stopped') await rig.ask({ type: 'command.stop', commandId });
  expect(await ended(commandId, 20 * MINUTE_MS)).toEqual([expect.stringMatching(end)]);
  await rig.until(() => prices().length === 0, 20 * MINUTE_MS);
  expect(sent).not.toContain(90_000);
});

test('a listing that is taken off for its wrong price can be given another one meanwhile', async () => {
  const { rig, csfloat, web, ask, submit, ended, prices, sent } = await openPricedDesk('listing');
  web.arrange('csfloat-list', 'silent');
  web.arrange('csfloat-delist', 'slow');
  await ask(900);
  await rig.clock.forward(1000);
  await ask(90_000);
  await rig.until(() => sent.includes('taken off'));
  const listingId = csfloat.stall('anna')[0]?.id ?? '';
  const last = await submit({ type: 'csfloat.reprice', listingId, priceCents: 95_000 });
  expect(await ended(last, 20 * MINUTE_MS)).toEqual(['CREATE DONE']);
  expect(prices()).toEqual([95_000]);
});

test('where a wrong price can not be taken off, its correction says why and sends nothing', async () => {
  const { web, ask, ended, prices, sent } = await openPricedDesk('reprice');
  web.arrange('csfloat-reprice', 'silent');
  web.arrange('csfloat-delist', json({ message: 'Not now, please.' }, 400), 99);
  await ask(900);
  expect((await ended(await ask(90_000), 20 * MINUTE_MS))[0]).toMatch(
    /still listed at \$9\.00, .* Not now, please\./,
  );
  expect([prices(), sent]).toEqual([[900], [900, 'taken off']]);
});

test.each([
  ['nothing else was asked for', [900], 0],
  ['it was stopped', [], 0],
  ['another price was asked for', [], 0],
  ['another price was refused beside an item that could be listed', [90_000], 0],
  ['the item was listed on Steam', [], 1],
  ['it was listed on Steam, and refused here beside an item that could be listed', [900], 1],
])(
  'of a listing that CSFloat leaves out of its lists for minutes is left what is wanted, where %s',
  async (since, left, onSteam) => {
    const desk = await openPricedDesk('listing');
    const { rig, csfloat, market, trades, web, look, list } = desk;
    const { ask, ended, hops, prices, localId } = desk;
    const account = csfloat.account('anna');
    web.arrange('csfloat-list', 'silent');
    web.onChange = () => {
      account.leftOut = csfloat.stall('anna').map(({ id }) => id);
    };
    const slip = await ask(900);
    await rig.until(() => prices().length === 1);
    if (since === 'it was stopped') await rig.ask({ type: 'command.stop', commandId: slip });
    expect((await ended(slip, 20 * MINUTE_MS))[0]).toContain('so nothing was listed');
    if (since === 'another price was asked for')
      expect((await ended(await ask(90_000)))[0]).toContain('already listed');
    if (since.startsWith('another price was refused')) {
      const offer = trades.send({ from: 'anna', to: STRANGER, gives: ['101'] });
      await look();
      const [refused] = hops(await list(['101', '102'], 90_000));
      expect(refused).toContain('Item is promised');
      trades.cancel(offer.id);
    }
    if (onSteam > 0) {
      const members = [{ accountId: 'anna', localId: localId('101'), priceReceiveCents: 900 }];
      const commandId = randomUUID();
      await rig.ask({ type: 'command.submit', commandId, kind: 'LIST', members });
      await rig.until(() => market.listings('anna').length === 1);
    }
    if (since.includes('on Steam, and refused'))
      expect(hops(await list(['101', '102'], 900))[0]).toContain('Steam');
    web.onChange = () => {};
    account.leftOut = [];
    await rig.clock.forward(30 * MINUTE_MS);
    expect([prices(), market.listings('anna').length]).toEqual([left, onSteam]);
    expect(hops(slip)).toEqual(['CREATE DONE']);
  },
);

test('a listing that was stopped while its answer was on its way is taken off though the stall leaves it out', async () => {
  const { rig, csfloat, web, ask, prices } = await openPricedDesk('listing');
  web.latencyMs = 3000;
  web.onChange = () => {
    csfloat.account('anna').leftOut = csfloat.stall('anna').map(({ id }) => id);
  };
  const commandId = await ask(900);
  await rig.until(() => prices().length === 1);
  await rig.ask({ type: 'command.stop', commandId });
  await rig.clock.forward(10 * MINUTE_MS);
  expect(prices()).toEqual([]);
});

test('the later of two prices counts, though the earlier one took longer to look into', async () => {
  const { rig, csfloat, submit, ended, prices } = await openPricedDesk('reprice');
  const [listing] = csfloat.stall('anna');
  await rig.clock.forward(6 * MINUTE_MS);
  const reprice = (priceCents: number) =>
    submit({ type: 'csfloat.reprice', listingId: listing?.id ?? '', priceCents, force: true });
  const [earlier, later] = [reprice(900), reprice(90_000)];
  await expect(earlier).rejects.toThrow('you asked for something else');
  await ended(await later);
  expect(prices()).toEqual([90_000]);
});

test('a listing that CSFloat shows late gives way to the price that was asked for last', async () => {
  const { rig, csfloat, web, ask, ended, prices } = await openPricedDesk('listing');
  const account = csfloat.account('anna');
  web.arrange('csfloat-list', 'silent');
  await ask(900);
  await rig.until(() => prices().length === 1);
  account.leftOut = csfloat.stall('anna').map(({ id }) => id);
  await rig.clock.forward(10 * MINUTE_MS);
  web.arrange('csfloat-list', 'lost');
  await ask(80_000);
  await rig.clock.forward(1000);
  const last = await ask(90_000);
  account.leftOut = [];
  expect(await ended(last, 20 * MINUTE_MS)).toEqual(['CREATE DONE']);
  expect(prices()).toEqual([90_000]);
});
