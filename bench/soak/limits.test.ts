import { expect, test } from 'vitest';
import { tooManyRequests } from './limits.ts';

test.each([
  ['one engine', 0, 1],
  ['an engine and the one after it', 1, 0],
])('two looks at a trade history in one millisecond by %s', (_whose, restarts, faults) => {
  const look = { atMs: 1000, accountId: 'anna', surface: 'steam-trade-history' } as const;
  const looks = [
    { ...look, restarts: 0 },
    { ...look, restarts },
  ];
  expect(tooManyRequests(looks)).toHaveLength(faults);
});
