import { mkdir, readFile } from 'node:fs/promises';
import { basename, dirname } from 'node:path';
import { z } from 'zod';
import { type CredentialEncryption, UnreadableCredential } from '#platform/credentials.ts';
import { VAULT_KEY_MISSING } from '#shared/answers/told-apart.ts';
import { replaceFile } from '#shared/files.ts';
import { parseJson } from '#shared/json.ts';

const UNAVAILABLE =
  'OS credential encryption is unavailable' +
  (process.platform === 'linux'
    ? '. Install a keyring, such as GNOME Keyring, KDE Wallet or KeePassXC with its Secret Service, ' +
      'open it and try again.'
    : '');

/** Each key with its sealed secret in Base64. */
const documentSchema = z.record(z.string(), z.string());

/**
 * The credentials vault. It holds no secret in memory and works on its file one operation at a
 * time, so that two secrets stored at once are both kept.
 */
export class CredentialsVault {
  readonly #file: string;
  readonly #encryption: CredentialEncryption;
  /** The log has told of these. */
  readonly #unreadable = new Set<string>();
  #last: Promise<unknown> = Promise.resolve();

  constructor(file: string, encryption: CredentialEncryption) {
    this.#file = file;
    this.#encryption = encryption;
  }

  /**
   * A secret whose key is lost counts as none, so that its owner asks for a new one and can store
   * it. Until then it stays in the file, in case the key comes back.
   */
  get(key: string): Promise<string | null> {
    return this.#next(async () => {
      const sealed = (await this.#read()).get(key);
      if (!sealed) return null;
      await this.#requireEncryption();
      try {
        return await this.#encryption.decrypt(Buffer.from(sealed, 'base64'));
      } catch (error) {
        if (!(error instanceof UnreadableCredential)) throw error;
        if (!this.#unreadable.has(key)) console.warn('A credential cannot be read:', error.message);
        this.#unreadable.add(key);
        return null;
      }
    });
  }

  set(key: string, value: string): Promise<void> {
    return this.#next(async () => {
      await this.#requireEncryption();
      const document = await this.#read();
      // A locked keyring can look like an empty one. With a new key all that is stored would be lost.
      if (document.size > 0 && !(await this.#encryption.hasKey())) {
        throw new Error(`${VAULT_KEY_MISSING}. Open the keyring that holds it and try again.`);
      }
      const sealed = await this.#encryption.encrypt(value);
      document.set(key, Buffer.from(sealed).toString('base64'));
      await this.#write(document);
    });
  }

  /** Needs no encryption, so that a secret can be forgotten whatever state the keyring is in. */
  delete(key: string): Promise<void> {
    return this.#next(async () => {
      const document = await this.#read();
      document.delete(key);
      await this.#write(document);
    });
  }

  /** Forgets every secret, so that new ones can be sealed under a new key. Not while there is one. */
  giveUp(): Promise<void> {
    return this.#next(async () => {
      if (!(await this.#encryption.hasKey())) await this.#write(new Map());
    });
  }

  #next<T>(operation: () => Promise<T>): Promise<T> {
    const result = this.#last.then(operation);
    this.#last = result.catch(() => {});
    return result;
  }

  async #requireEncryption(): Promise<void> {
    if (!(await this.#encryption.isAvailable())) throw new Error(UNAVAILABLE);
  }

  async #read(): Promise<Map<string, string>> {
    let text: string;
    try {
      text = await readFile(this.#file, 'utf8');
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return new Map();
      throw error;
    }
    const document = documentSchema.safeParse(parseJson(text));
    if (!document.success) {
      // Writing over it would throw away every sign-in that may still be rescued from it.
      throw new Error(
        `${basename(this.#file)} is damaged and was left as it is. Restore it, or move it away and sign in again.`,
      );
    }
    return new Map(Object.entries(document.data));
  }

  async #write(document: Map<string, string>): Promise<void> {
    await mkdir(dirname(this.#file), { recursive: true });
    await replaceFile(this.#file, JSON.stringify(Object.fromEntries(document)), {
      suffix: '.tmp',
      ownerOnly: true,
    });
  }
}
