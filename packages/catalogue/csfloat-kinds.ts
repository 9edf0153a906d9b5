import { join } from 'node:path';
import type { CsfloatItemClass, CsfloatSupport } from '#shared/answers/catalogue.ts';
import { CSFLOAT_SCHEMA_URL } from '#shared/hosts.ts';
import { isTimeYet } from '#shared/instants.ts';
import {
  type CsfloatKindsDocument,
  CsfloatKindsIndex,
  type CsfloatNames,
  isKindsDocument,
  parseCsfloatSchema,
} from './csfloat-kinds-index.ts';
import { readJson, writeJson } from './files.ts';
import { type Fetch, type SourceAnswer, transportDetail } from './source.ts';

const FILE = 'csfloat-kinds.json';
const CSFLOAT_KINDS_MAX_AGE_MS = 240 * 60_000;
const TIMEOUT_MS = 45_000;

export type KindsRefresh =
  | { kind: 'current'; fetchedAt: string }
  | { kind: 'applied'; fetchedAt: string }
  | { kind: 'unreachable'; detail: string };

interface CsfloatKindsOptions {
  folder: string;
  fetch: Fetch;
  now?: () => Date;
}

/** Keeps the list of kinds that CSFloat trades; the last copy stands until a new one arrives. */
export class CsfloatKinds {
  readonly #options: Required<CsfloatKindsOptions>;
  #index: CsfloatKindsIndex | null = null;
  #refreshing: Promise<KindsRefresh> | null = null;
  #version = 0;

  constructor({ folder, fetch, now = () => new Date() }: CsfloatKindsOptions) {
    this.#options = { folder, fetch, now };
  }

  async open(): Promise<void> {
    const stored = await readJson(join(this.#options.folder, FILE));
    if (isKindsDocument(stored)) this.#adopt(stored);
  }

  /** Grows whenever another list has taken the place of the last. */
  get version(): number {
    return this.#version;
  }

  support(matchKey: string): CsfloatSupport | null {
    return this.#index?.support(matchKey) ?? null;
  }

  /** What the market calls the kinds of the list, where it tells that. */
  get names(): CsfloatNames {
    return this.#index?.names ?? {};
  }

  itemClass(matchKey: string, name: string): CsfloatItemClass | null {
    return this.#index?.itemClass(matchKey, name) ?? null;
  }

  async refresh(force = false): Promise<KindsRefresh> {
    if (!force && this.#index) {
      const { fetchedAt } = this.#index;
      const isOld = isTimeYet(fetchedAt, CSFLOAT_KINDS_MAX_AGE_MS, this.#options.now().getTime());
      if (!isOld) return { kind: 'current', fetchedAt };
    }
    this.#refreshing ??= this.#fetch().finally(() => {
      this.#refreshing = null;
    });
    return this.#refreshing;
  }

  async #fetch(): Promise<KindsRefresh> {
    const { folder, fetch, now } = this.#options;
    const answer = await fetchCsfloatSchema(fetch, now);
    if (answer.kind !== 'ok') {
      const detail = answer.kind === 'failed' ? answer.detail : answer.kind;
      return { kind: 'unreachable', detail };
    }
    await writeJson(folder, FILE, answer.value);
    this.#adopt(answer.value);
    return { kind: 'applied', fetchedAt: answer.value.fetchedAt };
  }

  #adopt(document: CsfloatKindsDocument): void {
    this.#index = new CsfloatKindsIndex(document);
    this.#version += 1;
  }
}

async function fetchCsfloatSchema(
  fetch: Fetch,
  now: () => Date,
): Promise<SourceAnswer<CsfloatKindsDocument>> {
  const signal = AbortSignal.timeout(TIMEOUT_MS);
  try {
    const response = await fetch(CSFLOAT_SCHEMA_URL, {
      headers: { Accept: 'application/json' },
      redirect: 'manual',
      signal,
    });
    const { status, ok, headers } = response;
    if (status >= 300 && status < 400) {
      return { kind: 'failed', detail: `redirected with ${status}` };
    }
    if (!ok) return { kind: 'failed', detail: `HTTP ${status}` };
    const body: unknown = JSON.parse(await response.text());
    const document = parseCsfloatSchema(body, now().toISOString(), headers.get('last-modified'));
    return { kind: 'ok', value: document, etag: null };
  } catch (error) {
    return { kind: 'failed', detail: signal.aborted ? 'timeout' : transportDetail(error) };
  }
}
