import { randomUUID } from 'node:crypto';
import { describe, expect, onTestFinished, test } from 'vitest';
import { OwedConfirmations } from '#engine/db/confirmations/owed-confirmations.ts';
import type { StepRow } from '#engine/db/work/steps.ts';
import { anna, openCsfloatRig } from '#sandbox/csfloat/testing.ts';
import type { EngineRig } from '#sandbox/engine-rig.ts';
import { steamItem } from '#sandbox/steam/items.ts';
import { buyingOn } from '#sandbox/steam/market/buying.ts';
import {
  accountId,
  MINUTE,
  openListedDesk,
  openMarketDesk,
  SECOND,
} from '#sandbox/steam/market/desk.ts';
import { PhonePresser } from '#sandbox/steam/phone.ts';
import { SKIN, TransferRig } from '#sandbox/steam/trades/transfer-rig.ts';

const HOUR = 60 * MINUTE;

/** Starts the engine anew, with a hand on the phone. */
async function withPhone(rig: EngineRig) {
  const phone = new PhonePresser(rig.world);
  rig.restart({ confirmation: phone });
  const hops = () =>
    rig.database.raw
      .prepare(`SELECT * FROM work_step WHERE kind = 'CONFIRM' ORDER BY rowid`)
      .all() as StepRow[];
  const haveEnded = (count: number) =>
    hops().filter(({ state }) => /DONE|FAILED|STOPPED/.test(state)).length === count;
  const endOf = ({ state, reason, command_id }: StepRow) =>
    [state, rig.database.command(command_id)?.state, reason].filter(Boolean).join(', ');
  return {
    phone,
    hops,
    /** How each CONFIRM hop and its command ended, once so many have. */
    ended: (count = 1, withinMs?: number) =>
      rig.until(() => haveEnded(count), withinMs).then(() => hops().map(endOf)),
    gapsInSeconds: () =>
      phone.presses
        .slice(1)
        .map(({ atMs }, index) => Math.floor((atMs - (phone.presses[index]?.atMs ?? 0)) / SECOND)),
  };
}

/** A desk on which so many listings wait for the phone. */
async function openWaitingDesk(count: number) {
  const desk = await openMarketDesk((market) => {
    market.account(accountId).confirms.listings = true;
    for (let id = 1; id <= count; id += 1) market.steam.give(accountId, steamItem(`9${id}`, 7));
  });
  const members = Array.from({ length: count }, (_, index) => ({
    accountId,
    localId: desk.localId(`9${index + 1}`),
    priceReceiveCents: 100,
  }));
  const { rig } = desk;
  await rig.ask({ type: 'command.submit', commandId: randomUUID(), kind: 'LIST', members });
  const owed = () => new OwedConfirmations(rig.database).owed(accountId, rig.clock.text());
  await rig.until(() => owed().length === count, HOUR);
  return { ...desk, owed };
}

test('as the desk ships, a day passes without a press or a listing time', async () => {
  const { rig, web, market, rows, owed } = await openWaitingDesk(2);
  const queries = web.watch('market-history-query');
  await rig.clock.forward(24 * HOUR);
  await rig.ask({ type: 'refresh.now', accountIds: [accountId] });
  expect([owed().length, market.waiting(accountId).length]).toEqual([2, 2]);
  expect(rows(`SELECT id FROM work_step WHERE kind = 'CONFIRM'`)).toEqual([]);
  expect(queries).toEqual([]);
  const times = await rig.ask({ type: 'history.times', accountIds: [accountId], pageSize: 50 });
  expect(times).toMatchObject({ rows: [] });
});

describe('listings', () => {
  test('sixty are pressed in three batches, and each is done only by a walk that shows it', async () => {
    const { rig, web, owed, sellOrders } = await openWaitingDesk(60);
    const { phone, hops, ended, gapsInSeconds } = await withPhone(rig);
    web.misfortune = ({ name }) => (name === 'market-listings' ? 'down' : undefined);
    await rig.connect();
    await rig.clock.forward(4 * MINUTE);
    expect(phone.presses.map(({ targets }) => targets.length)).toEqual([25, 25, 10]);
    expect(gapsInSeconds()).toEqual([60, 60]);
    expect(hops().map(({ state }) => state)).toEqual(Array(60).fill('AWAITING_OBSERVATION'));

    web.calmDown();
    expect(await ended(60, HOUR)).toEqual(Array(60).fill('DONE, COMPLETE'));
    expect([owed(), sellOrders()]).toEqual([[], Array(60).fill('OPEN proven')]);
  });

  test('one that Steam never confirms is pressed twelve times, and never owed again', async () => {
    const { rig, owed } = await openWaitingDesk(1);
    const { phone, ended, gapsInSeconds } = await withPhone(rig);
    phone.ignored.add(owed()[0]?.targetId ?? '');
    await rig.connect();
    expect(await ended(1, 3 * HOUR)).toEqual([
      'FAILED, PARTIAL, Steam still shows it waiting for confirmation after 12 attempts',
    ]);
    await rig.clock.forward(HOUR);
    // Each wait begins with the walk that follows the press.
    const waits = gapsInSeconds().map((seconds) => Math.floor(seconds / 60));
    expect(waits).toEqual([2, 4, ...Array(9).fill(8)]);
  });

  test('a limit holds the next press back, and a press that failed is judged by a walk', async () => {
    const { rig, events, rows } = await openWaitingDesk(1);
    const { phone, hops, ended, gapsInSeconds } = await withPhone(rig);
    phone.troubles.push(0, 5 * MINUTE, new Error('The line broke'));
    await rig.connect();
    await rig.until(() => events('confirmation-throttled').length === 2);
    expect(hops()).toMatchObject([{ state: 'QUEUED', reason: expect.stringMatching(/limiting/) }]);
    expect(await ended(1, HOUR)).toEqual(['DONE, COMPLETE']);
    expect(gapsInSeconds().slice(0, 2)).toEqual([60, 300]);
    expect(rows(`SELECT outcome FROM attempt WHERE action_id = '${hops()[0]?.action_id}'`)).toEqual(
      [{ outcome: 'AMBIGUOUS' }, { outcome: 'SUBMITTED' }],
    );
  });

  test('one that the person declines meanwhile is not pressed again', async () => {
    const { rig, market } = await openWaitingDesk(1);
    const { phone, ended } = await withPhone(rig);
    phone.troubles.push(HOUR);
    await rig.connect();
    await rig.until(() => phone.presses.length === 1);
    market.decline(accountId);
    expect(await ended(1, HOUR)).toEqual([
      expect.stringMatching(/^STOPPED, PARTIAL, The .* ended/),
    ]);
    await rig.clock.forward(HOUR);
    expect(phone.presses).toHaveLength(1);
  });
});

describe('a lower price', () => {
  async function openRepricing() {
    const desk = await openListedDesk();
    const pressing = await withPhone(desk.rig);
    await desk.rig.connect();
    return { ...desk, ...pressing };
  }

  test('is pressed and proven, and so is the next one of the same listing', async () => {
    const { rig, submit, ended, listing, row, phone } = await openRepricing();
    await submit('REPRICE', 900);
    await ended();
    expect(Date.parse(row().reprice_ready_at ?? '')).toBeGreaterThanOrEqual(
      listing.cooldownUntilMs,
    );
    await rig.clock.forward(6 * MINUTE);
    await submit('REPRICE', 800);
    expect(await ended(2)).toEqual(['DONE, COMPLETE', 'DONE, COMPLETE']);
    expect([listing.priceCents, phone.presses.length]).toEqual([800, 2]);
  });

  test('that wants a link from the mail is left to the person', async () => {
    const { rig, market, submit, hops } = await openRepricing();
    market.account(accountId).confirms.lowerPrices = 'email';
    await submit('REPRICE', 900);
    await rig.clock.forward(10 * MINUTE);
    const owed = new OwedConfirmations(rig.database).owed(accountId, rig.clock.text());
    expect([owed.map(({ confirmBy }) => confirmBy), hops()]).toEqual([['email'], []]);
  });

  test('is not pressed together with another target of the same id', async () => {
    const desk = await openRepricing();
    const { rig, market, phone, listingId } = desk;
    const { confirms, buyRequests } = market.account(accountId);
    confirms.buyOrders = true;
    market.onWaiting = () => Object.assign(buyRequests[0] ?? {}, { confirmationId: listingId });
    phone.troubles.push(0);
    phone.ignored.add(listingId);
    await desk.submit('REPRICE', 900);
    await buyingOn(desk).create();
    await rig.until(() => phone.presses.length === 3);
    const pressed = phone.presses.map(({ targets }) => targets.map(({ kind }) => kind).join());
    expect(pressed.slice(1).sort()).toEqual(['BUY_ORDER', 'LISTING_PRICE_CHANGE']);
  });

  test('whose command was stopped is not pressed', async () => {
    const { rig, submit, ended, listing, phone } = await openRepricing();
    phone.troubles.push(2 * MINUTE);
    const { stop } = await submit('REPRICE', 900);
    await rig.until(() => phone.presses.length === 1);
    await stop();
    expect(await ended()).toEqual([expect.stringMatching(/^STOPPED, PARTIAL/)]);
    await rig.clock.forward(10 * MINUTE);
    expect([listing.priceCents, phone.presses.length]).toEqual([1000, 1]);
  });
});

describe('a buy order', () => {
  async function openBuying() {
    const desk = await openMarketDesk((market) => {
      market.account(accountId).confirms.buyOrders = true;
    });
    const pressing = await withPhone(desk.rig);
    await desk.rig.connect();
    const posts = desk.web.watch('market-buy-order');
    return { ...desk, ...pressing, posts, create: buyingOn(desk).create };
  }

  test('takes one press and one more post, and stands once', async () => {
    const { market, create, ended, phone, posts } = await openBuying();
    await create();
    expect(await ended()).toEqual(['DONE, COMPLETE']);
    expect([phone.presses.length, posts.length]).toEqual([1, 2]);
    expect(market.account(accountId).buyOrders).toMatchObject([{ active: true }]);
  });

  test('is pressed again while Steam asks the same, and anew when it asks another', async () => {
    const { rig, market, create, ended, phone, posts } = await openBuying();
    market.onWaiting = (_account, { id }) => phone.presses.length === 0 && phone.ignored.add(id);
    await create();
    await rig.until(() => posts.length === 3);
    await rig.clock.forward(SECOND);
    market.decline(accountId);
    expect(await ended(2, HOUR)).toEqual([
      'STOPPED, PARTIAL, Steam asked for a new confirmation of the buy order',
      'DONE, COMPLETE',
    ]);
    expect(market.account(accountId).buyOrders).toHaveLength(1);
  });
});

describe('an offer', () => {
  async function openTransfer() {
    const rig = await new TransferRig().ready();
    onTestFinished(() => rig.close());
    const pressing = await withPhone(rig);
    await rig.connect();
    return { rig, ...pressing };
  }

  test('of a transfer is pressed, and its items arrive', async () => {
    const { rig, phone, ended } = await openTransfer();
    await rig.submit([SKIN]);
    await rig.reach('DONE');
    expect(await ended()).toEqual(['DONE, COMPLETE']);
    expect(phone.presses).toMatchObject([{ targets: [{ kind: 'TRADE_OFFER', id: rig.offer.id }] }]);
  });

  test('that the person denies meanwhile ends its hop', async () => {
    const { rig, phone, ended } = await openTransfer();
    phone.troubles.push(HOUR);
    await rig.submit([SKIN]);
    await rig.until(() => phone.presses.length === 1);
    rig.world.trades.deny(rig.offer.id);
    expect(await ended()).toEqual([
      'STOPPED, PARTIAL, The offer ended (cancelled by second factor) before it was confirmed',
    ]);
  });
});

describe('the offer that delivers a CSFloat sale', () => {
  /** Sent, and held back from its press by Steam's limit for an hour. */
  async function openDelivery() {
    const rig = await openCsfloatRig(anna());
    const { csfloat, trades } = rig.world;
    const listing = csfloat.list(accountId, '101', 1000);
    const refresh = () => rig.ask({ type: 'refresh.now', accountIds: [accountId] });
    await refresh();
    const sale = csfloat.accept(accountId, csfloat.buyerBuys(accountId, listing.id).id);
    const pressing = await withPhone(rig);
    pressing.phone.troubles.push(HOUR);
    await rig.connect();
    await refresh();
    await rig.ask({
      type: 'csfloat.deliver',
      commandId: randomUUID(),
      accountId,
      tradeId: sale.id,
    });
    await rig.until(() => pressing.phone.presses.length === 1, HOUR);
    return { rig, sale, waiting: () => trades.confirmations(accountId), ...pressing };
  }

  test('is pressed while the sale is pending, and by its deadline at the latest', async () => {
    const { ended, hops, waiting } = await openDelivery();
    expect(hops()).toMatchObject([{ deadline_at: expect.any(String) }]);
    expect([await ended(1, 2 * HOUR), waiting()]).toEqual([['DONE, COMPLETE'], []]);
  });

  test('is never pressed once the sale has failed', async () => {
    const { rig, sale, phone, ended, waiting } = await openDelivery();
    // The offer stays on the phone, since Steam does not hear that it is taken back.
    rig.world.web.misfortune = ({ name }) => (name === 'trade-cancel' ? 'down' : undefined);
    rig.world.csfloat.endSale(accountId, sale.id, 'failed');
    expect(await ended(1, HOUR)).toEqual([
      'STOPPED, PARTIAL, The CSFloat sale is failed; confirming now would give the item away',
    ]);
    await rig.clock.forward(HOUR);
    expect([phone.presses.length, waiting().length]).toEqual([1, 1]);
  });
});
