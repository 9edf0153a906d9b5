/*
 * Tests the vault against a real keyring on Linux, served on a private session bus so that the
 * person's own keyring stays untouched. The order of the setup matters: the bus starts first, its
 * address goes into the environment, and only then can the keyring and the vault's encryption find
 * it.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { KeyringEncryption } from '#platform/credentials.ts';
import { CredentialsVault } from './vault.ts';

// Needs the Debian packages dbus-daemon and gnome-keyring. Elsewhere the real keyring is the one
// of the person at the computer, which a test has no business writing to.
const linux = process.platform === 'linux';

const folder = mkdtempSync(join(tmpdir(), 'kestrova-keyring-'));
let bus: ChildProcess | undefined;

function start(program: string, ...options: string[]): ChildProcess {
  // Both folders point into the temporary one, so what the keyring stores is removed with it.
  const child = spawn(program, options, {
    stdio: ['pipe', 'pipe', 'ignore'],
    env: { ...process.env, XDG_DATA_HOME: folder, XDG_RUNTIME_DIR: folder },
  });
  return child.on('error', (error) => {
    throw new Error(`Install the packages dbus-daemon and gnome-keyring: ${error.message}`);
  });
}

afterAll(() => {
  // The keyring ends with the bus it serves.
  bus?.kill();
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
});

beforeAll(async () => {
  if (!linux) return;
  bus = start('dbus-daemon', '--session', '--nofork', '--print-address');
  const [address] = await once(bus.stdout!, 'data');
  // Set on this process, because `start` copies its environment for the keyring and the encryption
  // under test runs here too.
  process.env.DBUS_SESSION_BUS_ADDRESS = String(address).trim();
  // It goes to the background once it answers.
  const keyring = start('gnome-keyring-daemon', '--unlock', '--components=secrets');
  // Ending the input hands over the password and tells the daemon that it is complete.
  keyring.stdin!.end('password of the test');
  await once(keyring, 'exit');
});

test.runIf(linux)('a sealed secret outlives the shell, and a changed one is refused', async () => {
  const file = join(folder, 'credentials.enc.json');
  const secret = 'refresh token — ünïcode';
  await new CredentialsVault(file, new KeyringEncryption()).set('steam', secret);
  const text = readFileSync(file, 'utf8');
  // Twelve base64 characters stand for the first nine bytes of the secret, enough to notice one
  // that was merely encoded.
  expect(text).not.toContain(Buffer.from(secret).toString('base64').slice(0, 12));

  // A new vault and a new encryption hold nothing in memory, so the secret must come from the file
  // and the keyring.
  const vault = new CredentialsVault(file, new KeyringEncryption());
  expect(await vault.get('steam')).toBe(secret);

  const sealed = Buffer.from(JSON.parse(text).steam, 'base64');
  // Flips one bit of the last byte. The altered secret must then read as null, without an error.
  sealed[sealed.length - 1]! ^= 1;
  writeFileSync(file, JSON.stringify({ steam: sealed.toString('base64') }));
  expect(await vault.get('steam')).toBeNull();
});
