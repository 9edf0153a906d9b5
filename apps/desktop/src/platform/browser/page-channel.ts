import { setImmediate as nextTurn } from 'node:timers/promises';
import { constants, deflate } from 'node:zlib';
import type { Protocol } from 'puppeteer-core';
import { errorText } from '#shared/errors.ts';
import { isObject } from '#shared/json.ts';
import {
  type PageCall,
  type PageMessage,
  POST_TO_SHELL,
  RECEIVE_IN_PAGE,
} from '#shared/page-port.ts';
import type { ProtocolSession } from './connection.ts';

type Answers = Record<string, (payload: unknown) => Promise<unknown>>;

type ScriptWorld = Protocol.Runtime.ExecutionContextDescription;

const DELIVER = `function (text) { globalThis.${RECEIVE_IN_PAGE}?.(text); }`;

/** Calls and notices between the shell and the one document of a page that may make them. */
export class PageChannel {
  readonly #session: ProtocolSession;
  readonly #answers: Answers;
  /** The document's script world; none while no document of the origin is there. */
  #document: ScriptWorld | undefined;
  /** Ends once every message so far has left. */
  #sent = Promise.resolve();
  /** Records that were answered. Numbers are never used again, so a new document knows none. */
  readonly #numbers = new WeakMap<object, number>();
  #lastNumber = 0;

  /** Frames within the page and documents of another origin are not heard. */
  constructor(session: ProtocolSession, frameId: string, origin: string, answers: Answers) {
    this.#session = session;
    this.#answers = answers;
    session.on('Runtime.executionContextCreated', ({ context }) => {
      const { isDefault, frameId: frame } = context.auxData ?? {};
      if (isDefault && frame === frameId && context.origin === origin) this.#document = context;
    });
    session.on('Runtime.executionContextDestroyed', ({ executionContextId }) => {
      if (executionContextId === this.#document?.id) this.#document = undefined;
    });
    session.on('Runtime.executionContextsCleared', () => {
      this.#document = undefined;
    });
    session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      const document = this.#document;
      if (name !== POST_TO_SHELL || executionContextId !== document?.id) return;
      const call = readCall(payload);
      if (call) void this.#take(call, document);
    });
  }

  send(channel: string, payload: unknown): void {
    if (this.#document !== undefined) {
      this.#deliver(this.#document, { kind: 'notice', channel, payload });
    }
  }

  async #take({ id, channel, payload, known }: PageCall, document: ScriptWorld): Promise<void> {
    try {
      const answer = Object.hasOwn(this.#answers, channel) && this.#answers[channel];
      if (!answer) throw new Error('The shell does not answer on this channel.');
      const value = await answer(payload);
      const number = this.#numberOf(value);
      const isKnown = number !== undefined && number === known;
      this.#deliver(
        document,
        isKnown ? { kind: 'unchanged', id } : { kind: 'answer', id, value, number },
      );
    } catch (error) {
      const message = `Error invoking remote method '${channel}': Error: ${errorText(error)}`;
      this.#deliver(document, { kind: 'failure', id, message });
    }
  }

  /** Who answers with the very same record again says that nothing has changed. */
  #numberOf(value: unknown): number | undefined {
    if (!isObject(value)) return undefined;
    const number = this.#numbers.get(value) ?? ++this.#lastNumber;
    this.#numbers.set(value, number);
    return number;
  }

  #deliver(document: ScriptWorld, message: PageMessage): void {
    // JSON keeps null and an absent value apart.
    const text = JSON.stringify(message);
    const written = text.length > LONGEST_UNPACKED ? packed(text) : text;
    // A notice that overtook an answer would have the window show the older state as the newer.
    this.#sent = this.#sent.then(async () => this.#tell(document, await written));
  }

  /** A document that has gone meanwhile gets nothing. */
  #tell(document: ScriptWorld, text: string): void {
    if (document !== this.#document) return;
    this.#session.tell('Runtime.callFunctionOn', {
      functionDeclaration: DELIVER,
      // The plain number starts again in each new process, and so do a new page's calls.
      uniqueContextId: document.uniqueId,
      arguments: [{ value: text }],
    });
  }
}

// The browser copies, recodes and compiles every character on its way into the page. For a page of
// rows that takes several times as long as packing and unpacking it.
const LONGEST_UNPACKED = 20_000;

/** On a thread of its own: an answer of a megabyte would hold the shell. */
async function packed(text: string): Promise<string> {
  // What goes to that thread is encoded here, which takes as long as it took to write the text.
  await nextTurn();
  return new Promise((resolve) => {
    deflate(text, { level: constants.Z_BEST_SPEED }, (error, bytes) =>
      resolve(error ? text : bytes.toString('base64')),
    );
  });
}

/** Scripts of the page can tamper with what its bridge writes, so anything may arrive. */
function readCall(text: string): PageCall | undefined {
  try {
    const call: Partial<PageCall> | null = JSON.parse(text);
    const { id, channel, payload, known } = call ?? {};
    return typeof id === 'number' && typeof channel === 'string'
      ? { id, channel, payload, known }
      : undefined;
  } catch {
    return undefined;
  }
}
