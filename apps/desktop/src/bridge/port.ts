import { isObject } from '#shared/json.ts';
import {
  type PageCall,
  type PageMessage,
  POST_TO_SHELL,
  RECEIVE_IN_PAGE,
} from '#shared/page-port.ts';

export interface PagePort {
  /**
   * The shell's answer, or a failure with the shell's message. `last` is what it answered before: as
   * long as nothing has changed, it is answered again and nothing is sent.
   */
  invoke(channel: string, payload: unknown, last?: unknown): Promise<unknown>;
  /** Answers an operation that removes the listener. */
  listen(channel: string, listener: (payload: unknown) => void): () => void;
}

interface Caller {
  last: unknown;
  resolve(value: unknown): void;
  reject(error: Error): void;
}

export interface Wire {
  [POST_TO_SHELL]?(text: string): void;
  [RECEIVE_IN_PAGE]?(text: string): void;
}

/** JSON would turn these into null, which means something else in many commands. */
function refuseLostNumbers(_field: string, value: unknown): unknown {
  if (typeof value === 'number' && !Number.isFinite(value)) {
    throw new TypeError('A command can only carry finite numbers.');
  }
  return value;
}

async function readMessage(text: string): Promise<PageMessage> {
  if (text.startsWith('{')) return JSON.parse(text);
  const packed = atob(text);
  const bytes = new Uint8Array(packed.length);
  for (let at = 0; at < bytes.length; at += 1) bytes[at] = packed.charCodeAt(at);
  const source = new ReadableStream({
    start(stream) {
      stream.enqueue(bytes);
      stream.close();
    },
  });
  return new Response(source.pipeThrough(new DecompressionStream('deflate'))).json();
}

/** Takes the wire to the shell away from the page's own scripts, and answers its operations. */
export function openPort(page: Wire): PagePort {
  const post = page[POST_TO_SHELL];
  delete page[POST_TO_SHELL];
  const callers = new Map<number, Caller>();
  const listeners = new Map<string, Set<(payload: unknown) => void>>();
  const numbers = new WeakMap<object, number>();
  let sequence = 0;

  function take(message: PageMessage): void {
    if (message.kind === 'notice') {
      for (const listener of [...(listeners.get(message.channel) ?? [])]) listener(message.payload);
      return;
    }
    const caller = callers.get(message.id);
    callers.delete(message.id);
    if (message.kind === 'failure') {
      caller?.reject(new Error(message.message));
    } else if (message.kind === 'unchanged') {
      caller?.resolve(caller.last);
    } else {
      const { value, number } = message;
      if (isObject(value) && number !== undefined) numbers.set(value, number);
      caller?.resolve(value);
    }
  }
  // A notice must not overtake an answer that is still being unpacked: that answer is the older news.
  let taken = Promise.resolve();
  function receive(text: string): void {
    taken = taken.then(() => readMessage(text).then(take).catch(console.error));
  }
  Object.defineProperty(page, RECEIVE_IN_PAGE, { value: receive });

  return {
    invoke: (channel, payload, last) =>
      new Promise((resolve, reject) => {
        sequence += 1;
        const known = isObject(last) ? numbers.get(last) : undefined;
        const call: PageCall = { id: sequence, channel, payload, known };
        if (!post) throw new Error('This page has no connection to the shell.');
        post(JSON.stringify(call, refuseLostNumbers));
        callers.set(call.id, { last, resolve, reject });
      }),
    listen(channel, listener) {
      const all = listeners.get(channel) ?? new Set();
      listeners.set(channel, all.add(listener));
      return () => all.delete(listener);
    },
  };
}
