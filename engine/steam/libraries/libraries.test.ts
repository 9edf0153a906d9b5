import { readdirSync, readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import { EAuthSessionGuardType, LoginSession } from 'steam-session';
import { expect, test, vi } from 'vitest';
import { SystemClock } from '#engine/kernel/clock.ts';
import { type SteamItem, steamItem } from '#sandbox/steam/items.ts';
import { welcome } from '#sandbox/steam/wire/game-server.ts';
import { openCoordinatorClient } from './coordinator-client.ts';
import { loadLibrariesAhead, loadLibrary } from './load-library.ts';
import { GUARD_METHODS } from './login-client.ts';
import { reliedOn } from './relied-on.ts';
import { openSteamClient } from './steam-client.ts';

const libraries: Record<keyof typeof reliedOn, object> = {
  'steam-user': loadLibrary('steam-user').prototype,
  'steam-session': LoginSession.prototype,
  globaloffensive: loadLibrary('globaloffensive').prototype,
};

function sourceOf(library: string): string {
  const folder = join(import.meta.dirname, '../../../node_modules', library);
  return readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .filter((file) => /^(?!.*(node_modules|protobuf|examples)).*\.js$/.test(file))
    .map((file) => readFileSync(join(folder, file), 'utf8'))
    .join('\n');
}

test.each(Object.keys(libraries) as (keyof typeof libraries)[])(
  '%s has all we ask of it',
  (name) => {
    const { version, members } = reliedOn[name];
    const client = libraries[name] as Record<string, unknown>;
    const source = sourceOf(name);
    const folder = join(import.meta.dirname, '../../../node_modules', name);
    expect(JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8')).version).toBe(version);

    const missing = Object.entries(members).filter(([member, kind]) => {
      if (kind === 'call') return typeof client[member] !== 'function';
      if (kind === 'event') return !source.includes(`.emit('${member.slice(3)}'`);
      return !(member in client) && !source.includes(`this.${member} = `);
    });
    expect(missing).toEqual([]);
  },
);

test('the connection of a Steam client can be asked whether the other end is there', () => {
  expect(sourceOf('websocket13')).toContain('sendPing(callback) {');
});

test('an inventory that was not sent is no empty one, and none that was sent before', () => {
  const steam = openSteamClient(new SystemClock());
  const coordinator = openCoordinatorClient(steam);
  const countAfter = (items: SteamItem[] | null) => {
    steam.emit('receivedFromGC', 730, 4004, welcome(items));
    return coordinator.inventory?.length;
  };
  const item = steamItem('1', 7);
  expect([[item], null, [item], []].map(countAfter)).toEqual([1, undefined, 1, 0]);
  // An account that owns nothing may be sent nothing of that kind at all.
  countAfter([item]);
  steam.emit('receivedFromGC', 730, 4004, Buffer.from('08011a0412020807', 'hex'));
  expect(coordinator.inventory).toEqual([]);
});

test('a kind of Steam Guard has the number that Steam gives it', () => {
  const names = [...GUARD_METHODS].map(([type, method]) => [EAuthSessionGuardType[type], method]);
  expect(names).toEqual([
    ['EmailCode', 'email-code'],
    ['DeviceCode', 'device-code'],
    ['DeviceConfirmation', 'device-confirmation'],
    ['EmailConfirmation', 'email-confirmation'],
  ]);
});

test('a message that makes no sense costs no more than itself', () => {
  const complaints = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const steam = openSteamClient(new SystemClock()) as unknown as {
    _handleMessage(header: object, body: Buffer): void;
  };
  const logonAnswer = { msg: 751, targetJobID: '1', sourceJobID: '1' };
  steam._handleMessage(logonAnswer, Buffer.from('ffff', 'hex'));
  expect(complaints.mock.calls).toEqual([[expect.stringContaining('Steam (message 751)')]]);
  complaints.mockRestore();
});

test('the schemas that are loaded ahead are those that the library loads', async () => {
  const { cache, resolve } = createRequire(import.meta.url);
  const file = resolve('steam-user/protobufs/generated/_load.js');
  const theirs = cache[file];
  delete cache[file];
  await loadLibrariesAhead();
  const ours = cache[file];
  cache[file] = theirs;
  expect(ours).not.toBe(theirs);
  expect(Object.keys(ours?.exports)).toEqual(Object.keys(theirs?.exports));
  expect(JSON.stringify(ours?.exports)).toBe(JSON.stringify(theirs?.exports));
});
