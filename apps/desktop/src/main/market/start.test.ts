/*
 * Runs the whole market start against a simulated web, with a temporary folder and a clock that
 * moves only when told to, and checks what is read, how often, and what stands when a read fails.
 * Each test opens its own market through openMarket, arranges how the web will answer, starts work
 * and then moves the clock, since nothing timed happens otherwise. The results are seen through
 * the host, the store, the requests heard and the warnings printed. An arranged answer has to be
 * set before the clock reaches the request it is meant for.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { ManualClock } from '#engine/kernel/testing/clock.ts';
import { HOUR_MS, MINUTE_MS } from '#market/clock.ts';
import { bookOf, priceRowOf, snapshotOf } from '#market/testing.ts';
import { sandboxMember } from '#sandbox/prices/member.ts';
import { startMarketIn } from '#sandbox/prices/shell.ts';
import { json, page } from '#sandbox/web/simulated-web.ts';
import { newWorldState, SandboxWorld } from '#sandbox/world.ts';

/**
 * Has a float curve, where the cases used beside it have none, so the two stand for both kinds of
 * answer.
 */
const REDLINE = 'AK-47 | Redline (Field-Tested)';
/**
 * Passed as the set of covered names, it leaves every held name in need of a book of its own.
 */
const NOTHING = new Set<string>();
const held = (...names: string[]) => names.map((name) => ({ name, weightCents: 0 }));

/** The member is signed out unless a test says otherwise; a real snapshot takes a second to make. */
function openMarket(seed?: unknown, hasMaker = true) {
  // A folder for each test keeps stored prices of one from answering in another.
  const userData = mkdtempSync(join(tmpdir(), 'kestrova-market-'));
  // The seed must lie in the folder before the market opens on it below.
  if (seed !== undefined) writeFileSync(join(userData, 'market-seed.json'), JSON.stringify(seed));
  const clock = new ManualClock();
  const world = new SandboxWorld(clock, newWorldState([]));
  const heard = world.web.watch();
  // The market logs through console.warn, so the spy both silences it and keeps the lines for
  // warnings().
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const member = {
    ...sandboxMember(world.website),
    signedIn: false,
    // Reads the flag at each call, so a test can sign the member in halfway by setting
    // member.signedIn.
    isSignedIn: () => member.signedIn,
    bearer: vi.fn(
      async (fresh: boolean): Promise<string | null> =>
        member.signedIn ? sandboxMember(world.website).bearer(fresh) : null,
    ),
    verify: vi.fn(() => market.memberChanged()),
  };
  const announce = vi.fn();
  const market = startMarketIn(world, { userData, member, hasMaker, announce });
  // Stopping may wait for work that sleeps on the manual clock, so time moves on while it is
  // awaited. The folder goes last, when nothing writes to it any more.
  onTestFinished(async () => {
    await Promise.all([market.stop(), clock.forward(MINUTE_MS)]);
    warn.mockRestore();
    rmSync(userData, { recursive: true });
  });
  return {
    ...market,
    world,
    clock,
    member,
    announce,
    asked: (route: string) => heard.filter((request) => request.route === route),
    // Only the first argument of each call is kept, so an error logged beside its message would
    // not show here.
    warnings: () => warn.mock.calls.map(([line]) => line),
    // The work has begun by the time it is passed in. Awaiting it without moving the clock could
    // hang, as its timers would never fire.
    async during<Value>(work: Promise<Value>, ms = 1000) {
      await clock.forward(ms);
      return work;
    },
  };
}

test('the rates are read at once and twice a day, and the last ones stand through a failure', async () => {
  const { host, world, clock, announce, warnings, asked } = openMarket();
  host.setVisible(false);
  await clock.forward(1000);
  expect(host.store.latestFx()).toMatchObject({ asOf: '2026-03-02', rates: { EUR: 0.9 } });
  expect(announce).toHaveBeenCalledOnce();
  // Meant for the second read, twelve hours after the first.
  world.web.arrange('fx-rates', json({}, 429));
  await clock.forward(12 * HOUR_MS);
  expect(warnings()).toEqual(['fx-rates.json was not read: HTTP 429']);
  expect(host.store.latestFx()?.asOf).toBe('2026-03-02');
  await clock.forward(HOUR_MS);
  // One good read and one failed one: the hour after the failure brings no further try while older
  // rates stand.
  expect(asked('fx-rates')).toHaveLength(2);
});

test('the rates are asked of nobody while the maker has no address', async () => {
  const { clock, warnings, asked } = openMarket(undefined, false);
  await clock.forward(HOUR_MS);
  expect([asked('fx-rates'), warnings()]).toEqual([[], []]);
});

test('a first read of the rates that fails is tried again soon', async () => {
  // A seed whose rates are null makes the first read fail without any request.
  const { host, clock } = openMarket({ fx: null });
  await clock.forward(MINUTE_MS / 2);
  expect(host.store.latestFx()).toBeNull();
  const value = { base: 'USD', asOf: '2026-03-02', stale: false, rates: { USD: 1 } } as const;
  host.oracle!.fx = { kind: 'value', value };
  // With no rates at all the next try comes within this minute, not after half a day.
  await clock.forward(MINUTE_MS);
  expect(host.store.latestFx()?.asOf).toBe('2026-03-02');
});

test('a watched book follows the market, and the stored one serves while Steam refuses', async () => {
  const { host, world, clock, during, warnings } = openMarket();
  world.prices.state.visitorCurrency = 3;
  // Nothing is stored yet, so there is no book to give at once.
  expect(host.ask(REDLINE)).toBeNull();
  const first = await during(host.watch(REDLINE));
  expect(first).toMatchObject({
    currency: 3,
    lowestAskCents: world.prices.book(REDLINE, 3)!.asks[0]![0],
  });
  // A minute is enough for the stored book to be read anew, and the simulated market has moved by
  // then.
  await clock.forward(MINUTE_MS);
  const second = await during(host.watch(REDLINE));
  expect(second!.bids).not.toEqual(first!.bids);

  world.web.arrange('order-book', 'limited');
  // The refusal meets another item, yet it stops the reads of all books, which the next watch
  // relies on.
  await during(host.watch('Clutch Case'), 5000);
  expect([host.fill(), warnings()]).toEqual([
    'stopped',
    [expect.stringMatching(/reads stopped until .*: HTTP 429$/)],
  ]);
  // The very book of the last good read comes back, though it is old enough to be read again.
  expect(await during(host.watch(REDLINE), 10_000)).toEqual(second);
});

test('holding what is fresh already tells nobody, so an open portfolio comes to rest', async () => {
  const { host, clock, announce, asked } = openMarket();
  await host.hold([], NOTHING);
  expect(host.fill()).toBe('idle');
  // The second argument names what is priced already, so this is complete without a request.
  await host.hold(held(REDLINE), new Set([REDLINE]));
  expect([host.fill(), host.valued()]).toEqual(['complete', true]);
  await host.hold(held(REDLINE, 'Clutch Case'), new Set([REDLINE]));
  expect([host.fill(), host.valued()]).toEqual(['filling', false]);
  // One request in all: the book of the case was read, and the covered name was never asked for.
  await clock.forward(2000);
  expect([host.fill(), host.filled(), asked('order-book').length]).toEqual(['complete', true, 1]);

  // Forgets the calls made while filling. An announcement for a fresh book would make the window
  // ask again, hold again and so never rest.
  announce.mockClear();
  await host.hold(held('Clutch Case'), NOTHING);
  await clock.forward(MINUTE_MS);
  expect(host.filled()).toBe(true);
  expect(announce).not.toHaveBeenCalled();
});

test('a history is read once for all who ask, and stands for a day and through a failure', async () => {
  const { host, world, during, asked } = openMarket();
  const [one, other] = await during(
    Promise.all([host.ensureHistory(REDLINE), host.ensureHistory(REDLINE)]),
  );
  expect(one!.points.length).toBeGreaterThan(1000);
  // The third call is awaited without moving the clock, so it can only be answered from what is
  // stored.
  expect([other, await host.ensureHistory(REDLINE)]).toEqual([one, one]);
  expect(asked('price-history')).toHaveLength(1);

  // Stores the same points as if read a day before the clock's present, which makes them due
  // again.
  host.store.putHistory(REDLINE, one!, '2026-03-01T12:00:00.000Z');
  world.web.arrange('price-history', 'down');
  expect(await during(host.ensureHistory(REDLINE))).toMatchObject({ points: one!.points });
  expect(asked('price-history')).toHaveLength(2);
});

test('whoever goes from item to item asks for no history while Steam refuses them', async () => {
  const { host, world, clock, during, asked } = openMarket();
  world.steamSites.shutOut('price-history', MINUTE_MS / 2);
  for (const name of [REDLINE, 'Clutch Case', 'Fracture Case']) {
    expect(await during(host.ensureHistory(name))).toBeNull();
  }
  // The first refusal holds for the names after it, which get null without a request.
  expect(asked('price-history')).toHaveLength(1);
  await clock.forward(MINUTE_MS);
  expect(await during(host.ensureHistory(REDLINE))).not.toBeNull();
});

describe('curves', () => {
  test('are for members, are kept a day, and are not sent again while they hold', async () => {
    const { host, clock, member, during, asked } = openMarket();
    // Signed out, the fetch ends before any request, which the count of two further down confirms.
    expect(await during(host.fetchCurve('steam', REDLINE))).toEqual({
      outcome: 'no-token',
      curve: null,
    });
    member.signedIn = true;
    const curve = await during(host.ensureCurve('csfloat', REDLINE));
    expect(curve?.doc).toMatchObject({ venue: 'csfloat', floatRange: { min: 0.1, max: 0.7 } });
    // An item without a curve is an answer too: it is stored with a null doc and not asked for
    // again that day.
    expect(await during(host.ensureCurve('steam', 'Clutch Case'))).toMatchObject({ doc: null });
    await Promise.all([
      host.ensureCurve('csfloat', REDLINE),
      host.ensureCurve('steam', 'Clutch Case'),
    ]);
    expect(asked('float-curve')).toHaveLength(2);

    const { outcome, curve: again } = await during(host.fetchCurve('csfloat', REDLINE));
    expect([outcome, again?.doc]).toEqual(['unchanged', curve?.doc]);
    // The document stays the same while its time of reading is renewed, so it holds for another
    // day.
    expect(clock.now().getTime() - Date.parse(again!.fetchedAt)).toBeLessThan(1000);
  });

  test.each([
    [[401], 'stored', [false, true]],
    [[401, 401], 'unauthenticated', [false, true]],
    [[304], 'unavailable', [false]],
    [[429], 'rate-limited', [false]],
  ])('answered with %j are "%s"', async (statuses, outcome, askedFresh) => {
    const { host, world, clock, member, during } = openMarket();
    // Lets the work queued by the start run while the member is still signed out. Its calls for a
    // token are then cleared and cannot mix with those counted below.
    await clock.forward(0);
    member.signedIn = true;
    member.bearer.mockClear();
    // Answers are used up in order. After a single 401 the world answers normally, so the retry
    // with a fresh token succeeds; after two there is no third try.
    for (const status of statuses) world.web.arrange('float-curve', page('', status));
    expect((await during(host.fetchCurve('steam', REDLINE))).outcome).toBe(outcome);
    expect(member.bearer.mock.calls.flat()).toEqual(askedFresh);
    expect(host.store.curve('steam', REDLINE) !== null).toBe(outcome === 'stored');
  });

  test('of a member without the right to them are asked for once a quarter of an hour', async () => {
    const { host, world, clock, member, asked } = openMarket();
    member.signedIn = true;
    world.web.arrange('price-snapshot', page('', 403));
    world.website.state.mayReadCurves = false;
    host.curves.hold(Array.from({ length: 100 }, (_, n) => `skin ${n}`));
    // Tries fall at about 0, 15, 30 and 45 minutes, and the clock stops short of the fifth. Each
    // refusal calls verify, which reports a member change, and that must not bring the next try
    // forward.
    await clock.forward(59 * MINUTE_MS);
    expect([asked('float-curve').length, member.verify.mock.calls.length]).toEqual([4, 4]);
  });
});

describe('the price snapshot', () => {
  test('comes with the sign-in, and is not sent again while it holds', async () => {
    const { host, world, clock, member, memberChanged, announce, asked } = openMarket();
    await clock.forward(MINUTE_MS);
    // Drops what the rates announced, so that the one call counted below is the snapshot's.
    announce.mockClear();
    member.signedIn = true;
    memberChanged();
    await clock.forward(1000);
    memberChanged();
    await clock.forward(MINUTE_MS);
    const meta = host.usableSnapshot()!;
    expect([asked('price-snapshot').length, announce.mock.calls.length]).toEqual([1, 1]);
    expect(meta.count).toBeGreaterThan(28_000);
    // The ladder moves with time, so it is taken at the moment the snapshot was made.
    const { asks } = world.prices.ladder(REDLINE, Date.parse(meta.generatedAt))!;
    expect(host.coveredRows([REDLINE]).get(REDLINE)?.lowestAskCents).toBe(asks[0]![0]);

    world.web.arrange('price-snapshot', page('', 304));
    await clock.forward(HOUR_MS);
    expect(asked('price-snapshot')[1]?.headers.get('If-None-Match')).toBe(meta.etag);
    // A 304 renews only the time of reading; the stored rows and their etag stay.
    expect(host.usableSnapshot()).toEqual({ ...meta, fetchedAt: '2026-03-02T13:01:00.300Z' });
  });

  test('stands through every failure, and serves for three hours', async () => {
    const { host, world, clock, member, asked, warnings } = openMarket();
    member.signedIn = true;
    host.store.putPriceSnapshot(snapshotOf([priceRowOf('A', 5)]), clock.text(), null);
    const limited = json({}, 429, { 'Retry-After': '30' });
    // One fate for each read, in this order. The 429 is waited out for its 30 seconds and leaves
    // no warning, so three warnings follow from four failures.
    for (const fate of [limited, json({}), page('', 404), 'down'] as const)
      world.web.arrange('price-snapshot', fate);
    await clock.forward(31_000);
    expect(asked('price-snapshot')).toHaveLength(2);
    // With the 31 seconds gone already, this ends one millisecond before three hours, the last
    // moment at which the stored rows count.
    await clock.forward(3 * HOUR_MS - 31_001);
    expect(warnings()).toEqual([
      'prices: the document did not parse: venue is not steam',
      'prices: the API answered 404 for the prices document',
      'prices: not read: HTTP 502, body is not JSON',
    ]);
    expect(host.coveredRows(['A']).size).toBe(1);
    await clock.forward(1);
    expect(host.coveredRows(['A']).size).toBe(0);
  });
});

describe('a seed file', () => {
  test('answers in place of Steam, the maker and the accounts', async () => {
    const accountBooks = { ada: { A: bookOf(90, [], 3) } };
    const { host, during, asked } = openMarket({ books: { A: bookOf(100) }, accountBooks });
    expect(await during(host.watch('A'))).toMatchObject({ lowestAskCents: 100 });
    expect(host.store.latestFx()?.asOf).toBe('2026-10-13');
    expect(host.seededAccountBook('ada', 'A')).toMatchObject({ currency: 3 });
    // Books and rates both came from the seed, so the web heard of neither.
    expect([...asked('order-book'), ...asked('fx-rates')]).toEqual([]);
  });

  // Each row is a list of arguments, so the first passes an empty array as the seed. Neither form
  // is accepted.
  test.each([[[]], [{ cycles: { A: [] } }]])('of %j leaves the market live', (seed) => {
    expect(openMarket(seed).host.oracle).toBeNull();
  });
});
