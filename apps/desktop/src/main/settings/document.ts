import { readFileSync } from 'node:fs';
import { basename } from 'node:path';
import type { z } from 'zod';
import { moveAside, processSuffix, replaceFileSync } from '#shared/files.ts';
import { isObject } from '#shared/json.ts';

type LoadResult = 'absent' | 'quarantined' | 'loaded';

interface DocumentForm<T> {
  /** What the file may hold when we write it. */
  schema: z.ZodType<T>;
  /** Makes the best of a document that was found; null when it is none of ours. */
  readLeniently(value: unknown): T | null;
  /** In force until something was loaded or written. */
  initial: T;
  /** Told in the log after a document had to be given up, such as "the defaults apply". */
  consequence?: string;
}

/** One JSON document of the user-data folder, of which this process is the only writer. */
export class StoredDocument<T> {
  readonly #file: string;
  readonly #form: DocumentForm<T>;
  readonly #now: () => Date;
  #inForce: T;
  /** There is a file whose content we have not seen. */
  #isUnread = false;

  constructor(file: string, form: DocumentForm<T>, now: () => Date) {
    this.#file = file;
    this.#form = form;
    this.#now = now;
    this.#inForce = form.initial;
  }

  /** Never rewrites the file, so another build still finds what it had written there. */
  load(): LoadResult {
    let text: string;
    try {
      text = readFileSync(this.#file, 'utf8');
    } catch (error) {
      this.#isUnread = (error as NodeJS.ErrnoException).code !== 'ENOENT';
      return 'absent';
    }
    const document = this.#parse(text);
    if (document === null) {
      this.quarantine();
      return 'quarantined';
    }
    this.#inForce = document;
    return 'loaded';
  }

  current(): T {
    return this.#inForce;
  }

  write(document: T): T {
    const checked = this.#form.schema.parse(document);
    if (this.#isUnread) this.quarantine();
    try {
      const text = `${JSON.stringify(checked, null, 2)}\n`;
      replaceFileSync(this.#file, text, { suffix: processSuffix(), ownerOnly: true });
    } catch (cause) {
      const sentence = `${basename(this.#file)} could not be saved, so nothing was changed. Another program may hold it, or the disk may be full.`;
      throw new Error(sentence, { cause });
    }
    this.#isUnread = false;
    this.#inForce = checked;
    return checked;
  }

  quarantine(): void {
    const name = basename(this.#file);
    const { consequence } = this.#form;
    try {
      const aside = moveAside(this.#file, this.#now());
      const sequel = consequence ? ` and ${consequence}` : '';
      console.warn(`${name} was not readable; moved to ${aside}${sequel}`);
    } catch {
      const sequel = consequence ? `; ${consequence}` : '';
      console.warn(`${name} was not readable and could not be moved aside${sequel}`);
    }
  }

  #parse(text: string): T | null {
    try {
      return this.#form.readLeniently(JSON.parse(text));
    } catch {
      return null;
    }
  }
}

/** Reads the entries of a map one by one; an entry that reads as null is dropped. */
export function readEntries<T>(
  value: unknown,
  read: (entry: Record<string, unknown>) => T | null,
): Record<string, T> {
  const kept: [string, T][] = [];
  if (isObject(value)) {
    for (const [key, entry] of Object.entries(value)) {
      // Copied on, this key would replace the map's prototype instead of naming an account.
      if (key === '' || key === '__proto__' || !isObject(entry)) continue;
      const result = read(entry);
      if (result !== null) kept.push([key, result]);
    }
  }
  return Object.fromEntries(kept);
}
