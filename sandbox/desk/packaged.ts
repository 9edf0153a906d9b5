import { execFile } from 'node:child_process';
import { generateKeyPairSync } from 'node:crypto';
import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';

export interface Packaged {
  /** The installed copy, and the program in it that starts the desk. */
  installed: string;
  starter: string;
  /** What the download host would serve. */
  published: string;
}

/** Runs `npm run package` into a folder. All versions in one folder are signed with one new key. */
export async function packageDesk(
  folder: string,
  version: string,
  ...switches: string[]
): Promise<Packaged> {
  const key = join(folder, 'key.pem');
  if (!existsSync(key)) {
    const { privateKey } = generateKeyPairSync('ed25519');
    writeFileSync(key, privateKey.export({ type: 'pkcs8', format: 'pem' }));
  }
  const out = join(folder, version);
  const command = ['scripts/package.js', `--key=${key}`, `--out=${out}`, `--version=${version}`];
  await promisify(execFile)(process.execPath, [...command, ...switches]);
  const installed = join(out, 'Kestrova');
  return {
    installed,
    starter: join(installed, 'kestrova.mjs'),
    published: join(out, 'download-host'),
  };
}
