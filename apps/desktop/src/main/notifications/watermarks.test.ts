import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { notificationsStoreFor, remoteFolderName } from './watermarks.ts';

const LOCAL = { kind: 'local' } as const;
const ATTIC = { kind: 'remote', url: 'https://attic.lan', label: 'Attic' } as const;
const sale = { at: '2026-03-01T10:00:00.000Z', id: 'event-7' };

let folder: string;
const storeFor = (engine: typeof LOCAL | typeof ATTIC) =>
  notificationsStoreFor(folder, engine, () => new Date('2026-03-01T10:20:30.456Z'));

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'kestrova-watermarks-'));
});

afterEach(() => {
  rmSync(folder, { recursive: true });
  vi.restoreAllMocks();
});

test('each engine keeps its own watermarks across a change and a restart', () => {
  storeFor(LOCAL).markSeen('trader', sale);
  storeFor(ATTIC).markSeen('guest', null);
  expect(storeFor(LOCAL).current().accounts).toEqual({ trader: { watermark: sale } });
  expect(storeFor(ATTIC).current().accounts).toEqual({ guest: { watermark: null } });
  expect(readdirSync(join(folder, 'remote'))).toEqual(['attic.lan_443']);

  storeFor(LOCAL).forgetAccount('trader');
  expect(storeFor(LOCAL).current()).toEqual({ version: 1, accounts: {} });
});

test('an account whose watermark is malformed is forgotten, the others are kept', () => {
  const accounts = {
    trader: { watermark: sale, seen: true },
    fresh: { watermark: null },
    odd: { watermark: { ...sale, venue: 'STEAM' } },
    empty: {},
  };
  writeFileSync(join(folder, 'notifications-state.json'), JSON.stringify({ version: 1, accounts }));
  expect(storeFor(LOCAL).current().accounts).toEqual({
    trader: { watermark: sale },
    fresh: { watermark: null },
  });
});

test('a document of another version is moved aside', () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  writeFileSync(join(folder, 'notifications-state.json'), '{"version":2,"accounts":{}}');
  expect(storeFor(LOCAL).current()).toEqual({ version: 1, accounts: {} });
  expect(readdirSync(folder)).toEqual([
    'notifications-state.json.corrupt-2026-03-01T10-20-30-456Z',
  ]);
});

test.each([
  ['https://attic.lan', 'attic.lan_443'],
  ['https://attic.lan/', 'attic.lan_443'],
  ['http://attic.lan', 'attic.lan_80'],
  ['http://attic.lan:7411', 'attic.lan_7411'],
  ['http://[::1]:7411', '___1__7411'],
  ['../attic', '.._attic'],
])('the host %s keeps its watermarks in %s', (url, name) => {
  expect(remoteFolderName(url)).toBe(name);
});
