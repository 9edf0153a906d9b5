import { expect, onTestFinished, test, vi } from 'vitest';
import { HOUR_MS, isYoungerThan, MINUTE_MS, wallClock } from './clock.ts';

const timer = vi.hoisted(() => ({ set: vi.fn() }));
vi.mock('node:timers/promises', () => ({ setTimeout: timer.set }));

test('hours in which the computer slept count, and a clock that is set back costs nothing', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const passes = (ms: number) => async () => void vi.setSystemTime(Date.now() + ms);
  timer.set.mockImplementation(passes(MINUTE_MS));
  timer.set.mockImplementationOnce(passes(-HOUR_MS));
  timer.set.mockImplementationOnce(passes(8 * HOUR_MS));
  await wallClock.sleep(HOUR_MS);
  expect(timer.set).toHaveBeenCalledTimes(2);
  await wallClock.sleep(90_000);
  expect(timer.set.mock.calls.slice(2).map(([ms]) => ms)).toEqual([MINUTE_MS, 30_000]);
});

test.each([
  ['11:01', true],
  ['11:00', false],
  ['13:00', false],
  ['never', false],
])('what was stored at %s is less than an hour old at noon: %s', (time, isYoung) => {
  const clock = { ...wallClock, now: () => new Date('2026-03-02T12:00:00Z') };
  expect(isYoungerThan(HOUR_MS, `2026-03-02T${time}:00Z`, clock)).toBe(isYoung);
});
