import { expect, test } from 'vitest';
import { formatDateTime } from '../lib/time/format.ts';
import { steamConnection } from '../testing/fixtures.ts';
import { accountAction, describeConnection } from './connection.ts';

test.each([
  ['CONNECTED', true, 'live', 'Steam + CS2', 'none'],
  ['CONNECTING', true, 'partial', 'connecting', 'connecting'],
  ['STEAM_ONLY', true, 'partial', 'Steam only', 'connect'],
  ['BLOCKED_ELSEWHERE', true, 'blocked', 'CS2 in use elsewhere', 'connect'],
  ['SIGNED_OUT', true, 'offline', 'signed out', 'connect'],
  ['SIGNED_OUT', false, 'offline', 'signed out', 'sign-in'],
  ['EXPIRED', true, 'offline', 'session expired', 'sign-in'],
  ['EXPIRED', false, 'offline', 'not connected', 'sign-in'],
  ['UNKNOWN', true, 'partial', 'not known', 'none'],
  [undefined, true, 'offline', 'signed out', 'connect'],
] as const)('%s, saved %s: %s, "%s", offers %s', (phase, saved, tone, label, action) => {
  const connection = phase && steamConnection('a', { phase, hasSavedCredential: saved });
  expect(describeConnection(connection)).toMatchObject({ tone, label, gcReady: tone === 'live' });
  expect(accountAction(phase, saved, false)).toBe(action);
  expect(accountAction(phase, saved, true)).toBe('connecting');
});

test('an account that Steam keeps waiting says until when', () => {
  const restsUntil = '2026-03-01T10:31:00.000Z';
  const steam = { kind: 'signed-out', restsUntil } as const;
  const { detail } = describeConnection(steamConnection('a', { phase: 'DISCONNECTED', steam }));
  expect(detail).toContain(`takes none before ${formatDateTime(restsUntil)}.`);
});

test('a sign-in that cannot be read says why, which need not be a closed keyring', () => {
  const steam = { kind: 'signed-out', isLocked: true } as const;
  const lastError = 'credentials.json is damaged and was left as it is.';
  const locked = steamConnection('a', { phase: 'DISCONNECTED', steam, lastError });
  const { label, detail } = describeConnection(locked);
  expect(detail).toContain(lastError);
  expect(label + detail).not.toContain('keyring');
});
