import { expect, test, vi } from 'vitest';
import {
  accountId,
  type MarketDesk,
  MINUTE,
  openListedDesk,
  openMarketDesk,
  RIFLE,
  SECOND,
} from '#sandbox/steam/market/desk.ts';
import { LARGEST_CENTS } from '#shared/money/fees.ts';

const DONE = [['DONE', null]];
const standingId = ({ market }: MarketDesk) => market.listings(accountId)[0]!.id;
const loneHop = ({ rows }: MarketDesk) =>
  rows<{ state: string; reason: string }>(
    `SELECT state, reason FROM work_step WHERE kind = 'DELIST'`,
  )[0];
const loneEnd = async (desk: MarketDesk) => {
  await desk.rig.until(() => /DONE|FAILED/.test(loneHop(desk)?.state ?? ''), 30 * MINUTE);
  return loneHop(desk);
};

test('refused, listed again, shown, delisted and gone, the item can be listed a third time', async () => {
  const desk = await openMarketDesk();
  const { wallet } = desk.market.account(accountId);
  wallet.maxBalanceCents = wallet.balanceCents + 1500;
  const refused = await desk.submit('LIST', 2000);
  expect(await refused.ended()).toEqual([['FAILED', expect.stringMatching(/^wallet-balance-cap/)]]);
  await desk.walk();
  expect(await (await desk.submit('LIST', 1000)).ended()).toEqual(DONE);
  await desk.rig.ask({ type: 'listing.remove', accountId, listingId: standingId(desk) });
  expect(await loneEnd(desk)).toEqual({ state: 'DONE', reason: null });
  await desk.lookAtAll();
  expect(desk.sellOrders().map((order) => order.split(' ')[0])).toEqual([
    'ENDED_NOT_APPLIED',
    'ENDED_CANCELLED_BY_US',
  ]);
  expect(await (await desk.submit('LIST', 900)).ended()).toEqual(DONE);
  expect(desk.market.listings(accountId)).toMatchObject([{ assetId: RIFLE, priceCents: 900 }]);
});

test.each([
  ['silent', 1, 1, DONE],
  ['cut', 1, 1, DONE],
  ['overdue', 1, 1, DONE],
  ['lost', 1, 2, DONE],
  ['down', 2, 2, [['FAILED', 'Steam never showed the listing after 2 attempts']]],
] as const)(
  'a listing whose request is %s %i times is sent %i times',
  async (fault, times, sends, end) => {
    const desk = await openMarketDesk();
    const heard = desk.web.watch('market-sell');
    desk.web.arrange('market-sell', fault, times);
    expect(await (await desk.submit('LIST', 1000)).ended()).toEqual(end);
    expect(heard).toHaveLength(sends);
    expect(desk.sellOrders()).toEqual([end === DONE ? 'OPEN proven' : 'ENDED_NOT_APPLIED proven']);
  },
);

test('a listing that never reached Steam goes out after an outage, though the reads are seldom by then', async () => {
  const { rig, market, web, submit } = await openMarketDesk();
  web.arrange('market-sell', 'lost');
  web.arrange('market-listings', 'down', 1000);
  await submit('LIST', 1000);
  await rig.clock.forward(20 * MINUTE);
  web.mend('market-listings');
  await rig.until(() => market.listings(accountId).length > 0, 150 * MINUTE);
});

test.each([
  ['said yes to', undefined, 4],
  ['took without a clear answer', 'garbled', 2],
] as const)('a listing that Steam %s is sent once, though old pages lack it', async (...terms) => {
  const [_how, fault, oldPages] = terms;
  const desk = await openMarketDesk((market) =>
    market.list(accountId, { assetId: '900', priceCents: 5 }),
  );
  const heard = desk.web.watch('market-sell');
  if (fault) desk.web.arrange('market-sell', fault);
  desk.web.onChange = () => desk.web.arrange('market-listings', 'old', oldPages);
  const { ended } = await desk.submit('LIST', 1000);
  expect([await ended(), heard.length]).toEqual([DONE, 1]);
});

test.each([
  ['confirm', 'OPEN proven', DONE],
  ['decline', 'ENDED_LAPSED probable', [['FAILED', 'It was not confirmed']]],
] as const)(
  'a listing waits for the phone, and is not resent, until the owner does %s',
  async (answer, end, told) => {
    const desk = await openMarketDesk();
    desk.market.account(accountId).confirms.listings = true;
    const heard = desk.web.watch('market-sell');
    const listing = await desk.submit('LIST', 1000);
    await desk.rig.clock.forward(10 * MINUTE);
    expect(listing.action()?.state).toBe('AWAITING_OBSERVATION');
    expect(desk.rig.services.marketService.needs(listing.action()!)).toEqual({
      kind: 'person',
      what: 'Confirm the listing in the Steam mobile app',
    });
    desk.market[answer](accountId);
    expect(await listing.ended()).toEqual(told);
    await desk.lookAtAll();
    expect([heard.length, desk.sellOrders()]).toEqual([1, [end]]);
  },
);

test('a listing whose item is used up before it was confirmed has lapsed, however long Steam refused its history', async () => {
  const desk = await openMarketDesk();
  const { rig, market } = desk;
  market.account(accountId).confirms.listings = true;
  await desk.submit('LIST', 1000);
  await rig.clock.forward(10 * MINUTE);
  rig.world.steamSites.shutOut('market-history', 360 * MINUTE);
  market.decline(accountId);
  rig.world.steam.take(accountId, RIFLE);
  await rig.clock.forward(300 * MINUTE);
  expect(desk.sellOrders()).toEqual(['UNEXPLAINED unknown']);
  await rig.clock.forward(240 * MINUTE);
  expect(desk.sellOrders()).toEqual(['ENDED_LAPSED probable']);
});

test('a listing that its trader takes off while it waits for the phone is told as replaced', async () => {
  const { rig, market, walk, submit } = await openMarketDesk();
  market.account(accountId).confirms.listings = true;
  const { action, ended } = await submit('LIST', 1000);
  await rig.until(() => action()?.resolution === 'OBSERVED_APPLIED');
  const listingId = market.waiting(accountId)[0]?.id ?? '';
  await rig.ask({ type: 'listing.remove', accountId, listingId });
  await walk();
  await ended();
  const { rows } = await rig.ask({ type: 'work.open', accountIds: [accountId] });
  expect(rows.map(({ memberState }) => memberState)).toEqual(['STOPPED', 'COMPLETE']);
});

test('a listing that the owner made in a browser proves no other price', async () => {
  const desk = await openMarketDesk();
  desk.market.list(accountId, { assetId: RIFLE, priceCents: 900 });
  expect(await (await desk.submit('LIST', 90_000)).ended()).toEqual([
    ['FAILED', 'This item was already listed, for you to receive $9.00 USD'],
  ]);
  expect(desk.sellOrders()).toEqual(['ENDED_NOT_APPLIED proven', 'OPEN proven']);
});

test('a listing that is repriced elsewhere before it is seen is not told at the old price', async () => {
  const desk = await openMarketDesk();
  desk.web.onChange = () => desk.market.reprice(accountId, standingId(desk), 800);
  expect(await (await desk.submit('LIST', 1000)).ended()).toEqual([
    ['FAILED', 'It is listed now for you to receive $8.00 USD, and not at this price'],
  ]);
});

test('a listing that is repriced elsewhere while a new price has no answer is told at the price it has', async () => {
  const desk = await openListedDesk();
  desk.web.arrange('market-reprice', 'silent');
  desk.web.onChange = () => desk.market.reprice(accountId, desk.listingId, 800);
  expect(await (await desk.submit('REPRICE', 1100)).ended()).toEqual([
    ['FAILED', expect.stringMatching(/ at a seller price of \$8\.00 USD, neither /)],
  ]);
});

test.each([
  [false, 0, 500],
  // Steam rounds them to whole yen.
  [false, 0, 490],
  [true, 0, 500],
  [false, 1, 500],
])(
  'a listing in other money is taken off where the wallet has just changed it (waits for the phone: %s, refused at first: %i times, %i cents)',
  async (waits, refusals, cents) => {
    const { rig, market, lookAtAll, submit } = await openMarketDesk();
    market.account(accountId).confirms.listings = waits;
    if (refusals > 0) {
      vi.spyOn(rig.services.marketService.delists, 'queueOwed').mockImplementationOnce(() => {
        throw new Error('Item has an unresolved operation');
      });
    }
    await lookAtAll();
    // Some five dollars are five yen now, and the desk saw the wallet a moment ago.
    market.changeCurrency(accountId, 8);
    const told = expect.stringMatching(/^Steam listed it .* ¥ 5 JPY, .* taken off the market/);
    expect(await (await submit('LIST', cents)).ended()).toEqual([['FAILED', told]]);
    const standing = () => [...market.listings(accountId), ...market.waiting(accountId)];
    await rig.until(() => standing().length === 0);
  },
);

test('a listing that sells before any walk sees it is found in the history, not an earlier refused one', async () => {
  const desk = await openMarketDesk();
  desk.web.arrange('market-sell', 'down', 2);
  await (await desk.submit('LIST', 2000)).ended();
  desk.web.onChange = () => desk.market.buyerBuys(accountId, standingId(desk));
  const heard = desk.web.watch('market-sell');
  expect(await (await desk.submit('LIST', 1000)).ended()).toEqual(DONE);
  await desk.walk();
  expect(heard).toHaveLength(1);
  expect(desk.sellOrders()).toEqual(['ENDED_NOT_APPLIED proven', 'ENDED_FILLED proven']);
});

test('a sale that nobody saw listed is found by what was asked, though a foreign buyer paid more', async () => {
  const desk = await openMarketDesk();
  desk.web.arrange('market-sell', 'cut');
  desk.web.onChange = () => {
    const paid = { currency: 37, cents: 600_000, feeCents: 90_000 };
    desk.market.buyerBuys(accountId, standingId(desk), paid, 1010);
  };
  expect(await (await desk.submit('LIST', 1000)).ended()).toEqual(DONE);
  expect(desk.sellOrders()).toEqual(['ENDED_FILLED proven']);
  expect(desk.rows(`SELECT amount_cents FROM economic_event`)).toEqual([{ amount_cents: 1010 }]);
});

test.each([
  ['said yes', undefined],
  ['was not heard', 'cut'],
] as const)(
  'what its owner took off while the desk was closed is not listed again, where Steam %s',
  async (_how, fate) => {
    const desk = await openMarketDesk();
    const { rig, market, web, rows } = desk;
    if (fate) web.arrange('market-sell', fate);
    const sale = await desk.submit('LIST', 1000);
    await rig.until(() => rows('SELECT 1 FROM attempt WHERE outcome IS NOT NULL').length > 0);
    rig.restart();
    market.delist(accountId, standingId(desk));
    await rig.clock.forward(60 * MINUTE);
    await rig.connect();
    expect(await sale.ended()).toEqual([
      ['FAILED', 'It was taken off the market before it was seen for sale'],
    ]);
    expect(market.listings(accountId)).toEqual([]);
  },
);

test('one answer of 502 does not hold up for minutes that a listing was taken off', async () => {
  const { rig, market, web, rows } = await openMarketDesk((market) => {
    market.list(accountId, { assetId: RIFLE, priceCents: 500 });
  });
  await rig.clock.forward(5 * MINUTE);
  const listingId = market.listings(accountId)[0]?.id ?? '';
  web.arrange('market-listings', 'down');
  await rig.ask({ type: 'listing.remove', accountId, listingId });
  const isDone = () => rows(`SELECT 1 FROM work_step WHERE state = 'DONE'`).length > 0;
  await rig.until(isDone, 2 * MINUTE);
});

test('what its owner takes off while the desk sleeps in the middle of a request is not listed again', async () => {
  const desk = await openMarketDesk();
  const { rig, market, web } = desk;
  market.account(accountId).isGoodDay = true;
  web.arrange('market-sell', 'silent');
  const sale = await desk.submit('LIST', 1000);
  await rig.until(() => market.listings(accountId).length > 0);
  market.delist(accountId, standingId(desk));
  // The history is read before the request is given up.
  await rig.clock.forward(SECOND);
  await rig.during(rig.services.marketService.history.syncHistory(accountId));
  expect(sale.action()?.state).toBe('RUNNING');
  expect(await sale.ended()).toEqual([
    ['FAILED', 'It was taken off the market before it was seen for sale'],
  ]);
  await rig.clock.forward(60 * MINUTE);
  expect([market.listings(accountId), desk.sellOrders()]).toEqual([
    [],
    ['ENDED_CANCELLED_EXTERNALLY proven'],
  ]);
});

test('a listing that is declined before any walk sees it is not asked for again', async () => {
  const desk = await openMarketDesk();
  const heard = desk.web.watch('market-sell');
  desk.market.account(accountId).confirms.listings = true;
  desk.web.onChange = () => desk.market.decline(accountId);
  const sale = await desk.submit('LIST', 1000);
  expect(await sale.ended()).toEqual([['FAILED', 'It was not confirmed']]);
  expect(heard).toHaveLength(1);
});

test('a listing is known for ours though the clock was set back while its request was out', async () => {
  const desk = await openMarketDesk();
  desk.rig.setDeskClock(60 * MINUTE);
  await desk.lookAtAll();
  desk.web.arrange('market-sell', 'silent');
  const change = await desk.submit('LIST', 1000);
  await desk.rig.clock.forward(2 * SECOND);
  desk.rig.setDeskClock(0);
  expect(await change.ended()).toEqual(DONE);
  expect(desk.sellOrders()).toEqual(['OPEN proven']);
});

test('a listing whose answer died with the engine is proven, and later ends as any other', async () => {
  const desk = await openMarketDesk();
  const heard = desk.web.watch('market-sell');
  desk.web.arrange('market-sell', 'silent');
  const listing = await desk.submit('LIST', 1000);
  await desk.rig.until(() => desk.market.listings(accountId).length > 0);
  await desk.restart();
  expect(await listing.ended()).toEqual(DONE);
  desk.market.buyerBuys(accountId, standingId(desk));
  await desk.rig.clock.forward(20 * MINUTE);
  expect([heard.length, desk.sellOrders()]).toEqual([1, ['ENDED_FILLED proven']]);
});

test('in a yen wallet a listing and its price changes are proven, and no price lies between two steps', async () => {
  const desk = await openMarketDesk((market) => {
    Object.assign(market.account(accountId).wallet, { currency: 8, balanceCents: 1_000_000 });
    market.account(accountId).wallet.maxBalanceCents = 100_000_000;
  });
  await expect(desk.submit('LIST', 120_050)).rejects.toThrow(
    'Steam rounds prices in this wallet: 120050 cents would be listed as 120100',
  );
  expect(await (await desk.submit('LIST', 120_000)).ended()).toEqual(DONE);
  await desk.rig.clock.forward(6 * MINUTE);
  expect(await (await desk.submit('REPRICE', 130_100)).ended()).toEqual(DONE);
  const [listing] = desk.market.listings(accountId);
  expect(listing).toMatchObject({ priceCents: 130_100, feeCents: 6500 + 13_000 });
  const row = desk.book().steamListing(accountId, listing!.id);
  expect(row).toMatchObject({ price_cents: 130_100, buyer_price_cents: 149_600 });
});

test.each([0, 12.5, LARGEST_CENTS + 1])('%d cents are no price', async (cents) => {
  const { rig, localId } = await openMarketDesk();
  expect(() => rig.services.marketService.sells.queue(accountId, localId(), cents, 'hop')).toThrow(
    'Seller-receives price must be positive integer cents',
  );
});

test.each([
  ['misses', 'down', { state: 'FAILED', reason: 'Steam still shows the listing after 4 attempts' }],
  ['hears', undefined, { state: 'DONE', reason: null }],
  ['makes late', 'overdue', { state: 'DONE', reason: null }],
] as const)('of four sends of a delist Steam %s the last', async (_how, fate, end) => {
  const desk = await openListedDesk();
  const heard = desk.web.watch('market-delist');
  desk.web.arrange('market-delist', 'down', 3);
  if (fate) desk.web.arrange('market-delist', fate);
  await desk.rig.ask({ type: 'listing.remove', accountId, listingId: desk.listingId });
  expect([await loneEnd(desk), heard.length]).toEqual([end, 4]);
});

test('until Steam shows that a listing has left, listing its item anew is told to wait for that', async () => {
  const desk = await openListedDesk();
  await desk.rig.ask({ type: 'listing.remove', accountId, listingId: desk.listingId });
  const told = new Set<string>();
  const isTaken = () =>
    desk.submit('LIST', 500).then(
      () => true,
      ({ message }: Error) => void told.add(message.replace(/^Item \S+/, 'Item')),
    );
  for (let n = 0; n < 60 && !(await isTaken()); n += 1) await desk.rig.clock.forward(2 * SECOND);
  expect([...told]).toEqual([
    expect.stringMatching(/^Item is being taken off .* wait until Steam shows/),
  ]);
});

test('a delist that Steam put off is not sent a week later, when its owner may have kept the listing', async () => {
  const desk = await openListedDesk();
  const heard = desk.web.watch('market-delist');
  desk.web.arrange('market-delist', 'down');
  await desk.rig.ask({ type: 'listing.remove', accountId, listingId: desk.listingId });
  desk.rig.restart();
  await desk.rig.clock.forward(7 * 24 * 60 * MINUTE);
  await desk.rig.connect();
  const reason = 'Asked for on 2026-03-02 and not sent since; ask again';
  expect(await loneEnd(desk)).toEqual({ state: 'FAILED', reason });
  expect([heard.length, desk.market.listings(accountId).length]).toEqual([1, 1]);
});

test('a lone delist whose listing sold first ends, and says so', async () => {
  const desk = await openListedDesk();
  desk.market.buyerBuys(accountId, desk.listingId);
  await desk.rig.ask({ type: 'listing.remove', accountId, listingId: desk.listingId });
  expect(await loneEnd(desk)).toEqual({ state: 'FAILED', reason: 'Sold before the cancel took' });
  expect(desk.sellOrders()).toEqual(['ENDED_FILLED proven']);
});

test.each([
  ['before its answer', 'RUNNING'],
  // A look has shown the listing, so the delist would go out again.
  ['after it', 'READY'],
] as const)(
  'a delist that was stopped %s is known as made if Steam makes it late',
  async (_when, state) => {
    const desk = await openListedDesk();
    const heard = desk.web.watch('market-delist');
    desk.web.arrange('market-delist', 'overdue');
    const change = await desk.submit('RELIST', 1100);
    await desk.rig.until(() => heard.length > 0 && change.action()?.state === state);
    await change.stop();
    expect(await change.ended()).toEqual([
      ['DONE', null],
      ['STOPPED', 'command-stopped'],
    ]);
    expect([heard.length, desk.market.listings(accountId)]).toEqual([1, []]);
  },
);

test.each([
  ['LIST', 'corrected', ['159000']],
  ['LIST', 'stopped', []],
  ['REPRICE', 'corrected', ['159000']],
  ['REPRICE', 'stopped', []],
] as const)(
  'a %s that still waits for its web session when it is %s never leaves',
  async (kind, fate, prices) => {
    const desk = await (kind === 'LIST' ? openMarketDesk() : openListedDesk());
    const { steam } = desk.rig.world;
    const heard = desk.web.watch(kind === 'LIST' ? 'market-sell' : 'market-reprice');
    steam.dropLine(accountId);
    steam.behaviour.arrange('web-logon', 'late');
    await desk.rig.clock.forward(40 * SECOND);
    const wrong = await desk.submit(kind, 1590);
    await desk.rig.until(() => wrong.action()?.state === 'RUNNING');
    if (fate === 'stopped') await wrong.stop();
    else expect(await (await desk.submit(kind, 159_000)).ended()).toEqual(DONE);
    expect(await wrong.ended()).toEqual([
      fate === 'stopped'
        ? ['STOPPED', 'command-stopped']
        : ['FAILED', 'Superseded by a later request'],
    ]);
    expect(heard.map(({ body }) => /1590+/.exec(body)?.[0])).toEqual(prices);
  },
);

test('a listing whose correction was stopped too is given up as soon as it is kept back', async () => {
  const desk = await openMarketDesk();
  const { steam } = desk.rig.world;
  steam.dropLine(accountId);
  steam.behaviour.arrange('web-logon', 'late');
  await desk.rig.clock.forward(40 * SECOND);
  const wrong = await desk.submit('LIST', 1590);
  await desk.rig.until(() => wrong.action()?.state === 'RUNNING');
  await (await desk.submit('LIST', 159_000)).stop();
  await desk.rig.until(() => wrong.action()?.state !== 'RUNNING');
  // Else its row says "Steam asked to slow down · sending again" for half a minute.
  expect(await wrong.ended(SECOND)).toEqual([['FAILED', 'Superseded by a later request']]);
});

test('a listing takes no new price between two sends of its delist, as Steam may still make the first', async () => {
  const desk = await openListedDesk();
  const heard = desk.web.watch('market-delist');
  desk.web.arrange('market-delist', 'overdue');
  const relist = await desk.submit('RELIST', 1100);
  await desk.rig.until(() => heard.length > 0 && relist.action()?.state === 'READY');
  await expect(desk.submit('REPRICE', 1200)).rejects.toThrow('is being taken off the Steam market');
});

test('an item is listed anew though the clock was set back since its listing was seen', async () => {
  const desk = await openListedDesk();
  desk.rig.setDeskClock(-24 * 60 * MINUTE);
  expect(await (await desk.submit('RELIST', 1100)).ended()).toEqual([...DONE, ...DONE]);
});

test('the delist of an item that no inventory of the desk shows is proven by the history', async () => {
  const desk = await openMarketDesk((market) =>
    market.list(accountId, { assetId: '900', priceCents: 5 }),
  );
  await desk.rig.ask({ type: 'listing.remove', accountId, listingId: standingId(desk) });
  await desk.rig.clock.forward(SECOND);
  await desk.lookAtAll();
  expect(await loneEnd(desk)).toEqual({ state: 'DONE', reason: null });
});

test.each(['silent', 'lost', 'limited'] as const)(
  'whoever delists again means the delist that is under way, whose answer was %s',
  async (fate) => {
    const desk = await openListedDesk();
    const heard = desk.web.watch('market-delist');
    desk.web.arrange('market-delist', fate);
    const delist = () =>
      desk.rig.send({ type: 'listing.remove', accountId, listingId: desk.listingId });
    void delist();
    await desk.rig.clock.forward(SECOND);
    expect(await delist()).toMatchObject({ evidence: 'replay-of-an-admitted-command' });
    expect(await loneEnd(desk)).toEqual({ state: 'DONE', reason: null });
    expect([heard.length, desk.market.listings(accountId)]).toEqual([
      fate === 'silent' ? 1 : 2,
      [],
    ]);
  },
);

test('a lone delist that was never sent fails with the next start, and frees its listing', async () => {
  const desk = await openListedDesk();
  const heard = desk.web.watch('market-delist');
  desk.rig.services.marketService.delists.queueLone(accountId, desk.listingId);
  await desk.restart();
  await desk.rig.clock.forward(MINUTE);
  expect([loneHop(desk)?.state, heard.length]).toEqual(['FAILED', 0]);
  await desk.rig.ask({ type: 'listing.remove', accountId, listingId: desk.listingId });
  expect(desk.market.listings(accountId)).toEqual([]);
});

test('a relist whose item leaves between its hops ends, and does not wait for it for ever', async () => {
  const desk = await openListedDesk();
  desk.web.onChange = () => desk.rig.world.steam.take(accountId, RIFLE);
  const relist = await desk.submit('RELIST', 1200);
  // For all that anyone can tell, the market may have kept it and give it back after hours.
  await desk.rig.clock.forward(24 * 60 * MINUTE);
  expect(await relist.ended(60 * MINUTE)).toEqual([
    ['DONE', null],
    ['FAILED', 'Item is no longer on the account'],
  ]);
});

test('a lost listing whose item was traded away waits for a sale, but not for ever', async () => {
  const desk = await openMarketDesk();
  desk.web.arrange('market-sell', 'lost');
  const listing = await desk.submit('LIST', 1000);
  await desk.rig.clock.forward(SECOND);
  desk.rig.world.steam.take(accountId, RIFLE);
  await desk.rig.clock.forward(50 * MINUTE);
  expect(desk.sellOrders()).toEqual(['SUBMITTED unknown']);
  expect(desk.events('listing-unresolved-sale-race')).toHaveLength(1);
  expect(await listing.ended(120 * MINUTE)).toEqual([
    ['FAILED', 'Item is no longer on the account'],
  ]);
  expect(desk.sellOrders()).toEqual(['ENDED_NOT_APPLIED proven']);
});

test('a listing that is declined on the phone is told of within ten minutes', async () => {
  const desk = await openMarketDesk((market) => {
    market.account(accountId).confirms.listings = true;
  });
  const { ended } = await desk.submit('LIST', 500);
  await desk.rig.clock.forward(MINUTE);
  desk.market.decline(accountId);
  expect(await ended(10 * MINUTE)).toEqual([['FAILED', expect.any(String)]]);
});
