import { CATALOGUE_HOST } from '#shared/hosts.ts';
import {
  type CatalogueIndexDocument,
  CatalogueParseError,
  type CatalogueShardRef,
  parseCatalogueEntry,
  parseCatalogueIndex,
  parseCollections,
  sha256Hex,
} from './documents.ts';
import type { CatalogueCollection, CatalogueEntry } from './entries.ts';

export type SourceAnswer<T> =
  | { kind: 'ok'; value: T; etag: string | null }
  | { kind: 'not-modified' }
  | { kind: 'absent' }
  | { kind: 'failed'; detail: string };

export type Fetch = (url: string, options: RequestInit) => Promise<Response>;

const CATALOGUE_PATH = '/free/v1/catalogue/';

interface CatalogueSourceOptions {
  language: string;
  fetch: Fetch;
  timeoutMs: number;
}

/** Fetches the maker's catalogue documents. What goes wrong is an answer, never an exception. */
export class CatalogueSource {
  readonly #options: CatalogueSourceOptions;

  constructor(options: CatalogueSourceOptions) {
    this.#options = options;
  }

  fetchIndex(etag: string | null): Promise<SourceAnswer<CatalogueIndexDocument>> {
    return this.#json('index.json', parseCatalogueIndex, etag);
  }

  fetchCollections(): Promise<SourceAnswer<CatalogueCollection[]>> {
    return this.#json('collections.json', parseCollections);
  }

  fetchKey(key: string): Promise<SourceAnswer<CatalogueEntry>> {
    return this.#json(`key/${sha256Hex(key)}.json`, (json) => {
      const entry = parseCatalogueEntry(json, 'key');
      if (entry.key !== key) {
        throw new CatalogueParseError(`asked for ${key} and was answered ${entry.key}`);
      }
      return entry;
    });
  }

  /** The text as it arrived, for its digest is still to be checked. */
  fetchShard({ file }: CatalogueShardRef): Promise<SourceAnswer<string>> {
    return this.#text(file);
  }

  async #json<T>(
    path: string,
    parse: (json: unknown) => T,
    etag: string | null = null,
  ): Promise<SourceAnswer<T>> {
    const answer = await this.#text(path, etag);
    if (answer.kind !== 'ok') return answer;
    try {
      return { ...answer, value: parse(JSON.parse(answer.value)) };
    } catch (error) {
      return { kind: 'failed', detail: messageOf(error) ?? 'unparseable body' };
    }
  }

  async #text(path: string, etag: string | null = null): Promise<SourceAnswer<string>> {
    const { language, fetch, timeoutMs } = this.#options;
    const signal = AbortSignal.timeout(timeoutMs);
    const headers: Record<string, string> = { Accept: 'application/json' };
    if (etag) headers['If-None-Match'] = etag;
    try {
      const url = catalogueUrl(language, path);
      const response = await fetch(url, { headers, signal, redirect: 'manual', cache: 'no-store' });
      return await answerOf(response);
    } catch (error) {
      return { kind: 'failed', detail: signal.aborted ? 'timeout' : transportDetail(error) };
    }
  }
}

export function catalogueUrl(language: string, path: string): string {
  if (!/^[a-z]{2}(?:-[a-z]{2})?$/i.test(language)) {
    throw new CatalogueParseError('language is not a language tag');
  }
  const url = new URL(`https://${CATALOGUE_HOST}${CATALOGUE_PATH}${language}/${path}`);
  if (url.host !== CATALOGUE_HOST || !url.pathname.startsWith(CATALOGUE_PATH)) {
    throw new CatalogueParseError('path escapes the catalogue namespace');
  }
  return url.href;
}

async function answerOf(response: Response): Promise<SourceAnswer<string>> {
  const { status, headers } = response;
  if (status === 304) return { kind: 'not-modified' };
  if (status === 404) return { kind: 'absent' };
  if (status >= 300 && status < 400) {
    return { kind: 'failed', detail: `redirected with ${status}` };
  }
  const body = await response.text();
  if (response.ok) return { kind: 'ok', value: body, etag: headers.get('etag') };
  // A web filter or a proxy answered in the maker's place.
  const isPage = /<!doctype|<html/i.test(body.slice(0, 200));
  const reason = isPage ? ' (HTML error page, not a catalogue body)' : '';
  return { kind: 'failed', detail: `HTTP ${status}${reason}` };
}

export function transportDetail(error: unknown): string {
  const cause = error instanceof Error ? messageOf(error.cause) : null;
  const message = messageOf(error) ?? 'transport error';
  return cause ? `${message}: ${cause}` : message;
}

function messageOf(error: unknown): string | null {
  return error instanceof Error && error.message ? error.message : null;
}
