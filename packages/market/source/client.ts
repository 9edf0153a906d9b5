import { createHash } from 'node:crypto';
import { textOfAnswer } from '#shared/answer-bytes.ts';
import type { CurveVenue } from '#shared/answers/market-data.ts';
import { errorText } from '#shared/errors.ts';
import { CATALOGUE_HOST, STEAM_MARKET_HOST } from '#shared/hosts.ts';
import { parseJson } from '#shared/json.ts';
import { noteOddAnswer } from '#shared/venues/odd-answers.ts';
import {
  itemQuery,
  orderBookUrl,
  type Parsed,
  parseOrderBook,
  unknown,
} from '#shared/venues/order-book.ts';
import { steamHeaders } from '#shared/venues/steam-web.ts';
import type { Clock } from '../clock.ts';
import { parseCurve, parseFxRates, parsePriceHistory } from './documents.ts';
import { parsePriceDocument } from './price-snapshot.ts';
import type { MarketAnswer, MarketSource } from './source.ts';

const TIMEOUT_MS = 20_000;
const FX_URL = `https://${CATALOGUE_HOST}/free/v1/fx-rates.json`;
const MEMBER_BASE = `https://${CATALOGUE_HOST}/member/v1`;

/** Who is not signed in, on the market's own pages. */
const VISITOR = steamHeaders({ from: '/market/', valve: 'queryAction' });

function priceHistoryUrl(name: string): string {
  return `https://${STEAM_MARKET_HOST}/market/actions?q=QueryPriceHistory&qp=${itemQuery(name)}`;
}

/** The maker files a curve under the hash of its name, which may hold any character. */
export function curveFileOf(name: string): string {
  return `${createHash('sha256').update(name).digest('hex')}.json`;
}

function curveUrl(venue: CurveVenue, name: string): string {
  return `${MEMBER_BASE}/${venue}/curves/${curveFileOf(name)}`;
}

export type MarketFetch = (
  url: string,
  options: { headers: Record<string, string>; signal: AbortSignal },
) => Promise<Response>;

export interface ClientOptions {
  /** For Steam and the maker's free documents. It refuses every other host. */
  fetch: MarketFetch;
  /** The only one that is shown the member's token. */
  memberFetch: MarketFetch;
  userAgent: string;
  clock: Clock;
}

type Parser<Value> = (status: number, body: unknown, etag: string | null) => Parsed<Value>;

/** Undefined stands for a body that is not what it should be. */
type BodyReader = (response: Response) => Promise<unknown>;

const jsonOf: BodyReader = async (response) => {
  const text = await textOfAnswer(response);
  return text === '' ? null : parseJson(text);
};

/** For a document so long that putting it together would hold the shell. */
const piecesOf: BodyReader = async (response) => {
  if (response.status !== 200) return jsonOf(response);
  const pieces: Uint8Array[] = [];
  // Each gets a memory of its own, so that it can be handed to a thread.
  for await (const piece of response.body ?? []) pieces.push(new Uint8Array(piece));
  return pieces;
};

/** Reads the live market. Steam is asked as a visitor who is not signed in. */
export class MarketDataClient implements MarketSource {
  readonly #options: ClientOptions;

  constructor(options: ClientOptions) {
    this.#options = options;
  }

  book(name: string) {
    return this.#readAsVisitor('order book', orderBookUrl(name), parseOrderBook);
  }

  history(name: string) {
    return this.#readAsVisitor('price history', priceHistoryUrl(name), parsePriceHistory);
  }

  fx() {
    return this.#read(FX_URL, parseFxRates, this.#options.fetch, this.#ownHeaders());
  }

  curve(venue: CurveVenue, name: string, bearer: string, etag: string | null) {
    return this.#readAsMember(curveUrl(venue, name), parseCurve, bearer, etag);
  }

  prices({ bearer, etag }: { bearer: string; etag: string | null }) {
    const url = `${MEMBER_BASE}/steam/prices.json`;
    return this.#readAsMember(url, parsePriceDocument, bearer, etag, piecesOf);
  }

  async #readAsVisitor<Value>(what: string, url: string, parse: Parser<Value>) {
    const answer = await this.#read(url, parse, this.#options.fetch, VISITOR);
    const { status, parsed } = answer;
    if (status === 200 && parsed.kind === 'unknown') {
      noteOddAnswer(`Steam's market (${what})`, parsed.detail);
    }
    return answer;
  }

  #readAsMember<Value>(
    url: string,
    parse: Parser<Value>,
    bearer: string,
    etag: string | null,
    bodyOf?: BodyReader,
  ) {
    const headers = {
      ...this.#ownHeaders(),
      Authorization: `Bearer ${bearer}`,
      ...(etag && { 'If-None-Match': etag }),
    };
    return this.#read(url, parse, this.#options.memberFetch, headers, bodyOf);
  }

  /** As the maker's services are asked. */
  #ownHeaders() {
    return { 'User-Agent': this.#options.userAgent, Accept: 'application/json' };
  }

  async #read<Value>(
    url: string,
    parse: Parser<Value>,
    fetch: MarketFetch,
    headers: Record<string, string>,
    bodyOf = jsonOf,
  ): Promise<MarketAnswer<Value>> {
    const { clock } = this.#options;
    const startedMs = clock.now().getTime();
    const ended = new AbortController();
    void clock
      .sleep(TIMEOUT_MS, ended.signal)
      .then(() => ended.abort(new Error(`no answer within ${TIMEOUT_MS / 1000} seconds`)));

    let response: Response;
    let body: unknown;
    try {
      response = await fetch(url, { headers, signal: ended.signal });
      body = await bodyOf(response);
    } catch (error) {
      const parsed = unknown(`transport: ${errorText(error)}`);
      const latencyMs = clock.now().getTime() - startedMs;
      return { parsed, status: null, latencyMs, etag: null, retryAfterSeconds: null };
    } finally {
      ended.abort();
    }
    const nowMs = clock.now().getTime();
    const { status } = response;
    const etag = response.headers.get('ETag');
    return {
      parsed:
        body === undefined
          ? unknown(`HTTP ${status}, body is not JSON`)
          : parse(status, body, etag),
      status,
      latencyMs: nowMs - startedMs,
      etag,
      retryAfterSeconds: retryAfterOf(response.headers.get('Retry-After'), nowMs),
    };
  }
}

function retryAfterOf(header: string | null, nowMs: number): number | null {
  const text = header?.trim() ?? '';
  if (/^\d{1,9}$/.test(text)) return Number(text);
  // Left to itself, the language finds a day of 2001 in nearly any text with a number.
  const atMs = /^[A-Z][a-z]+,? .*\d\d:\d\d:\d\d/.test(text) ? Date.parse(text) : Number.NaN;
  return Number.isNaN(atMs) ? null : Math.max(0, Math.ceil((atMs - nowMs) / 1000));
}
