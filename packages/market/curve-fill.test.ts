import { expect, test, vi } from 'vitest';
import { ManualClock } from '#engine/kernel/testing/clock.ts';
import { HOUR_MS, isoTime, MINUTE_MS } from './clock.ts';
import { type CurveFetchResult, CurveFill } from './curve-fill.ts';

type Outcome = Omit<CurveFetchResult, 'curve'> & { takesMs?: number };

function openFill(
  outcomes: Record<string, Outcome> = {},
  storedHoursAgo: Record<string, number> = {},
) {
  const clock = new ManualClock();
  const stored = Object.entries(storedHoursAgo).map(
    ([name, hours]) => [name, isoTime(clock.now().getTime() - hours * HOUR_MS)] as const,
  );
  const asked: string[] = [];
  const member = { signedIn: true, isSignedIn: () => member.signedIn, bearer: async () => null };
  const [onChange, log] = [vi.fn(), vi.fn()];
  const fetch = async (name: string) => {
    asked.push(name);
    const { takesMs = 10, ...outcome } = outcomes[name] ?? { outcome: 'stored' };
    await clock.sleep(takesMs);
    return { ...outcome, curve: null };
  };
  const fill = new CurveFill({
    fetch,
    records: () => new Map(stored),
    member,
    clock,
    onChange,
    log,
  });
  fill.start();
  return { fill, clock, asked, member, onChange, log };
}

test('a curve is asked for when it is a day old, and a quarter of an hour after a failure', async () => {
  const { fill, clock, asked } = openFill({ b: { outcome: 'unavailable' } }, { old: 23.5 });
  expect([fill.status().state, fill.settled()]).toEqual(['idle', true]);
  fill.hold(['a', 'old', 'b', 'a']);
  expect([fill.status(), fill.settled()]).toMatchObject([
    { state: 'filling', done: 1, total: 3 },
    false,
  ]);
  await clock.forward(15 * MINUTE_MS);
  expect([asked.join(), fill.status().state, fill.settled()]).toEqual(['a,b', 'complete', true]);
  fill.hold(['a', 'old', 'b']);
  await clock.forward(15 * MINUTE_MS);
  expect(asked.join()).toBe('a,b,b,old');
});

test('a curve that was stored while the clock ran ahead is asked for again', async () => {
  const { fill, clock, asked } = openFill({}, { ahead: -50 * 24 });
  fill.hold(['ahead']);
  await clock.forward(MINUTE_MS);
  expect(asked).toEqual(['ahead']);
});

test('four a second, and no more than 1,500 in any hour', async () => {
  const { fill, clock, asked, log } = openFill();
  fill.hold(Array.from({ length: 1600 }, (_, n) => `n${n}`));
  await clock.forward(999);
  expect(asked).toEqual(['n0', 'n1', 'n2', 'n3']);
  await clock.forward(HOUR_MS - 1000);
  expect(asked).toHaveLength(1500);
  const resumesAt = '2026-03-02T13:00:00.000Z';
  expect(fill.status()).toEqual({
    state: 'deferred',
    done: 1500,
    total: 1600,
    resumesAt,
    deferredBy: 'budget',
  });
  expect(log.mock.calls).toEqual([
    [`curves: 1500 asked in the last hour; the rest wait until ${resumesAt}`],
  ]);
  await clock.forward(MINUTE_MS);
  expect(fill.status().state).toBe('complete');
});

test('four requests are out at most; a later deferral replaces an earlier one, and never the reverse', async () => {
  const { fill, clock, asked } = openFill({
    a: { outcome: 'rate-limited', retryAfterSeconds: 120, takesMs: 5000 },
    b: { outcome: 'rate-limited', retryAfterSeconds: 60, takesMs: 5000 },
    c: { outcome: 'unauthenticated', takesMs: 9500 },
    dropped: { outcome: 'rate-limited', retryAfterSeconds: 9000, takesMs: 5000 },
  });
  fill.hold(['a', 'b', 'c', 'dropped', 'e']);
  await clock.forward(4000);
  fill.hold(['a', 'b', 'c', 'e']);
  await clock.forward(4000);
  expect(fill.status()).toMatchObject({
    resumesAt: '2026-03-02T12:02:05.000Z',
    deferredBy: 'server',
  });
  await clock.forward(2000);
  expect(fill.status()).toMatchObject({
    resumesAt: '2026-03-02T12:15:10.000Z',
    deferredBy: 'sign-in',
  });
  expect([asked.length, fill.settled()]).toEqual([4, true]);
});

test('a rest lasts no longer where the clock is set back meanwhile', async () => {
  const { fill, clock, asked } = openFill({ a: { outcome: 'rate-limited' } });
  fill.hold(['a', 'b']);
  await clock.forward(MINUTE_MS);
  const time = clock.now.bind(clock);
  vi.spyOn(clock, 'now').mockImplementation(() => new Date(time().getTime() - 3 * HOUR_MS));
  const before = asked.length;
  fill.hold(['a', 'b', 'c']);
  await clock.forward(15 * MINUTE_MS);
  expect(asked.slice(before)).toContain('c');
});

test('a sign-in ends the wait for one; a member who is only checked again keeps waiting', async () => {
  const outcomes: Record<string, Outcome> = {
    a: { outcome: 'no-token' },
    b: { outcome: 'forbidden' },
  };
  const { fill, clock, asked, member } = openFill(outcomes);
  member.signedIn = false;
  fill.hold(['a', 'b', 'c']);
  await clock.forward(MINUTE_MS);
  member.signedIn = true;
  outcomes.a = { outcome: 'stored' };
  for (let minute = 0; minute < 14; minute += 1) {
    fill.grantChanged();
    await clock.forward(MINUTE_MS);
  }
  expect(asked).toEqual(['a', 'a', 'b']);
});

test('the window hears when the last name has had its answer, even a useless one', async () => {
  const { fill, clock, onChange } = openFill({ a: { outcome: 'unavailable' } });
  fill.hold(['a']);
  await clock.forward(1000);
  fill.hold(['a']);
  await clock.forward(1000);
  expect(onChange).toHaveBeenCalledOnce();
});
