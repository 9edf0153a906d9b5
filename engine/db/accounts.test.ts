import { expect, test } from 'vitest';
import { account, ensureAccount, findAccountByName, knownAccountIds } from './accounts.ts';
import { openTestRecord } from './testing.ts';

test('a sign-in finds its account by name, by id, then by SteamID, and never re-keys it', () => {
  const record = openTestRecord();
  const signIn = (username: string, steamId: string, name: string) =>
    ensureAccount(record, username, steamId, name, record.now());
  expect(signIn('  Anna ', '1', '')).toBe('anna');
  expect(account(record, 'anna')).toMatchObject({ account_name: 'Anna', steam_id64: '1' });
  // Steam lets an account change its name; the SteamID64 stays.
  expect(signIn('annika', '1', 'Annika')).toBe('anna');
  expect(signIn('ANNA', '1', 'Annika')).toBe('anna');
  expect(findAccountByName(record, ' ANNIKA')?.id).toBe('anna');
  expect(findAccountByName(record, '  ')).toBeUndefined();
  expect(signIn('ben', '2', 'ben')).toBe('ben');
  expect(() => signIn('ben', '1', 'ben')).toThrow(/UNIQUE/);
  expect(() => signIn(' ', '3', ' ')).toThrow('Steam authenticated without an account name');
  expect(knownAccountIds(record, ['ben', 'carl', 'anna', 'ben'])).toEqual(['ben', 'anna', 'ben']);
});
