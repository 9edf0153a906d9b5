/*
 * Keeps downloaded pictures as files and answers lookups from an index in memory, which `open`
 * builds by reading the folder once. `#bytes` is the sum of the sizes in that index, and only
 * `#add` and `#forget` change the two, always together. Reads and writes may come before `open`
 * has ended: an unknown key is a miss, and `write` creates the folder itself. When the sum passes
 * the limit, the pictures unused for longest go first.
 */
import { mkdir, readdir, readFile, stat, utimes } from 'node:fs/promises';
import { join } from 'node:path';
import { remove, replaceFile, uniqueSuffix } from '#shared/files.ts';

const IMAGE_CACHE_MAX_BYTES = 192 * 1024 * 1024;
/**
 * Eviction goes on down to 172.8 MiB, so that a full folder does not evict again at every write.
 */
const IMAGE_CACHE_KEEP_RATIO = 0.9;
const IMAGE_TOUCH_INTERVAL_MS = 24 * 60 * 60 * 1000;

interface StoredImage {
  name: string;
  /**
   * The size the file should have; `read` takes any other length for damage.
   */
  bytes: number;
  lastUsedMs: number;
}

/**
 * The folder of downloaded pictures, bounded in size. A file's name begins with its key, and its
 * modification time is when it was last used, so the folder needs no list of its own.
 */
export class ImageStore {
  readonly #folder: string;
  readonly #now: () => number;
  readonly #index = new Map<string, StoredImage>();
  #bytes = 0;

  constructor(folder: string, now: () => number) {
    this.#folder = folder;
    this.#now = now;
  }

  async open(): Promise<void> {
    await mkdir(this.#folder, { recursive: true });
    const entries = await readdir(this.#folder, { withFileTypes: true });
    await Promise.all(
      entries
        .filter((entry) => entry.isFile() && !entry.name.endsWith('.tmp'))
        .map(({ name }) => this.#find(name)),
    );
    // Waits until every size is known, since the order of eviction depends on all of them.
    this.#evict();
  }

  size(): { files: number; bytes: number } {
    return { files: this.#index.size, bytes: this.#bytes };
  }

  async read(key: string): Promise<{ name: string; bytes: Buffer } | null> {
    const image = this.#index.get(key);
    if (!image) return null;
    const bytes = await readFile(join(this.#folder, image.name)).catch(() => null);
    // An empty file is refused even where the index agrees with it, as it does after a restart.
    if (bytes && bytes.length > 0 && bytes.length === image.bytes) {
      this.#touch(image);
      return { name: image.name, bytes };
    }
    // It was deleted or damaged. A new copy may have arrived while this one was looked for.
    if (this.#index.get(key) !== image) return this.read(key);
    // The entry is still the one that was tried, so no newer copy is dropped with it.
    this.#forget(key);
    return null;
  }

  async write(key: string, extension: string, bytes: Uint8Array): Promise<void> {
    const name = `${key}.${extension}`;
    await mkdir(this.#folder, { recursive: true });
    // The file is in place before the index names it, so a read in between gets the old entry or a
    // miss.
    await replaceFile(join(this.#folder, name), bytes, { suffix: uniqueSuffix(this.#now()) });
    // Takes off the old size first: replacing 3 bytes with 5 raises the sum by 2.
    this.#forget(key);
    this.#add(key, { name, bytes: bytes.length, lastUsedMs: this.#now() });
    this.#evict();
  }

  async remove(key: string): Promise<void> {
    const image = this.#index.get(key);
    if (!image) return;
    this.#forget(key);
    await remove(join(this.#folder, image.name));
  }

  async #find(name: string): Promise<void> {
    const key = name.split('.', 1)[0] ?? '';
    // Only names that start with a key are taken in, so a foreign file such as `notes.txt` is
    // neither counted nor evicted.
    if (!/^[0-9a-f]{64}$/.test(key)) return;
    const file = await stat(join(this.#folder, name)).catch(() => null);
    // A picture may have been stored while the folder was still being read.
    if (file && !this.#index.has(key)) {
      this.#add(key, { name, bytes: file.size, lastUsedMs: file.mtimeMs });
    }
  }

  #add(key: string, image: StoredImage): void {
    this.#index.set(key, image);
    this.#bytes += image.bytes;
  }

  #forget(key: string): void {
    this.#bytes -= this.#index.get(key)?.bytes ?? 0;
    this.#index.delete(key);
  }

  #touch(image: StoredImage): void {
    const now = this.#now();
    if (now - image.lastUsedMs <= IMAGE_TOUCH_INTERVAL_MS) return;
    // Set before the file's time is written, so that further reads do not write it again. A failed
    // write costs only accuracy after a restart.
    image.lastUsedMs = now;
    const time = new Date(now);
    utimes(join(this.#folder, image.name), time, time).catch(() => {});
  }

  #evict(): void {
    if (this.#bytes <= IMAGE_CACHE_MAX_BYTES) return;
    // Sorts a copy, because the loop removes entries from the index.
    const oldestFirst = [...this.#index].sort(([, a], [, b]) => a.lastUsedMs - b.lastUsedMs);
    let removed = 0;
    for (const [key, { name }] of oldestFirst) {
      if (this.#bytes <= IMAGE_CACHE_MAX_BYTES * IMAGE_CACHE_KEEP_RATIO) break;
      this.#forget(key);
      // Not waited for: the index has let go of the file already, and nothing reads it through
      // this entry any more.
      remove(join(this.#folder, name)).catch(() => {});
      removed += 1;
    }
    const megabytes = Math.round(this.#bytes / (1024 * 1024));
    console.info(`image: evicted ${removed} least-recently-used files, now ${megabytes} MB`);
  }
}
