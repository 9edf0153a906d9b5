/*
 * Answers a picture request from the store on disk if it can, then from the pictures that came
 * with the build, and only then from the network. The SHA-256 of the upstream address is the key
 * under which a picture is stored, its running download is shared and its failures are remembered.
 * A miss passes through `#join`, `#obtain`, `#inTurn` and `#download`, which fetches, checks and
 * stores. A failed download comes back as null, not as an error, and sets a time before which the
 * same picture is not tried again.
 */
import { createHash } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { bytesOf } from '#shared/answer-bytes.ts';
import { errorText } from '#shared/errors.ts';
import { type CachedImage, IMAGE_SIZES, imageUrl, parseCachedImageUrl } from '#shared/images.ts';
import type { Send } from '../fetches/fetches.ts';
import { ImageStore } from './store.ts';
import { contentTypeOfFile, extensionOf, looksLikeSvg } from './types.ts';

const IMAGE_DOWNLOADS_AT_ONCE = 6;
const IMAGE_MAX_BYTES = 4 * 1024 * 1024;
/**
 * Counted from when a download gets its slot, so time spent queueing does not use it up.
 */
const IMAGE_FETCH_TIMEOUT_MS = 20_000;
/**
 * The wait after the first, second, third and fourth failure in a row; later ones repeat the last.
 */
const IMAGE_RETRY_LADDER_MS = [2_000, 10_000, 60_000, 300_000] as const;

interface ImageAnswer {
  /**
   * 400 is an address that cannot be parsed, 503 a picture whose wait after a failure is not over,
   * and 504 an attempt that has just failed.
   */
  status: 200 | 400 | 503 | 504;
  headers: Record<string, string>;
  body: Uint8Array | null;
}

interface ImageCacheStats {
  files: number;
  bytes: number;
  hits: number;
  fetched: number;
  failed: number;
  waiting: number;
}

interface Picture {
  contentType: string;
  bytes: Uint8Array;
}

/**
 * Failures in a row for one picture; a success deletes the record, and the ladder starts again.
 */
interface Failure {
  attempts: number;
  nextAllowedMs: number;
  reason: string;
}

interface ImageCacheOptions {
  /** Where downloaded pictures are kept. */
  folder: string;
  /** The pictures that came with the build, each named `<key>.svg`. */
  builtIn: string;
  fetchImage: Send;
  now?: () => number;
}

/** Answers the window's requests for pictures, and downloads each picture once. */
export class ImageCache {
  readonly #store: ImageStore;
  readonly #builtIn: string;
  readonly #fetchImage: Send;
  readonly #now: () => number;
  /**
   * Holds a key only while its picture is being obtained.
   */
  readonly #downloads = new Map<string, Promise<Picture | null>>();
  /**
   * Kept in memory only, so a restart tries failed pictures at once.
   */
  readonly #failures = new Map<string, Failure>();
  /**
   * Wakes the downloads that have no slot yet, in the order in which they came.
   */
  readonly #waiting: (() => void)[] = [];
  #running = 0;
  #hits = 0;
  #fetched = 0;
  #failed = 0;

  constructor({ folder, builtIn, fetchImage, now = Date.now }: ImageCacheOptions) {
    this.#store = new ImageStore(folder, now);
    this.#builtIn = builtIn;
    this.#fetchImage = fetchImage;
    this.#now = now;
  }

  /** Requests that come before this has ended are answered too, by a download. */
  open(): Promise<void> {
    return this.#store.open();
  }

  stats(): ImageCacheStats {
    return {
      ...this.#store.size(),
      hits: this.#hits,
      fetched: this.#fetched,
      failed: this.#failed,
      waiting: this.#waiting.length,
    };
  }

  async handle(url: string): Promise<ImageAnswer> {
    const image = parseCachedImageUrl(url);
    if (!image) {
      console.warn('image: refused an unaddressable reference', url);
      return { status: 400, headers: { 'cache-control': 'no-store' }, body: null };
    }
    const key = keyOf(image.upstream);
    // The store is asked before the failures, so a picture that is there is served whatever went
    // wrong earlier.
    const stored = await this.#store.read(key);
    if (stored) {
      this.#hits += 1;
      return found({ contentType: contentTypeOfFile(stored.name), bytes: stored.bytes });
    }
    const failure = this.#failures.get(key);
    if (failure && failure.nextAllowedMs > this.#now()) return later(503);
    const picture = await this.#join(key, image);
    return picture ? found(picture) : later(504);
  }

  /** Deletes a picture in all its sizes. */
  async forget(ref: string): Promise<void> {
    // Each size has its own upstream address and so its own key and file.
    for (const size of IMAGE_SIZES) {
      const upstream = imageUrl(ref, size);
      if (upstream) await this.#store.remove(keyOf(upstream));
    }
  }

  #join(key: string, image: CachedImage): Promise<Picture | null> {
    // Nothing is awaited between this lookup and the `set` below, so two requests cannot both
    // start a download.
    const running = this.#downloads.get(key);
    if (running) return running;
    const download = this.#obtain(key, image).finally(() => this.#downloads.delete(key));
    this.#downloads.set(key, download);
    return download;
  }

  async #obtain(key: string, image: CachedImage): Promise<Picture | null> {
    // Read before a slot is taken: a built-in picture neither waits for downloads nor is copied
    // into the store.
    const svg = await readFile(join(this.#builtIn, `${key}.svg`)).catch(() => null);
    if (svg) return { contentType: 'image/svg+xml', bytes: svg };
    return this.#inTurn(() => this.#download(key, image));
  }

  async #inTurn<T>(work: () => Promise<T>): Promise<T> {
    if (this.#running >= IMAGE_DOWNLOADS_AT_ONCE) {
      // Whoever wakes here takes over a slot that is still counted, so `#running` is not raised.
      // With six running and one waiting, it stays at 6 when one of them ends.
      await new Promise<void>((resolve) => this.#waiting.push(resolve));
    } else {
      this.#running += 1;
    }
    try {
      return await work();
    } finally {
      // The slot goes straight to the longest waiting, so that nobody can slip in between.
      const next = this.#waiting.shift();
      if (next) next();
      else this.#running -= 1;
    }
  }

  async #download(key: string, { ref, upstream }: CachedImage): Promise<Picture | null> {
    const timeout = AbortSignal.timeout(IMAGE_FETCH_TIMEOUT_MS);
    try {
      const picture = await pictureFrom(await this.#fetchImage(upstream, { signal: timeout }));
      // The type has passed `extensionOf` in `pictureFrom` already, so the empty fallback is there
      // for the compiler. A write that fails counts as a failed download.
      await this.#store.write(key, extensionOf(picture.contentType) ?? '', picture.bytes);
      this.#fetched += 1;
      if (this.#failures.delete(key)) console.info('image: recovered', ref);
      return picture;
    } catch (error) {
      // The signal is asked first, so that a timeout is reported with its limit and not with the
      // text of the abort.
      const reason = timeout.aborted
        ? `no answer in ${IMAGE_FETCH_TIMEOUT_MS} ms`
        : errorText(error);
      this.#noteFailure(key, ref, reason);
      return null;
    }
  }

  #noteFailure(key: string, ref: string, reason: string): void {
    const previous = this.#failures.get(key);
    const attempts = (previous?.attempts ?? 0) + 1;
    // Attempt 1 reads step 0, 2 seconds; attempt 5 reads past the end and falls back to 300
    // seconds.
    const waitMs = IMAGE_RETRY_LADDER_MS[attempts - 1] ?? IMAGE_RETRY_LADDER_MS[3];
    this.#failures.set(key, { attempts, nextAllowedMs: this.#now() + waitMs, reason });
    this.#failed += 1;
    // The wait is already recorded by now; only the warning is left out while the reason stays the
    // same.
    if (reason === previous?.reason) return;
    console.warn(
      `image: ${ref} failed — ${reason} (attempt ${attempts}, retrying in ${waitMs} ms)`,
    );
  }
}

function keyOf(upstream: string): string {
  return createHash('sha256').update(upstream).digest('hex');
}

/** Takes a picture from an upstream's answer; anything else ends in the reason why it is none. */
async function pictureFrom(response: Response): Promise<Picture> {
  const { status, headers } = response;
  if (status >= 300 && status < 400) {
    throw new Error(`redirected to ${headers.get('location') ?? 'an unnamed host'}`);
  }
  if (!response.ok) throw new Error(`HTTP ${status}`);
  // Turns `image/png; charset=x` into `image/png`, the form in which the known types are listed.
  const contentType = (headers.get('content-type') ?? '').split(';', 1)[0]?.trim().toLowerCase();
  if (!contentType || !extensionOf(contentType)) {
    throw new Error(`content-type ${contentType || 'absent'} is not an image`);
  }
  const bytes = await bytesOf(response, IMAGE_MAX_BYTES);
  if (bytes.length === 0) throw new Error('empty body');
  // Checked before anything is stored, so an error page labelled as a drawing does not stay in the
  // cache.
  if (contentType === 'image/svg+xml' && !looksLikeSvg(bytes)) {
    throw new Error('labelled a vector drawing, and is not one');
  }
  return { contentType, bytes };
}

function found({ contentType, bytes }: Picture): ImageAnswer {
  const headers: Record<string, string> = {
    'content-type': contentType,
    'content-length': String(bytes.length),
    'cache-control': 'public, max-age=31536000, immutable',
    'x-content-type-options': 'nosniff',
  };
  // A drawing is a document that can carry scripts. This policy blocks them and outside resources,
  // and leaves inline styles working.
  if (contentType === 'image/svg+xml') {
    headers['content-security-policy'] = "default-src 'none'; style-src 'unsafe-inline'; sandbox";
  }
  return { status: 200, headers, body: bytes };
}

function later(status: 503 | 504): ImageAnswer {
  // A failure must not be kept by the window as the picture is, or it would outlast the wait.
  return { status, headers: { 'cache-control': 'no-store', 'retry-after': '5' }, body: null };
}
