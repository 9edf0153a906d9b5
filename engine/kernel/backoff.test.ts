import { expect, test } from 'vitest';
import { BackoffTable, isRateLimitText } from './backoff.ts';

const minute = 60_000;
const shortest = () => 0;

test('each failure in a row doubles the wait, up to a quarter of an hour', () => {
  const table = new BackoffTable(shortest);
  const waits = [1, 2, 3, 4].map(() => table.fail('a', 'walk', 5 * minute, 0).notBeforeMs / minute);
  expect(waits).toEqual([2.5, 5, 7.5, 7.5]);
  table.succeed('a', 'walk');
  expect(table.fail('a', 'walk', 20 * minute, 0).notBeforeMs).toBe(7.5 * minute);
});

test('a pause that a venue asked for ends when the venue said, and by nobody else', () => {
  const table = new BackoffTable(shortest);
  expect(table.rateLimit('a', 'walk', 0, 40 * minute).notBeforeMs).toBe(40 * minute);
  table.fail('a', 'other', minute, 0);
  expect(table.clear('a', 'walk', 39 * minute)).toBe(false);
  table.forget('a', 39 * minute);
  const standing = ['walk', 'other'].map((name) => table.state('a', name, 39 * minute));
  expect(standing).toEqual([expect.objectContaining({ rateLimited: true }), undefined]);
  expect(table.clear('a', 'walk', 40 * minute)).toBe(true);
  expect(table.rateLimit('a', 'walk', 100, 50).notBeforeMs).toBe(100 + 10 * minute);
});

test('a pause outlasts a clock that is put right by minutes, not one that is set back by an hour', () => {
  const table = new BackoffTable(shortest);
  table.rateLimit('a', 'walk', 100 * minute, 110 * minute);
  expect(table.rateLimited('a', 'walk', 95 * minute)).toBe(true);
  expect(table.rateLimited('a', 'walk', 40 * minute)).toBe(false);
});

test('accounts whose names begin alike do not share their pauses', () => {
  const table = new BackoffTable(shortest);
  table.fail('north', 'walk', minute, 0);
  table.forgetAll('nor');
  expect(table.state('north', 'walk', 0)).toBeDefined();
});

test.each([
  ['Request failed with status 429', true],
  ['Rate limited', true],
  ['RateLimitExceeded', true],
  ['rate-limit', true],
  ['order 14290 failed', false],
])('"%s" means a rate limit: %s', (text, expected) => {
  expect(isRateLimitText(text)).toBe(expected);
});
