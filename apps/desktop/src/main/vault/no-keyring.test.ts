import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { KeyringEncryption } from '#platform/credentials.ts';
import { CredentialsVault } from './vault.ts';

// In a file, and so a process, of its own: the keyring's client reads this address only once.
process.env.DBUS_SESSION_BUS_ADDRESS = 'unix:path=/nobody/answers/here';

// Windows and macOS always have a keyring.
test.runIf(process.platform === 'linux')('without a keyring no secret is stored', async () => {
  const file = join(tmpdir(), `kestrova-no-keyring-${process.pid}`, 'credentials.enc.json');
  const vault = new CredentialsVault(file, new KeyringEncryption());
  await expect(vault.set('steam', 'token')).rejects.toThrow(
    'OS credential encryption is unavailable',
  );
  expect(await vault.get('steam')).toBeNull();
});
