import { afterAll, beforeAll, expect, test } from 'vitest';
import { isTimeYet, msOfText } from './instants.ts';

const own = process.env.TZ;

beforeAll(() => {
  process.env.TZ = 'Asia/Shanghai';
});

afterAll(() => {
  if (own === undefined) delete process.env.TZ;
  else process.env.TZ = own;
});

test.each([
  ['2026-03-01T10:00:00.311794Z', '2026-03-01T10:00:00.311Z'],
  ['2026-03-01T10:00:00+08:00', '2026-03-01T02:00:00.000Z'],
  ['2026-03-01T10:00:00', '2026-03-01T10:00:00.000Z'],
  ['2026-03-01 10:00:00.5', '2026-03-01T10:00:00.500Z'],
])('a trader far from Greenwich reads "%s" as %s', (text, instant) => {
  expect(new Date(0).getTimezoneOffset()).toBe(-480);
  expect(new Date(msOfText(text)).toISOString()).toBe(instant);
});

test('what only has a number in it is no time', () => {
  expect(msOfText('offer 2')).toBeNaN();
});

test.each([
  ['just begun', '12:00', false],
  ['nearly over', '12:59', false],
  ['over', '13:00', true],
  ['not over by a clock that was put right by a minute', '11:59', false],
  ['over by a clock that was set back by hours', '09:00', true],
])('a wait of an hour is %s', (_what, time, isOver) => {
  expect(isTimeYet('2026-03-01T12:00:00Z', 3_600_000, `2026-03-01T${time}:00Z`)).toBe(isOver);
});
