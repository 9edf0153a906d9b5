import { afterAll, beforeAll, expect, test } from 'vitest';
import { msOfText } from './instants.ts';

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
