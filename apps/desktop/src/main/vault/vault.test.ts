import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type CredentialEncryption, KeyringEncryption } from '#platform/credentials.ts';
import { hasFileModes } from '#shared/testing.ts';
import { CredentialsVault } from './vault.ts';

/** Turns texts around, after a moment, as a keyring that answers over a bus would. */
class MirrorEncryption implements CredentialEncryption {
  present = true;
  async isAvailable() {
    await new Promise(setImmediate);
    return this.present;
  }
  async hasKey() {
    return true;
  }
  async encrypt(text: string) {
    return Buffer.from([...text].reverse().join(''));
  }
  async decrypt(sealed: Uint8Array) {
    return [...Buffer.from(sealed).toString()].reverse().join('');
  }
}

let folder: string;
let file: string;
let encryption: MirrorEncryption;
let vault: CredentialsVault;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'kestrova-vault-'));
  file = join(folder, 'new', 'credentials.enc.json');
  encryption = new MirrorEncryption();
  vault = new CredentialsVault(file, encryption);
});

afterEach(() => rmSync(folder, { recursive: true }));

test('secrets stored at once are all kept, for their owner only', async () => {
  await Promise.all([vault.set('a', 'one'), vault.set('b', 'two'), vault.set('a', 'three')]);
  expect(await new CredentialsVault(file, encryption).get('a')).toBe('three');
  expect(await vault.get('b')).toBe('two');
  expect(await vault.get('toString')).toBeNull();
  expect(readFileSync(file, 'utf8')).toBe('{"a":"ZWVyaHQ=","b":"b3d0"}');
  if (hasFileModes) expect(statSync(file).mode & 0o777).toBe(0o600);
});

test('without a keyring nothing is stored or told, but a secret can be forgotten', async () => {
  await vault.set('a', 'one');
  encryption.present = false;
  const refused = vault.set('b', 'two');
  expect(await vault.get('b')).toBeNull();
  await expect(refused).rejects.toThrow('OS credential encryption is unavailable');
  await expect(vault.get('a')).rejects.toThrow('OS credential encryption is unavailable');
  await vault.delete('a');
  expect(readFileSync(file, 'utf8')).toBe('{}');
});

/** Starts the vault anew each time, over a keyring whose key a test may change. */
function overKeyring() {
  let key: Uint8Array | null = new Uint8Array(32).fill(1);
  const keyring = async () => ({
    getSecret: async () => key,
    setSecret: async (secret: Uint8Array) => {
      key = secret;
    },
  });
  return {
    nextStart: () => new CredentialsVault(file, new KeyringEncryption(keyring)),
    hold: (other: Uint8Array | null) => {
      const held = key;
      key = other;
      return held;
    },
  };
}

test('while no key is found, none is made before its owner gives up what is stored', async () => {
  const { nextStart, hold } = overKeyring();
  await nextStart().set('anna', 'old');
  const locked = hold(null);
  const started = nextStart();
  expect(await started.get('anna')).toBeNull();
  await expect(started.set('ben', 'new')).rejects.toThrow('Open the keyring that holds it');
  hold(locked);
  // Its owner has opened the keyring instead.
  await started.giveUp();
  await started.set('ben', 'new');
  expect(await nextStart().get('anna')).toBe('old');

  hold(null);
  const forgotten = nextStart();
  await forgotten.giveUp();
  await forgotten.set('ben', 'newest');
  expect([await nextStart().get('anna'), await nextStart().get('ben')]).toEqual([null, 'newest']);
});

test('a secret that was sealed under another key gives way to a new one', async () => {
  const { nextStart, hold } = overKeyring();
  await nextStart().set('token', 'old');
  hold(new Uint8Array(32).fill(2));
  const started = nextStart();
  expect(await started.get('token')).toBeNull();
  await started.set('token', 'new');
  expect(await nextStart().get('token')).toBe('new');
});

test.each(['{"a":"b3d0"', '[]', '{"a":7}'])(
  'a file holding %s is never written over',
  async (text) => {
    await vault.delete('a');
    writeFileSync(file, text);
    const damaged = 'credentials.enc.json is damaged and was left as it is.';
    await expect(vault.get('a')).rejects.toThrow(damaged);
    await expect(vault.set('a', 'one')).rejects.toThrow(damaged);
    await expect(vault.delete('a')).rejects.toThrow(damaged);
    expect(readFileSync(file, 'utf8')).toBe(text);
  },
);
