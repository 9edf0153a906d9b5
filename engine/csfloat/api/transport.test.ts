import { beforeEach, expect, test } from 'vitest';
import { ManualClock } from '#engine/kernel/testing/clock.ts';
import { openWeb, type WireRequest, type WireResponse } from '#engine/kernel/web.ts';
import { json, redirect } from '#sandbox/web/simulated-web.ts';
import { readCsfloatRate } from './rate.ts';
import { type CsfloatRequest, CsfloatTransport } from './transport.ts';

const KEY = 'the-secret-key';

let clock: ManualClock;
let transport: CsfloatTransport;
let heard: WireRequest[];
let next: () => Promise<WireResponse>;

beforeEach(() => {
  clock = new ManualClock();
  heard = [];
  next = async () => json({});
  const wire = (request: WireRequest) => {
    heard.push(request);
    return next();
  };
  transport = new CsfloatTransport(openWeb(wire, clock), clock);
});

const send = (path: string, rest: Partial<CsfloatRequest> = {}) =>
  transport.send({ accountId: 'anna', method: 'GET', path, key: KEY, ...rest });

/** One request is answered so, and all later ones plainly. */
async function answered(path: string, status: number, headers: Record<string, string>) {
  next = async () => json({}, status, headers);
  await send(path, { essential: true });
  next = async () => json({});
}

async function goesOut(path: string, rest?: Partial<CsfloatRequest>): Promise<boolean> {
  const before = heard.length;
  await send(path, rest);
  return heard.length > before;
}

const left = (remaining: number, limit: number, reset?: number) => ({
  'x-ratelimit-limit': String(limit),
  'x-ratelimit-remaining': String(remaining),
  ...(reset !== undefined && { 'x-ratelimit-reset': String(reset) }),
});

test.each([
  ['me', 'CSFloat path must start with "/": me'],
  ['//elsewhere.example/me', 'escaped the approved host'],
  ['/listings/../me', 'escaped the approved host'],
  ['/%2e%2e/%2e%2e/admin', 'escaped the approved host'],
])('the path %s is never sent', async (path, refusal) => {
  await expect(send(path)).rejects.toThrow(refusal);
  expect(heard).toEqual([]);
});

test('the key goes bare to CSFloat, and does not follow a redirect', async () => {
  next = async () => redirect('https://elsewhere.example/');
  expect(await send('/me')).toEqual({ kind: 'failure', cause: 'redirected' });
  expect(heard).toEqual([
    {
      method: 'GET',
      url: 'https://csfloat.com/api/v1/me',
      headers: { Accept: 'application/json', Authorization: KEY },
    },
  ]);
});

test('a failure tells its cause and none of the words of the HTTP client', async () => {
  next = () => Promise.reject(new TypeError(`"${KEY}" is an invalid header value`));
  expect(await send('/me')).toEqual({ kind: 'failure', cause: 'transport' });
  next = () => new Promise(() => {});
  const silent = send('/me');
  await clock.forward(30_000);
  expect(await silent).toEqual({ kind: 'failure', cause: 'timeout' });
});

test("the last tenth of an account's pool is for its essential requests, until it is filled", async () => {
  await answered('/trades/7', 200, left(2001, 20_000, 600));
  expect(await goesOut('/me')).toBe(true);
  await answered('/trades/8', 200, left(2000, 20_000, 600));
  expect(await send('/me')).toMatchObject({
    status: 429,
    // It may yet turn out to have a limit of its own.
    waitMs: 60_000,
  });
  expect(await goesOut('/me', { accountId: 'bert' })).toBe(true);
  expect(await goesOut('/trades/9', { essential: true })).toBe(true);
  expect(await goesOut('/me/inventory')).toBe(true);
  await clock.forward(599_999);
  expect(await goesOut('/me')).toBe(false);
  await clock.forward(1);
  expect(await goesOut('/me')).toBe(true);
});

test('a spent pool holds essential requests too, and a reserve without an end lasts a minute', async () => {
  await answered('/trades/7', 429, { 'retry-after': '5', 'x-ratelimit-limit': '20000' });
  expect(await goesOut('/trades/7', { essential: true })).toBe(false);
  await clock.forward(64_999);
  expect(await goesOut('/me')).toBe(false);
  await clock.forward(1);
  // The answer names no limits, and what remained before counts no more.
  expect([await goesOut('/me'), await goesOut('/me')]).toEqual([true, true]);
});

test('a refusal that names no limit holds the pool for a minute, and changes nothing that is known of it', async () => {
  await answered('/me', 200, left(5000, 50_000, 80_000));
  await answered('/me', 429, {});
  expect(await send('/me')).toMatchObject({ status: 429, waitMs: 60_000 });
  await clock.forward(60_000);
  expect(await goesOut('/me')).toBe(false);
  expect(await goesOut('/me', { essential: true })).toBe(true);
  await answered('/me', 200, left(40_000, 50_000, 80_000));
  // Much is left, so it was only too fast.
  await answered('/me', 429, { ...left(40_000, 50_000, 80_000), 'retry-after': '9' });
  await clock.forward(9000);
  expect(await goesOut('/me')).toBe(true);
});

test.each([
  ['refused', false, 429, { 'retry-after': '90' }],
  ['spent', false, 200, left(0, 100, 90)],
  ['nearly spent', true, 200, left(10, 100, 90)],
])(
  'a route of its own that is %s rests, for that account alone (but for essential requests: %s)',
  async (_how, isKept, status, headers) => {
    await answered('/me/trades?state=queued', status, headers);
    expect(await goesOut('/me/trades?state=pending', { essential: true })).toBe(isKept);
    expect(await goesOut('/me/trades?state=pending')).toBe(false);
    expect(await goesOut('/me/trades', { accountId: 'bert' })).toBe(true);
    expect(await goesOut('/me')).toBe(true);
    await clock.forward(90_000);
    expect(await goesOut('/me/trades')).toBe(true);
  },
);

test('a route that is told a limit of its own takes nothing from the others', async () => {
  await answered('/me', 200, left(40_000, 50_000, 80_000));
  await answered('/listings/5', 429, left(0, 200, 3600));
  expect(await goesOut('/listings/5', { essential: true })).toBe(false);
  expect(await goesOut('/me')).toBe(true);
  expect(await goesOut('/listings/5', { accountId: 'bert' })).toBe(true);
  await clock.forward(3_600_000);
  expect(await goesOut('/listings/5')).toBe(true);
});

test('accounts that began to list in the same second do not hold each other back', async () => {
  const list = { method: 'POST' } as const;
  next = async () => json({}, 200, left(450, 500, 3600));
  await send('/listings', { ...list, accountId: 'bert' });
  next = async () => json({}, 200, left(0, 500, 3600));
  await send('/listings', list);
  next = async () => json({});
  expect(await goesOut('/listings', list)).toBe(false);
  expect(await goesOut('/listings', { ...list, accountId: 'bert' })).toBe(true);
});

test("the end of a rest is measured by CSFloat's clock, however far off ours is", async () => {
  for (const aheadMs of [-3_600_000, 0, 3_600_000]) {
    const theirsMs = clock.now().getTime() + aheadMs;
    const reset = Math.ceil((theirsMs + 90_000) / 1000);
    const date = new Date(theirsMs).toUTCString();
    await answered('/me/trades', 200, { ...left(0, 100, reset), date });
    expect(await goesOut('/me/trades', { essential: true })).toBe(false);
    await clock.forward(91_000);
    expect(await goesOut('/me/trades')).toBe(true);
  }
});

const NOW_MS = Date.parse('2026-03-02T12:00:00Z');

test.each([
  ['x-ratelimit-reset', '30', { resetAtMs: NOW_MS + 30_000 }],
  ['x-ratelimit-reset', '1800000000', { resetAtMs: 1_800_000_000_000 }],
  ['x-ratelimit-reset', '1800000000123', { resetAtMs: 1_800_000_000_123 }],
  ['x-ratelimit-remaining', '-1', { remaining: null }],
  ['retry-after', 'Mon, 02 Mar 2026 12:00:09 GMT', { retryAfterMs: 9000 }],
  ['retry-after', 'Mon, 02 Mar 2026 11:00:00 GMT', { retryAfterMs: 0 }],
  ['retry-after', '1.5', { retryAfterMs: null }],
])('%s: %s reads as %j', (name, value, rate) => {
  expect(readCsfloatRate(new Headers({ [name]: value }), NOW_MS)).toMatchObject(rate);
});
