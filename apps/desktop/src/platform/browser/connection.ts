import type { Readable, Writable } from 'node:stream';
import type { CDPEvents, CDPSession } from 'puppeteer-core';

type EventName = keyof CDPEvents & string;
type Listener = (params: unknown) => void;

interface Answer {
  id?: number;
  sessionId?: string;
  method?: string;
  params?: unknown;
  result?: unknown;
  error?: { message: string };
}

interface Caller {
  resolve(value: unknown): void;
  reject(error: Error): void;
}

const CLOSED = 'The browser has closed.';

/** One side of the browser's debugging protocol: the browser as a whole, or one page of it. */
export interface ProtocolSession {
  send: CDPSession['send'];
  /** Sends what needs no answer, or whose failure means that the page has gone meanwhile. */
  tell(...command: Parameters<CDPSession['send']>): void;
  on<Name extends EventName>(event: Name, listener: (params: CDPEvents[Name]) => void): void;
  /** The session of a frame that this one was told of. */
  attached(sessionId: string): ProtocolSession;
}

/**
 * The debugging protocol over a private pipe, which nothing else on the machine can reach.
 * Messages are JSON texts that end with a zero byte.
 */
export class BrowserConnection {
  readonly browser = this.session('');
  #sequence = 0;
  #ended = false;
  #unfinished: Buffer[] = [];
  readonly #input: Writable;
  readonly #waiting = new Map<number, Caller>();
  readonly #listeners = new Map<string, Listener[]>();

  constructor(input: Writable, output: Readable) {
    this.#input = input;
    output.on('data', (chunk: Buffer) => this.#read(chunk));
    output.on('close', () => this.#end());
    // A browser that has gone is noticed where its output ends.
    input.on('error', () => {});
  }

  session(sessionId: string): ProtocolSession {
    return {
      send: (method, params) => this.#send(sessionId, method, params) as never,
      tell: (method, params) => void this.#send(sessionId, method, params).catch(() => {}),
      on: (event, listener) => {
        const key = `${sessionId} ${event}`;
        const listeners = this.#listeners.get(key) ?? [];
        this.#listeners.set(key, [...listeners, listener as Listener]);
      },
      attached: (frameSessionId) => this.session(frameSessionId),
    };
  }

  #send(sessionId: string, method: string, params: unknown): Promise<unknown> {
    if (this.#ended) return Promise.reject(new Error(CLOSED));
    this.#sequence += 1;
    const id = this.#sequence;
    const session = sessionId === '' ? {} : { sessionId };
    this.#input.write(`${JSON.stringify({ id, method, params, ...session })}\0`);
    return new Promise((resolve, reject) => this.#waiting.set(id, { resolve, reject }));
  }

  #read(chunk: Buffer): void {
    let start = 0;
    for (let end = chunk.indexOf(0); end !== -1; end = chunk.indexOf(0, start)) {
      const text = Buffer.concat([...this.#unfinished, chunk.subarray(start, end)]).toString();
      this.#unfinished = [];
      start = end + 1;
      this.#receive(JSON.parse(text));
    }
    if (start < chunk.length) this.#unfinished.push(chunk.subarray(start));
  }

  #receive({ id, sessionId = '', method, params, result, error }: Answer): void {
    if (id === undefined) {
      for (const listener of this.#listeners.get(`${sessionId} ${method}`) ?? []) listener(params);
      return;
    }
    const caller = this.#waiting.get(id);
    this.#waiting.delete(id);
    if (error) caller?.reject(new Error(error.message));
    else caller?.resolve(result);
  }

  #end(): void {
    this.#ended = true;
    for (const caller of this.#waiting.values()) caller.reject(new Error(CLOSED));
    this.#waiting.clear();
  }
}
