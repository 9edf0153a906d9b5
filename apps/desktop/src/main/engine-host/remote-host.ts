import { setTimeout as sleep } from 'node:timers/promises';
import { isDeepStrictEqual } from 'node:util';
import type { PageRequest, PageResponse } from '#platform/platform.ts';
import { bytesOf, textOfAnswer } from '#shared/answer-bytes.ts';
import type { HostPage, RemoteHostState } from '#shared/answers/engine-host.ts';
import type { AskEngine } from '#shared/answers/table.ts';
import type { RuntimeCommand } from '#shared/commands/types.ts';
import { errorText } from '#shared/errors.ts';
import { isObject, parseJson } from '#shared/json.ts';
import type { ChangeNotification } from '#shared/notices.ts';
import type { Send } from '../fetches/fetches.ts';
import { noticesIn } from './event-stream.ts';
import { checkedForFrame } from './frame-answers.ts';
import { commandValue, type HostAnswer, listedPages, reportedHealth } from './host-answers.ts';
import { inWordsOfHosts } from './host-commands.ts';

interface RemoteHostOptions {
  /** Without a slash at its end. */
  url: string;
  /** Empty when none is stored. */
  token: string;
  fetch: Send;
  now(): Date;
  onNotice(notice: ChangeNotification): void;
  onState(): void;
}

const RECONNECT_BACKOFF = { first: 1000, longest: 60_000 };

/** Some half a minute, in which a host is started anew. */
const ASK_AGAIN_AFTER_MS = [500, 1500, 3000, 5000, 10_000, 10_000];
/** A host that went away without a word leaves its line open for minutes. */
const SILENT_AFTER_MS = 15_000;
const UNHEARD =
  'Cannot reach the engine host: it has not said whether it took this. Once it answers, look under "Work in progress" before you send it again.';
const LINE_BROKE =
  /^(ECONNRESET|ECONNABORTED|EPIPE|UND_ERR_(SOCKET|HEADERS_TIMEOUT|BODY_TIMEOUT))$/;
/** So a proxy answers for a host that is silent or gone. */
const ANSWERED_BY_PROXY = [502, 503, 504];

/** Whatever may have changed while the line was down; one notice has no room for all of it. */
const RECONNECT_SURFACE_GROUPS = [
  [
    'gc-inventory',
    'gc-storage-units',
    'gc-casket',
    'gc-event',
    'steam-market',
    'steam-wallet',
    'steam-buy-order-status',
    'steam-persona',
    'steam-market-history',
  ],
  [
    'steam-trade-offers',
    'steam-trade-history',
    'csfloat-account-status',
    'csfloat-stall',
    'csfloat-listing',
    'csfloat-buy-orders',
    'csfloat-trades',
    'csfloat-inventory',
    'marketplace',
  ],
];

export function connectingSince(now: Date): RemoteHostState {
  return { state: 'connecting', since: now.toISOString(), build: null, accounts: [], detail: null };
}

/**
 * The client of an engine that runs elsewhere. A command that got no answer may have been carried out, so
 * only one with an id of its own is sent again: the host answers it with what it has taken already.
 */
export class RemoteEngineHost {
  readonly url: string;
  readonly #options: RemoteHostOptions;
  readonly #closing = new AbortController();
  #current: RemoteHostState;
  #waitMs = 0;
  #reconnect: NodeJS.Timeout | undefined;
  #hasConnected = false;

  constructor(options: RemoteHostOptions) {
    this.#options = options;
    this.url = options.url;
    this.#current = connectingSince(options.now());
  }

  start(): void {
    void this.#keepListening();
  }

  state(): RemoteHostState {
    if (this.#options.token !== '') return this.#current;
    const detail = 'No token is stored for this host. Enter it below.';
    return { ...this.#current, state: 'refused', detail };
  }

  /** Whoever has pressed hears soon that the host is silent. What may read its venues first takes its time. */
  async invoke(command: RuntimeCommand): Promise<unknown> {
    const silentAfterMs = 'commandId' in command ? SILENT_AFTER_MS : undefined;
    const ask = async (asked: RuntimeCommand) => {
      const answer = await this.#post(asked, silentAfterMs);
      return checkedForFrame(asked.type, commandValue(answer));
    };
    return ask(await inWordsOfHosts(command, ask as AskEngine));
  }

  async #post(command: RuntimeCommand, silentAfterMs?: number): Promise<HostAnswer> {
    const post = () => this.hostRequest('POST', '/command', command, silentAfterMs);
    if (!('commandId' in command)) return post();
    let mayBeTaken = false;
    for (const pauseMs of [0, ...ASK_AGAIN_AFTER_MS]) {
      await sleep(pauseMs);
      if (this.#closing.signal.aborted) throw new Error('The engine host was left.');
      const answer = await post().catch((error: Error) => error);
      if (answer instanceof Error) {
        mayBeTaken ||= isTimeOut(answer.cause) || LINE_BROKE.test(codeOf(answer.cause));
        if (!mayBeTaken) throw answer;
      } else {
        if (!ANSWERED_BY_PROXY.includes(answer.status)) return answer;
        mayBeTaken = true;
      }
    }
    throw new Error(UNHEARD);
  }

  async pages(): Promise<HostPage[]> {
    return listedPages(await this.hostRequest('GET', '/ui/pages'));
  }

  async hostRequest(
    method: string,
    path: `/${string}`,
    body?: unknown,
    silentAfterMs?: number,
  ): Promise<HostAnswer> {
    const json = body === undefined ? undefined : { 'content-type': 'application/json' };
    try {
      const response = await this.#send(this.url + path, {
        method,
        headers: json,
        body: JSON.stringify(body),
        ...(silentAfterMs && { signal: AbortSignal.timeout(silentAfterMs) }),
      });
      return { status: response.status, body: await textOfAnswer(response) };
    } catch (error) {
      throw new Error(`Cannot reach the engine host: ${causeOf(error)}`, { cause: error });
    }
  }

  /** Fetches what one of the host's pages asks of the host's machine. */
  async fetchForPage({ url, ...request }: PageRequest): Promise<PageResponse> {
    try {
      const response = await this.#send(url, { ...request, signal: this.#closing.signal });
      // The body is unpacked by now, so these two no longer describe it.
      const {
        'content-encoding': _encoding,
        'content-length': _length,
        ...headers
      } = Object.fromEntries(response.headers);
      const body = await bytesOf(response);
      return { status: response.status, headers, body };
    } catch (error) {
      throw new Error(causeOf(error));
    }
  }

  close(): void {
    clearTimeout(this.#reconnect);
    this.#closing.abort();
  }

  /** The token goes only to what lies below the host's address, and follows no redirect. */
  #send(url: string, request: RequestInit): Promise<Response> {
    const headers = new Headers(request.headers);
    if (new URL(url).href.startsWith(`${this.url}/`)) {
      headers.set('authorization', `Bearer ${this.#options.token}`);
    }
    return this.#options.fetch(url, { ...request, headers, redirect: 'manual' });
  }

  async #keepListening(): Promise<void> {
    const ending = await this.#listen().catch((error) =>
      isSilence(error) ? null : unreachable(causeOf(error)),
    );
    if (this.#closing.signal.aborted) return;
    if (!ending) {
      void this.#keepListening();
      return;
    }
    this.#setState(ending);
    const { first, longest } = RECONNECT_BACKOFF;
    this.#waitMs = this.#waitMs === 0 ? first : Math.min(2 * this.#waitMs, longest);
    this.#reconnect = setTimeout(() => void this.#keepListening(), this.#waitMs).unref();
  }

  /** Lasts as long as one event stream does, and answers how it ended. */
  async #listen(): Promise<StateChange> {
    const { signal } = this.#closing;
    const { status, ok, body } = await this.#send(`${this.url}/events`, {
      headers: { accept: 'text/event-stream' },
      signal,
    });
    if (!ok || !body) {
      await body?.cancel();
      return status === 401
        ? { state: 'refused', detail: 'The engine host refused the token.' }
        : unreachable(`the engine host answered ${status} to /events`);
    }
    this.#waitMs = 0;
    await this.#greet();
    for await (const notice of noticesIn(body)) {
      signal.throwIfAborted();
      this.#options.onNotice(notice);
    }
    return unreachable('the event stream closed');
  }

  async #greet(): Promise<void> {
    const { fetch, now, onNotice } = this.#options;
    const { signal } = this.#closing;
    const health = await fetch(`${this.url}/health`, { signal, redirect: 'manual' })
      .then(async (response) => parseJson(await textOfAnswer(response)))
      .catch((error) => {
        if (!signal.aborted) console.warn(`engine host: /health did not answer: ${causeOf(error)}`);
      });
    signal.throwIfAborted();
    this.#setState({ state: 'connected', detail: null, ...reportedHealth(health) });
    if (this.#hasConnected) {
      const at = now().toISOString();
      for (const accountId of this.#current.accounts) {
        for (const surfaces of RECONNECT_SURFACE_GROUPS) {
          onNotice({ kind: 'changed', accountId, surfaces, at });
        }
      }
    }
    this.#hasConnected = true;
  }

  #setState(change: StateChange): void {
    const next = { ...this.#current, ...change };
    if (isDeepStrictEqual(next, this.#current)) return;
    if (next.state !== this.#current.state) {
      next.since = this.#options.now().toISOString();
      console.warn(`engine host: ${next.state}${next.detail ? ` (${next.detail})` : ''}`);
    }
    this.#current = next;
    this.#options.onState();
  }
}

type StateChange = Pick<RemoteHostState, 'state' | 'detail'> & Partial<RemoteHostState>;

function unreachable(detail: string): StateChange {
  return { state: 'unreachable', detail };
}

/** Node.js breaks an answer off when nothing of it has come for five minutes. */
const isSilence = (error: unknown) => codeOf(error) === 'UND_ERR_BODY_TIMEOUT';

function codeOf(error: unknown): string {
  const cause = error instanceof Error ? error.cause : undefined;
  return isObject(cause) ? String(cause.code) : '';
}

const isTimeOut = (error: unknown) => error instanceof Error && error.name === 'TimeoutError';

/** A request that failed says only that it did; the reason is in its cause. */
function causeOf(error: unknown): string {
  if (isTimeOut(error)) return 'it does not answer';
  const cause = error instanceof Error ? error.cause : undefined;
  // A name with several addresses fails once for each.
  const reason = cause instanceof AggregateError ? cause.errors[0] : cause;
  return errorText(reason ?? error);
}
