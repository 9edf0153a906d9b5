/*
 * Tests two sources of market answers: a client that works over injected fetch functions, and a
 * seeded market that answers from what it is given. The client's tests look at which function gets
 * which request, and at how status, body, headers or silence show in the answer. The seeded tests
 * pin exact made-up figures and the statuses that stand for documents of members.
 */
import { describe, expect, test, vi } from 'vitest';
import { ManualClock } from '#engine/kernel/testing/clock.ts';
import { steamHeaders } from '#shared/venues/steam-web.ts';
import { bookOf, curveOf } from '../testing.ts';
import { MarketDataClient, type MarketFetch } from './client.ts';
import { MarketOracle, MarketOracleSource, type MarketSeed } from './oracle.ts';

describe('the live client', () => {
  // Both spies give the same answer but record their own calls, so a test can tell which way a
  // request went.
  function clientOver(answer: MarketFetch) {
    const [fetch, memberFetch] = [vi.fn(answer), vi.fn(answer)];
    const clock = new ManualClock('2026-03-02T11:59:59.800Z');
    const client = new MarketDataClient({ fetch, memberFetch, userAgent: 'Desk/1', clock });
    return { client, fetch, memberFetch, clock };
  }

  test("the member's token goes to the member's documents only", async () => {
    const { client, fetch, memberFetch } = clientOver(
      async () => new Response(null, { status: 304 }),
    );
    await client.curve('steam', 'abc', 'token', '"4"');
    await client.history('a b');
    const own = { 'User-Agent': 'Desk/1', Accept: 'application/json' };
    // The match is loose on the options, which may hold more than these headers, but strict on the
    // number of calls: a second request to the member's side would fail.
    expect(memberFetch.mock.calls).toMatchObject([
      [
        'https://api.kestrova.example/member/v1/steam/curves/ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad.json',
        { headers: { ...own, Authorization: 'Bearer token', 'If-None-Match': '"4"' } },
      ],
    ]);
    // Here the headers are compared whole, so an Authorization header that slipped in would fail
    // the test.
    expect(fetch.mock.calls.map(([url, options]) => [url, options.headers])).toEqual([
      [
        'https://steamcommunity.com/market/actions?q=QueryPriceHistory&qp=%5B730%2C%22a%20b%22%5D',
        steamHeaders({ from: '/market/', valve: 'queryAction' }),
      ],
    ]);
  });

  // A 404 means absent only when its body is empty. One with a page of HTML may come from
  // something in between, so it stays unknown.
  test.each([
    ['', { kind: 'absent' }],
    ['<html>', { kind: 'unknown', detail: 'HTTP 404, body is not JSON' }],
  ])('a 404 with the body %j is %j', async (body, parsed) => {
    const { client } = clientOver(async () => new Response(body, { status: 404 }));
    expect(await client.curve('steam', 'A', 'token', null)).toMatchObject({ parsed, status: 404 });
  });

  // The clock stands at 11:59:59.800, so 12:01:30 is 90.2 seconds away and must be rounded up to
  // 91; rounding down would ask again too early. A date that has passed gives 0, not a negative
  // number. The lenient Date.parse of V8 can take a word with a number for a date, which makes 'in
  // 5' a case of its own.
  test.each([
    [' 120 ', 120],
    ['Mon, 02 Mar 2026 12:01:30 GMT', 91],
    ['Mon, 02 Mar 2026 11:00:00 GMT', 0],
    ['soon', null],
    ['in 5', null],
  ])('Retry-After %j is %s seconds', async (header, seconds) => {
    const limited = new Response(null, { status: 429, headers: { 'Retry-After': header } });
    const { client } = clientOver(async () => limited);
    expect((await client.prices({ bearer: 'token', etag: null })).retryAfterSeconds).toBe(seconds);
  });

  test('a read without an answer ends after twenty seconds', async () => {
    // This fetch never settles by itself: only the abort of its signal ends it, so the test passes
    // only if the client gives up.
    const { client, clock } = clientOver(
      (_url, { signal }) =>
        new Promise((_, reject) => signal.addEventListener('abort', () => reject(signal.reason))),
    );
    // The promise is not awaited until the clock has moved; to await it here would wait for a
    // timeout that nobody sets off.
    const answer = client.book('A');
    await clock.forward(20_000);
    expect(await answer).toMatchObject({
      parsed: { kind: 'unknown', detail: 'transport: no answer within 20 seconds' },
      status: null,
      latencyMs: 20_000,
    });
  });
});

describe('the seeded market', () => {
  const sourceOf = (seed: MarketSeed) => new MarketOracleSource(new MarketOracle(seed));

  // The figures belong to the name and the seed's currency, so a change in how the market makes
  // things up shows here.
  test('makes up what it was not told, unless it is strict', async () => {
    expect((await sourceOf({}).book('abc')).parsed).toMatchObject({
      value: { currency: 21, lowestAskCents: 4991, highestBidCents: 4979, etag: 'oracle-4891' },
    });
    // An object with a length and the key 29 is matched against the array: thirty points, of which
    // only the last is compared.
    expect((await sourceOf({ currency: 3 }).history('abc')).parsed).toMatchObject({
      value: {
        currency: 3,
        points: { length: 30, 29: { time: 1_762_505_600, medianCents: 1290 } },
      },
    });
    // 'gone' has a book and is also listed as absent, and the absence wins.
    const strict = sourceOf({
      strict: true,
      books: { gone: bookOf(5) },
      absent: ['gone'],
      fx: null,
    });
    for (const read of [
      strict.book('abc'),
      strict.history('abc'),
      strict.book('gone'),
      strict.fx(),
    ]) {
      expect((await read).parsed).toEqual({ kind: 'absent' });
    }
  });

  test('answers the books of a cycle in turn', async () => {
    const source = sourceOf({ cycles: { A: [bookOf(1), bookOf(2)] } });
    // The third read starts the cycle again.
    for (const lowestAskCents of [1, 2, 1, 2]) {
      expect((await source.book('A')).parsed).toMatchObject({ value: { lowestAskCents } });
    }
  });

  test('keeps the rules of the documents for members', async () => {
    const source = sourceOf({ curves: { 'steam:A': curveOf('A', []) }, pricesStatus: 429 });
    const { etag, status } = await source.curve('steam', 'A', 'token', null);
    expect(status).toBe(200);
    expect((await source.curve('steam', 'A', 'token', etag)).status).toBe(304);
    expect((await source.curve('steam', 'A', '', null)).status).toBe(401);
    expect((await source.prices({ etag: null })).status).toBe(429);
    // Prices are not made up even when the market is not strict: without them in the seed the
    // answer is 404.
    expect((await sourceOf({}).prices({ etag: null })).status).toBe(404);
  });
});
