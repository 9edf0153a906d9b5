import { expect, test } from 'vitest';
import { steamId64FromAccountId } from './steam-id.ts';

test.each([
  ['1', '76561197960265729'],
  ['4294967295', '76561202255233023'],
  ['4294967296', null],
  ['0', null],
  ['-1', null],
  ['', null],
])('the account id %j belongs to %s', (accountId, steamId64) => {
  expect(steamId64FromAccountId(accountId)).toBe(steamId64);
});
