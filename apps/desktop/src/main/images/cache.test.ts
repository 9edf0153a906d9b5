/*
 * Runs the picture cache against a real temporary folder, with only the clock and the network
 * replaced. A test sets `upstream`, asks for a picture through `handle`, and then looks at the
 * answer, the list of downloads, the counters or the files on disk. Opening a second cache over
 * the same folder plays a restart, because only what is on disk carries over. Time passes by
 * adding to `now`.
 */
import {
  mkdtempSync,
  readdirSync,
  rmSync,
  statSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { cachedImageUrl, EMBLEM_HOST } from '#shared/images.ts';
import { patiently } from '#shared/testing.ts';
import { ImageCache } from './cache.ts';
import { looksLikeSvg } from './types.ts';

const DAY_MS = 24 * 60 * 60 * 1000;
const MIB = 1024 * 1024;
const SVG = '<?xml version="1.0"?>\n<!-- drawn -->\n<!DOCTYPE svg>\n<svg xmlns="…"></svg>';

let folder: string;
let now: number;
let downloads: string[];
/**
 * Looked up at the moment of each download, so a test may change it after its cache has been
 * opened.
 */
let upstream: (url: string) => Response | Promise<Response>;
let warn: ReturnType<typeof vi.spyOn>;

/**
 * Pads the name to 16 characters: 'a' becomes `econ:a_______________`, the text that the warning
 * about a failure is compared with.
 */
const picture = (name: string) => cachedImageUrl(`econ:${name.padEnd(16, '_')}`)!;
/**
 * The charset parameter is there to be stripped: the cache has to recognise and answer plain
 * `image/png`.
 */
const png = (bytes = 3) =>
  new Response(new Uint8Array(bytes), { headers: { 'content-type': 'image/png; charset=x' } });

function openCache(): ImageCache {
  return new ImageCache({
    folder,
    builtIn: join(folder, 'built'),
    // Reads the variable at each call, so that moving the clock reaches caches that are already
    // open.
    now: () => now,
    async fetchImage(url) {
      downloads.push(url);
      return upstream(url);
    },
  });
}

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'kestrova-images-'));
  now = Date.parse('2026-03-01T10:00:00Z');
  downloads = [];
  upstream = () => png();
  warn = vi.spyOn(console, 'warn').mockReturnValue();
  vi.spyOn(console, 'info').mockReturnValue();
});

afterEach(() => {
  vi.restoreAllMocks();
  rmSync(folder, { recursive: true });
});

test('ten requests for one picture make one download, which a restart still has', async () => {
  const cache = openCache();
  const answers = await Promise.all(Array.from({ length: 10 }, () => cache.handle(picture('a'))));
  expect(answers.map(({ status }) => status)).toEqual(Array(10).fill(200));
  expect(downloads).toHaveLength(1);

  // With the network gone, a 200 can only come from the file that the first cache left behind.
  upstream = () => Promise.reject(new Error('no network'));
  const restarted = openCache();
  await restarted.open();
  expect(await restarted.handle(picture('a'))).toMatchObject({
    status: 200,
    headers: { 'content-type': 'image/png', 'content-length': '3' },
  });
  expect(restarted.stats()).toMatchObject({ files: 1, bytes: 3, hits: 1, fetched: 0 });
});

test('a picture stored while the folder is still being read counts once, whichever ends first', async () => {
  const storedFirst = openCache();
  // The picture is written and indexed first, so the reading of the folder meets a key it already
  // has and must not add its 3 bytes again.
  await storedFirst.handle(picture('a'));
  await storedFirst.open();
  expect(storedFirst.stats()).toMatchObject({ files: 1, bytes: 3 });

  const readFirst = openCache();
  // Here the folder is read to its end inside the download, before the picture is written.
  upstream = () => readFirst.open().then(() => png());
  await readFirst.handle(picture('a'));
  expect(readFirst.stats()).toMatchObject({ files: 1, bytes: 3, fetched: 1 });
});

test('six downloads run at once, the seventh when one of them ends', async () => {
  const finish: (() => void)[] = [];
  upstream = () => new Promise((resolve) => finish.push(() => resolve(png())));
  const cache = openCache();
  const answers = ['a', 'b', 'c', 'd', 'e', 'f', 'g'].map((name) => cache.handle(picture(name)));
  // Each request looks in the store and among the built-in pictures before it queues, so the
  // seventh takes a moment to show up as waiting.
  await vi.waitFor(() => expect(cache.stats().waiting).toBe(1), patiently);
  expect(downloads).toHaveLength(6);
  finish[0]?.();
  await vi.waitFor(() => expect(downloads).toHaveLength(7), patiently);
  // This calls the first one a second time, which a promise that is already resolved ignores.
  for (const end of finish) end();
  expect((await Promise.all(answers)).every(({ status }) => status === 200)).toBe(true);
});

const typed = (body: string, type: string) =>
  new Response(body, { headers: { 'content-type': type } });

test.each<[string, () => Response]>([
  ['redirected to https://example.com/a', () => Response.redirect('https://example.com/a', 302)],
  ['HTTP 404', () => new Response('', { status: 404 })],
  ['content-type text/html is not an image', () => typed('<html>', 'text/html')],
  ['content-type absent is not an image', () => new Response(new Uint8Array(3))],
  ['empty body', () => png(0)],
  ['4194305 bytes exceeds the ceiling', () => png(4 * MIB + 1)],
  [
    'labelled a vector drawing, and is not one',
    () => typed('<!DOCTYPE html><html>', 'image/svg+xml'),
  ],
])('an upstream that ends in "%s" gives no picture', async (reason, answer) => {
  upstream = answer;
  expect(await openCache().handle(picture('a'))).toMatchObject({ status: 504, body: null });
  expect(warn).toHaveBeenCalledWith(
    `image: econ:a_______________ failed — ${reason} (attempt 1, retrying in 2000 ms)`,
  );
  // The checks come before the write, so a refused answer leaves no file at all, not even a
  // partial one.
  expect(readdirSync(folder)).toEqual([]);
});

test('a picture that never ends is given up at the ceiling', async () => {
  let sent = 0;
  const endless = new ReadableStream<Uint8Array>({
    pull(stream) {
      sent += MIB;
      // Ends the stream with an error if nobody stops reading, so that a missing ceiling fails the
      // test and does not hang it.
      if (sent > 99 * MIB) throw new Error('read to the bitter end');
      stream.enqueue(new Uint8Array(MIB));
    },
  });
  upstream = () => new Response(endless, { headers: { 'content-type': 'image/png' } });
  expect(await openCache().handle(picture('a'))).toMatchObject({ status: 504 });
  // The ceiling is 4 MiB; the looser bound leaves room for chunks pulled ahead of the reader.
  expect(sent).toBeLessThan(10 * MIB);
});

test('a picture that fails is left alone for longer each time', async () => {
  upstream = () => new Response('', { status: 500 });
  const cache = openCache();
  // The fifth wait repeats the fourth, because the ladder stays on its last step.
  for (const waitMs of [2_000, 10_000, 60_000, 300_000, 300_000]) {
    expect((await cache.handle(picture('a'))).status).toBe(504);
    // One millisecond before the wait is over the answer is 503 without an attempt; at its exact
    // end the next round tries again and gets 504.
    now += waitMs - 1;
    expect((await cache.handle(picture('a'))).status).toBe(503);
    now += 1;
  }
  // Five failures with the same reason are reported once.
  expect(warn).toHaveBeenCalledTimes(1);
  // Exactly 4 MiB is still accepted; the table of failures above has the case of one byte more.
  upstream = () => png(4 * MIB);
  expect((await cache.handle(picture('a'))).status).toBe(200);
});

test('a drawing is served where it can run nothing', async () => {
  upstream = () => typed(SVG, 'image/svg+xml');
  const emblem = `https://${EMBLEM_HOST}/free/v1/catalogue/emblems/${'0f'.repeat(32)}.svg`;
  const { headers } = await openCache().handle(cachedImageUrl(emblem)!);
  expect(headers['content-security-policy']).toBe(
    "default-src 'none'; style-src 'unsafe-inline'; sandbox",
  );
});

test('a page of comments is told from a drawing at once', () => {
  // 290 comments of 7 bytes are 2030 bytes, just within the 2048 that are looked at, so the
  // pattern has to get through all of them.
  expect(looksLikeSvg(Buffer.from('<!---->'.repeat(290)))).toBe(false);
});

test('an address that names no picture is refused without a download', async () => {
  expect((await openCache().handle('kv-image://cdn/example.com/a/64')).status).toBe(400);
  expect(downloads).toEqual([]);
});

test('a full folder loses what was used longest ago, and only then', async () => {
  const stored = (digit: string, mebibytes: number, ageDays: number) => {
    // Sixty-four equal hex digits pass for a key, so the store takes the file for one of its own
    // when it opens.
    const file = join(folder, `${digit.repeat(64)}.png`);
    writeFileSync(file, '');
    // Gives the file its size without writing that many bytes.
    truncateSync(file, mebibytes * MIB);
    const used = new Date(now - ageDays * DAY_MS);
    utimesSync(file, used, used);
  };
  stored('a', 90, 1);
  stored('b', 90, 3);
  stored('c', 12, 2);
  writeFileSync(join(folder, 'notes.txt'), 'not ours');
  const full = openCache();
  await full.open();
  // 90 + 90 + 12 is exactly the limit of 192 MiB, which is not yet too much.
  expect(full.stats()).toMatchObject({ files: 3, bytes: 192 * MIB });

  await full.handle(picture('new'));
  // Three more bytes cross the limit. Eviction aims for 172.8 MiB, and dropping `b`, unused for
  // three days, already leaves 102 MiB and 3 bytes, so `c` and `a` stay beside the new picture.
  expect(full.stats()).toMatchObject({ files: 3, bytes: 102 * MIB + 3 });
  // The counters change at once, but the deletion of the file is not waited for.
  await vi.waitFor(
    () => expect(readdirSync(folder)).not.toContain(`${'b'.repeat(64)}.png`),
    patiently,
  );
  expect(readdirSync(folder)).toContain('notes.txt');
});

test.each([
  ['cut short while the desk runs', 1, false],
  ['emptied between two starts', 0, true],
])('a picture that was %s is downloaded again', async (_how, bytes, restarts) => {
  const first = openCache();
  await first.handle(picture('a'));
  // The running cache still expects 3 bytes and notices the difference. After a restart the index
  // itself says 0, so there it is the rule against empty files that helps.
  truncateSync(join(folder, readdirSync(folder)[0]!), bytes);
  const cache = restarts ? openCache() : first;
  await cache.open();
  expect((await cache.handle(picture('a'))).body).toHaveLength(3);
  expect(cache.stats()).toMatchObject({ files: 1, bytes: 3 });
});

test('a picture deleted behind our back is downloaded again, and reads are noted once a day', async () => {
  const cache = openCache();
  await cache.handle(picture('a'));
  const file = join(folder, readdirSync(folder)[0]!);
  // The time of use is noted only when more than a day has passed since the last note.
  now += DAY_MS + 1000;
  const used = now;
  await cache.handle(picture('a'));
  await vi.waitFor(() => expect(statSync(file).mtimeMs).toBe(used), patiently);
  // Exactly one day is not more than one, so this read leaves the file's time alone.
  now += DAY_MS;
  await cache.handle(picture('a'));
  expect(statSync(file).mtimeMs).toBe(used);

  rmSync(file);
  // Both requests find the file gone, and still share one new download.
  const answers = await Promise.all([cache.handle(picture('a')), cache.handle(picture('a'))]);
  expect(answers.map(({ status }) => status)).toEqual([200, 200]);
  expect(downloads).toHaveLength(2);
});
