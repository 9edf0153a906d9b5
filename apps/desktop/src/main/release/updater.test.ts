/*
 * Runs an updater against a temporary folder with real signing, hashing, gzip and tar; only the
 * network is replaced. Before each test a fresh root gets 0.2.4 as its current version and an
 * updater whose fetch answers from the shared served value. That value is not reset in between, so
 * a test must publish before it checks. What counts afterwards is the phase, the current file, the
 * version folders and the names asked for.
 */
import { createHash, generateKeyPairSync } from 'node:crypto';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { gzipSync } from 'node:zlib';
import { Header, type HeaderData } from 'tar';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { UpdatePhase } from '#shared/answers/release.ts';
import { patiently } from '#shared/testing.ts';
import { guardedFetches } from '../fetches/fetches.ts';
import { AutoUpdater } from './auto-updater.ts';
import { type Release, signFeed, THIS_SYSTEM } from './feed.ts';
import { Installation } from './installation.ts';
import { nextUpdatePhase, type UpdateEvent, Updater } from './updater.ts';

const ready = (version: string) => ({ phase: 'ready', version }) as const;
const downloading = (percent: number) =>
  ({ phase: 'downloading', version: '1.0.0', percent }) as const;

// A ready phase gives way only to another finished download, so a later check that finds something
// or fails does not take the offer away. Percentages are rounded, then capped: 12.6 gives 13,
// while 100.6 becomes 101 and is cut to 100.
test.each<[UpdatePhase, UpdateEvent, UpdatePhase]>([
  [ready('0.2.5'), { type: 'available', version: '0.2.6' }, ready('0.2.5')],
  [ready('0.2.5'), { type: 'error', message: 'No line', at: '' }, ready('0.2.5')],
  [ready('0.2.5'), { type: 'downloaded', version: '0.2.6' }, ready('0.2.6')],
  [downloading(0), { type: 'progress', percent: 12.6 }, downloading(13)],
  [downloading(0), { type: 'progress', percent: 100.6 }, downloading(100)],
  [{ phase: 'checking' }, { type: 'progress', percent: 5 }, { phase: 'checking' }],
])('%j after %j is %j', (phase, event, next) => {
  expect(nextUpdatePhase(phase, event)).toEqual(next);
});

const maker = generateKeyPairSync('ed25519');
const publicKey = maker.publicKey.export({ type: 'spki', format: 'pem' });
const manifest = (version: string) => JSON.stringify({ version, system: THIS_SYSTEM, publicKey });

/**
 * Builds the tar by hand, so that it can hold entries such as ../x. Each is a 512-byte header and
 * its text, padded to whole blocks: 600 characters take 512 + 1024 bytes, an empty text the header
 * alone. Text must be ASCII, since its length in characters is used as its size in bytes.
 */
function archiveOf(version: string, ...more: HeaderData[]): Buffer {
  const entry = (data: HeaderData, text = '') => {
    const header = new Header({ type: 'File', mode: 0o644, size: text.length, ...data });
    const block = Buffer.alloc(512 + Math.ceil(text.length / 512) * 512);
    header.encode(block);
    block.write(text, 512);
    return block;
  };
  const entries = [
    entry({ path: 'release.json' }, manifest(version)),
    ...more.map((data) => entry(data)),
  ];
  return gzipSync(Buffer.concat([...entries, Buffer.alloc(1024)]));
}

let root: string;
/**
 * The archive is a function so that a test can swap it after the feed is signed, and so that each
 * fetch gets a fresh body.
 */
let served: { feed: string; archive: () => BodyInit };
let asked: string[];
let updater: Updater;
let restart: () => void;

/**
 * Signs the size and digest of the archive it is given, so the two agree unless rest, which is
 * spread last, overrides a field.
 */
function publish(
  version: string,
  archive = archiveOf(version),
  rest: Partial<Release> = {},
  key = maker.privateKey,
) {
  const sha256 = createHash('sha256').update(archive).digest('hex');
  const node = '22.14.0';
  const release = { version, system: THIS_SYSTEM, node, size: archive.length, sha256, ...rest };
  served = { feed: signFeed(release, key), archive: () => new Uint8Array(archive) };
}

function putVersion(version: string): string {
  const folder = join(root, 'versions', version);
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'release.json'), manifest(version));
  return folder;
}

const versions = () => readdirSync(join(root, 'versions')).sort();
const current = () => readFileSync(join(root, 'current'), 'utf8').trim();

/**
 * A check resolves before its download has ended, so the phase is polled until it is no longer
 * downloading.
 */
async function checked(): Promise<UpdatePhase> {
  await updater.check();
  await vi.waitFor(() => expect(updater.state().phase).not.toBe('downloading'), patiently);
  return updater.state();
}

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'kestrova-installed-'));
  writeFileSync(join(root, 'current'), '0.2.4\n');
  asked = [];
  const { updateFetch } = guardedFetches(async (url) => {
    asked.push(url.slice(url.lastIndexOf('/') + 1));
    return new Response(url.endsWith('.json') ? served.feed : served.archive());
  });
  const source = new AutoUpdater(Installation.around(putVersion('0.2.4'))!, updateFetch);
  restart = vi.fn();
  updater = new Updater({ source, isBuiltHere: false, onChange: () => {}, restart });
});
afterEach(() => rmSync(root, { recursive: true }));

test.each(['0.2.4', '0.2.3', '0.3.0-beta.1'])('0.2.4 stays with a feed of %s', async (version) => {
  publish(version);
  expect([(await checked()).phase, asked]).toEqual(['current', ['feed.json']]);
  expect(() => updater.install()).toThrow('No update has been downloaded yet.');
});

test('a newer version is fetched once, and becomes the current one only at the quit', async () => {
  // Newer than 0.2.4 only when the parts are compared as numbers. As text it sorts first, as in
  // the list of folders below.
  publish('0.2.10');
  const { archive } = served;
  // The stream gives nothing until arrive is called, which holds the updater at 0 percent for as
  // long as the test needs.
  let arrive = () => {};
  const arrived = new Promise<void>((resolve) => {
    arrive = resolve;
  });
  served.archive = () =>
    new ReadableStream({
      async start(stream) {
        await arrived;
        stream.enqueue(archive());
        stream.close();
      },
    });
  // Neither check waits for the download, nor starts a second.
  await Promise.all([updater.check(), updater.check()]);
  await updater.check();
  expect(updater.state()).toEqual({ phase: 'downloading', version: '0.2.10', percent: 0 });
  arrive();
  expect(await checked()).toEqual(ready('0.2.10'));
  await checked();
  // The checks up to the end of the download share one feed request. The second comes from the
  // last check, which does not fetch the archive again.
  expect(asked).toEqual(['feed.json', 'kestrova-0.2.10.tgz', 'feed.json']);
  expect(current()).toBe('0.2.4');
  updater.installOnQuit();
  expect([current(), versions()]).toEqual(['0.2.10', ['0.2.10', '0.2.4']]);
});

test('the version before stays, older ones and what a killed desk left go', async () => {
  // Of these three only the highest, 0.2.3, stays beside 0.2.4. The tidying needs no update to be
  // found, as the feed offers the installed version.
  for (const version of ['0.1.9', '0.1.10', '0.2.3']) putVersion(version);
  mkdirSync(join(root, 'downloads', '4194305'), { recursive: true });
  publish('0.2.4');
  await checked();
  expect([versions(), readdirSync(join(root, 'downloads'))]).toEqual([['0.2.3', '0.2.4'], []]);
});

test('a version that a desk on another data folder was quicker to fetch is ready', async () => {
  publish('0.2.5');
  const { archive } = served;
  // The folder appears while this updater's own archive is on its way, so the finished download
  // finds its place taken. That must not end as an error.
  served.archive = () => {
    putVersion('0.2.5');
    return archive();
  };
  expect(await checked()).toEqual(ready('0.2.5'));
});

test('a press makes a ready version the next before the desk closes, or says why it stays', async () => {
  publish('0.2.5');
  await checked();
  // Without this file the install throws before restart is reached. The phase stays ready, so a
  // second press works once the file is back.
  const file = join(root, 'current');
  rmSync(file);
  expect(() => updater.install()).toThrow(/^Kestrova 0\.2\.5 could not be installed\. ENOENT/);
  expect(restart).not.toHaveBeenCalled();
  writeFileSync(file, '0.2.4\n');
  updater.install();
  expect(restart).toHaveBeenCalledOnce();
  expect(current()).toBe('0.2.5');
});

test('a ready version that is gone by the quit does not become the one that starts', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  onTestFinished(() => warn.mockRestore());
  publish('0.2.5');
  await checked();
  // The phase still says ready, so only the install itself can notice the missing folder. At the
  // quit its error becomes a warning.
  rmSync(join(root, 'versions', '0.2.5'), { recursive: true });
  updater.installOnQuit();
  expect([current(), warn.mock.calls.length]).toEqual(['0.2.4', 1]);
});

test('what cannot be unpacked whole is removed only once nothing more of it is written', async () => {
  const { withScratch } = Installation.prototype;
  let written: string[] = [];
  const spy = vi.spyOn(Installation.prototype, 'withScratch').mockImplementation(function (
    this: Installation,
    work,
  ) {
    return withScratch.call(this, (folder) =>
      work(folder).finally(() => {
        // Looks into the folder the moment the work settles, before the real withScratch hears of
        // it and can clean up.
        written = readdirSync(join(folder, 'unpacked'));
      }),
    );
  });
  onTestFinished(() => spy.mockRestore());
  const more = Array.from({ length: 100 }, (_, n) => ({ path: `later-${n}` }));
  // Here x is a plain file, so x/below-a-file cannot be created. The entries behind it are still
  // written: release.json, x and the 100 later ones make 102. A smaller count would mean that the
  // work settled while files were still to come.
  publish('0.2.5', archiveOf('0.2.5', { path: 'x' }, { path: 'x/below-a-file' }, ...more));
  expect(await checked()).toMatchObject({ phase: 'error' });
  expect([written.length, versions()]).toEqual([102, ['0.2.4']]);
});

/**
 * The feed keeps the size and digest of the intact archive, while what is served was changed after
 * the signing.
 */
const tamper = (change: (archive: Buffer) => Buffer) => () => {
  publish('0.2.5');
  served.archive = () => new Uint8Array(change(archiveOf('0.2.5')));
};

// The changed byte lies in the time field of the gzip header, so the length and the content still
// fit and only the digest does not. The archive that holds 0.2.3 does match its signed digest, so
// only the manifest inside gives it away.
test.each<[string, () => void, string]>([
  [
    'one changed byte',
    tamper((archive) => archive.fill(7, 4, 5)),
    'not the one that the maker signed',
  ],
  ['a download cut off', tamper((archive) => archive.subarray(0, -1)), 'The download broke off.'],
  [
    'a download that runs on',
    tamper((archive) => Buffer.concat([archive, archive])),
    'more than it should',
  ],
  [
    'a feed signed by another key',
    () => publish('0.2.5', undefined, {}, generateKeyPairSync('ed25519').privateKey),
    "does not carry the maker's signature",
  ],
  [
    'the feed of another system',
    () => publish('0.2.5', undefined, { system: 'aix-ppc' }),
    'is for aix-ppc,',
  ],
  [
    'a version for a newer Node.js',
    () => publish('0.2.5', undefined, { node: '99.0.0' }),
    'Kestrova 0.2.5 needs Node.js 99.0.0 or later.',
  ],
  [
    'an older version under a newer name',
    () => publish('0.2.5', archiveOf('0.2.3')),
    'holds 0.2.3',
  ],
  [
    'an entry above its folder',
    () => publish('0.2.5', archiveOf('0.2.5', { path: '../x' })),
    'outside its folder with "../x"',
  ],
  [
    'a link',
    () => publish('0.2.5', archiveOf('0.2.5', { path: 'x', type: 'SymbolicLink', linkpath: '/' })),
    'outside its folder',
  ],
  [
    'a folder that cannot be written',
    () => {
      publish('0.2.5');
      writeFileSync(join(root, 'downloads'), '');
    },
    'Kestrova 0.2.5 could not be downloaded.',
  ],
])('%s is an error, and 0.2.4 starts next', async (_fault, arrange, sentence) => {
  arrange();
  expect(await checked()).toMatchObject({
    phase: 'error',
    message: expect.stringContaining(sentence),
  });
  updater.installOnQuit();
  expect([current(), versions()]).toEqual(['0.2.4', ['0.2.4']]);
  expect(existsSync(join(root, 'downloads', String(process.pid)))).toBe(false);
});
