import { createHash } from 'node:crypto';
import { createWriteStream } from 'node:fs';
import { chmod, mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { errorText } from '#shared/errors.ts';
import { DOWNLOAD_HOST } from '#shared/hosts.ts';
import type { Send } from '../fetches/fetches.ts';
import { archivePath, feedPath, type Release, readFeed, THIS_SYSTEM } from './feed.ts';
import { type Installation, readManifest } from './installation.ts';
import type { UpdateEvent, UpdateSource } from './updater.ts';
import { compareVersions, isPrerelease } from './version.ts';

const LONGEST_FEED = 16 * 1024;
/** A download may take as long as it likes while something still arrives. */
const LONGEST_SILENCE_MS = 30_000;

type Tell = (event: UpdateEvent) => void;

/** Fetches the maker's newest version, checks it, and unpacks it beside the running one. */
export class AutoUpdater implements UpdateSource {
  readonly #installation: Installation;
  readonly #fetch: Send;
  /** The check that is under way, for as long as its download is too. */
  #underWay: Promise<void> | undefined;

  constructor(installation: Installation, fetch: Send) {
    this.#installation = installation;
    this.#fetch = fetch;
  }

  check(tell: Tell): Promise<void> {
    this.#underWay ??= new Promise((decided) => {
      const end = (event: UpdateEvent) => {
        this.#underWay = undefined;
        tell(event);
        decided();
      };
      this.#update(tell, decided).then(end, (error) =>
        end({ type: 'error', message: errorText(error), at: new Date().toISOString() }),
      );
    });
    return this.#underWay;
  }

  install(version: string): void {
    this.#installation.makeCurrent(version);
  }

  /** Answers the last event. `decided` is called before the long part begins. */
  async #update(tell: Tell, decided: () => void): Promise<UpdateEvent> {
    const installation = this.#installation;
    tell({ type: 'checking' });
    await installation.tidy().catch((error) => console.warn('Old versions stay for now', error));
    const release = await this.#readRelease();
    const { version, node } = release;
    if (isPrerelease(version) || compareVersions(version, installation.running.version) <= 0) {
      return { type: 'not-available', at: new Date().toISOString() };
    }
    if (compareVersions(process.versions.node, node) < 0) {
      throw new Error(
        `Kestrova ${version} needs Node.js ${node} or later. Install it from https://nodejs.org.`,
      );
    }
    if (!installation.has(version)) {
      tell({ type: 'available', version });
      decided();
      await this.#fetchVersion(release, tell).catch((error) => {
        throw new Error(`Kestrova ${version} could not be downloaded. ${errorText(error)}`);
      });
    }
    return { type: 'downloaded', version };
  }

  async #readRelease(): Promise<Release> {
    const chunks: Uint8Array[] = [];
    for await (const chunk of this.#read(feedPath(THIS_SYSTEM), LONGEST_FEED)) chunks.push(chunk);
    return readFeed(Buffer.concat(chunks).toString(), this.#installation.running.publicKey);
  }

  #fetchVersion(release: Release, tell: Tell): Promise<void> {
    return this.#installation.withScratch(async (scratch) => {
      const archive = join(scratch, 'archive.tgz');
      const unpacked = join(scratch, 'unpacked');
      await pipeline(this.#readArchive(release, tell), createWriteStream(archive));
      await unpack(archive, unpacked);
      const { version, system } = readManifest(unpacked);
      if (version !== release.version || system !== release.system) {
        throw new Error(`The archive holds ${version} for ${system}.`);
      }
      await this.#installation.add(version, unpacked);
    });
  }

  /** Fails at its end unless all that came is what the maker signed. */
  async *#readArchive(release: Release, tell: Tell): AsyncIterable<Uint8Array> {
    const digest = createHash('sha256');
    let size = 0;
    for await (const chunk of this.#read(archivePath(release), release.size)) {
      digest.update(chunk);
      size += chunk.length;
      tell({ type: 'progress', percent: (100 * size) / release.size });
      yield chunk;
    }
    if (size < release.size) throw new Error('The download broke off.');
    if (digest.digest('hex') !== release.sha256) {
      throw new Error('The archive is not the one that the maker signed.');
    }
  }

  async *#read(path: string, mostBytes: number): AsyncIterable<Uint8Array> {
    const ended = new AbortController();
    const silence = setTimeout(() => ended.abort(), LONGEST_SILENCE_MS);
    const unreachable = (): never => {
      throw new Error('The download host could not be reached.');
    };
    try {
      const { signal } = ended;
      const response = await this.#fetch(`https://${DOWNLOAD_HOST}/${path}`, { signal }).catch(
        unreachable,
      );
      if (response.status !== 200 || !response.body) {
        throw new Error(`The download host answered with status ${response.status}.`);
      }
      const reader = response.body.getReader();
      for (let size = 0; ; silence.refresh()) {
        const { done, value } = await reader.read().catch(unreachable);
        if (done) return;
        size += value.length;
        if (size > mostBytes) throw new Error('The download host sent more than it should.');
        yield value;
      }
    } finally {
      clearTimeout(silence);
      ended.abort();
    }
  }
}

/** Files and folders only, and none that lies outside. A link could lead anywhere. */
async function unpack(archive: string, folder: string): Promise<void> {
  const { extract, list } = await import('tar');
  let stray: string | undefined;
  await list({
    file: archive,
    strict: true,
    onReadEntry({ path, type }) {
      const leaves = /^([\\/]|[a-z]:)/i.test(path) || path.split(/[\\/]/).includes('..');
      if (leaves || (type !== 'File' && type !== 'Directory')) stray ??= path;
    },
  });
  if (stray !== undefined)
    throw new Error(`The archive reaches outside its folder with "${stray}".`);
  await mkdir(folder);
  // Whoever may run the installed copy may run this one, while the desk's own files are its owner's.
  await chmod(folder, 0o755);
  const rights = { chmod: true, processUmask: 0o022 };
  let fault: unknown;
  // A strict one fails at once and yet writes on, while the folder that it writes to is removed.
  const onwarn = (_code: string, message: string, error: unknown) => {
    fault ??= error instanceof Error ? error : new Error(message);
  };
  await extract({ file: archive, cwd: folder, onwarn, preserveOwner: false, ...rights });
  if (fault) throw fault;
}
