import { once } from 'node:events';
import { readdirSync, readFileSync } from 'node:fs';
import { type AddressInfo, createServer } from 'node:net';
import { join } from 'node:path';
import { EAuthSessionGuardType } from 'steam-session';
import type SteamUser from 'steam-user';
import { expect, test, vi } from 'vitest';
import { refreshToken } from '#sandbox/steam/tokens.ts';
import { openCoordinatorClient } from './coordinator-client.ts';
import { GUARD_METHODS, openLoginClient } from './login-client.ts';
import { reliedOn } from './relied-on.ts';
import { openSteamClient } from './steam-client.ts';

const steam = openSteamClient();
const libraries = {
  'steam-user': steam,
  'steam-session': openLoginClient(),
  globaloffensive: openCoordinatorClient(steam),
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
    const client = libraries[name] as unknown as Record<string, unknown>;
    const source = sourceOf(name);
    const folder = join(import.meta.dirname, '../../../node_modules', name);
    expect(JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8')).version).toBe(version);

    const missing = Object.entries(members).filter(([member, kind]) => {
      if (kind === 'call') return typeof client[member] !== 'function';
      if (kind === 'event') return !source.includes(`.emit('${member.slice(3)}'`);
      // The game coordinator's inventory is there once it was sent.
      return !(member in client) && !source.includes(`this.${member} = `);
    });
    expect(missing).toEqual([]);
  },
);

test('a refused renewal and a late web logon fail nobody', async () => {
  const session = (steam as SteamUser)._getLoginSession();
  // There is no token to renew, which the library answers with a failure.
  expect(await session.renewRefreshToken()).toBe(false);
  expect(() => steam.webLogOn()).not.toThrow();
  expect(() => steam.emit('error', new Error('late'))).not.toThrow();
});

test.each([
  ['without the items of the account', '0801', undefined],
  ['with no item in it', '08011a0412020807', []],
])('a welcome %s', (_name, payload, inventory) => {
  const coordinator = openCoordinatorClient(steam);
  steam.emit('receivedFromGC', 730, 4004, Buffer.from(payload, 'hex'));
  expect(coordinator.haveGCSession).toBe(true);
  expect(coordinator.inventory).toEqual(inventory);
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

test('a client whose connection closes during the logon tries again', async () => {
  let connections = 0;
  const server = createServer((socket) => {
    connections += 1;
    socket.destroy();
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  const endpoint = { endpoint: `127.0.0.1:${port}`, type: 'netfilter', realm: 'steamglobal' };
  const client = openSteamClient() as SteamUser;
  client._apiRequest = async () => ({ response: { serverlist: { 0: endpoint } } });
  client.logOn({ refreshToken: refreshToken('76561198000000001', 0), machineName: 'Kestrova' });
  await vi.waitFor(() => expect(connections).toBe(2), { timeout: 3000 });

  client.logOff();
  await new Promise((resolve) => setTimeout(resolve, 1200));
  expect(connections).toBe(2);
  server.close();
});
