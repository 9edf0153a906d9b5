/*
 * Serves an engine over HTTP below one path, with a token, as a stand-alone host would. A request
 * is noted, may meet a fault that a test has set, is checked for path and token, and then goes to
 * its route; commands pass through the vocabulary to the engine. Notices take the other way, over
 * event streams that stay open. Tests read what was asked and what was complained of, and can
 * alter answers.
 */
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { json } from 'node:stream/consumers';
import type { RuntimeCommand } from '#shared/commands/types.ts';
import { errorText } from '#shared/errors.ts';
import type { ChangeNotification } from '#shared/notices.ts';
import { NOTES_PAGE, NOTES_SCRIPT } from './notes-page.ts';
import { complaintAbout, inVocabulary } from './vocabulary.ts';

/** The host stands below a path, as one behind a proxy does. */
const BASE = '/desk';

/** Another answer than the route's own, or none: once the route has done its work, the line is cut or stays open. */
export type HostFault = Answer | 'cut' | 'silent';

interface Answer {
  status: number;
  body?: string;
  headers?: Record<string, string>;
}

type Invoke = (command: RuntimeCommand) => Promise<unknown>;

const answer = (value: unknown, status = 200): Answer => ({
  status,
  body: JSON.stringify(value),
  headers: { 'content-type': 'application/json' },
});

export class SandboxHost {
  readonly token = randomBytes(24).toString('base64url');
  /** What was asked last, and whether the token came with it. */
  readonly requests: { path: string; authorised: boolean }[] = [];
  /** What was asked in words that no host has to know. */
  readonly complaints: string[] = [];
  /** Changes the answers to a command, as a host of another build would give them. */
  readonly rewrites = new Map<string, (answer: unknown) => unknown>();
  readonly #invoke: Invoke;
  readonly #server = createServer((request, response) => {
    // Whatever a route throws, such as a body that is no JSON, becomes a 500 with the error's
    // text.
    this.#serve(request, response).catch((error) =>
      write(response, answer({ error: errorText(error) }, 500)),
    );
  });
  readonly #streams = new Set<ServerResponse>();
  readonly #faults = new Map<string, HostFault>();
  #port = 0;
  /**
   * Held in memory, so the note outlives stop() and start(), but not this object.
   */
  #note = '';

  constructor(invoke: Invoke) {
    this.#invoke = invoke;
  }

  get url(): string {
    // The port is 0 until start() has run, so the address is of use only after it.
    return `http://127.0.0.1:${this.#port}${BASE}`;
  }

  /** After a stop it listens where it did before. */
  async start(): Promise<void> {
    // Port 0 lets the system choose a free one. The choice is remembered, and the next start asks
    // for it again.
    await once(this.#server.listen(this.#port, '127.0.0.1'), 'listening');
    this.#port = (this.#server.address() as AddressInfo).port;
  }

  async stop(): Promise<void> {
    const closed = new Promise((resolve) => this.#server.close(resolve));
    // close() waits for open connections, and an event stream does not end by itself, so they are
    // cut here.
    this.#server.closeAllConnections();
    await closed;
  }

  /** Holds for the next request to that route. */
  fail(route: string, fault: HostFault): void {
    // The key is the whole path, method left out: fail('/moved', …) waits for a request to
    // /desk/moved.
    this.#faults.set(BASE + route, fault);
  }

  notify(notice: ChangeNotification): void {
    for (const stream of this.#streams) {
      // The blank line ends the event; without it the reader would go on waiting.
      stream.write(`event: changed\ndata: ${JSON.stringify(notice)}\n\n`);
    }
  }

  async #serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const path = request.url ?? '';
    const authorised = request.headers.authorization === `Bearer ${this.token}`;
    // Only the last 1000 requests are kept.
    if (this.requests.push({ path, authorised }) > 1000) this.requests.shift();
    const fault = this.#faults.get(path);
    // Taken away before it is used, so the request after this one gets the usual answer.
    this.#faults.delete(path);
    // A ready answer comes before the checks of path and token, and the route does no work.
    if (typeof fault === 'object') return write(response, fault);
    if (!path.startsWith(`${BASE}/`)) return write(response, { status: 404 });
    // GET /desk/health becomes "GET /health". A query would stay part of the route and match none
    // of them.
    const route = `${request.method} ${path.slice(BASE.length)}`;
    if (!authorised && route !== 'GET /health') return write(response, { status: 401 });
    if (route === 'GET /events') return this.#openStream(response);
    // The work is done even for 'cut' and 'silent', so a command can take effect without its
    // sender hearing of it.
    const answered = await this.#answer(route, request);
    if (fault === 'cut') response.destroy();
    else if (!fault) write(response, answered);
  }

  #openStream(response: ServerResponse): void {
    // The first line is a comment to the reader of the stream, and sends the headers off at once
    // instead of with the first notice.
    response.writeHead(200, { 'content-type': 'text/event-stream' }).write(': hello\n\n');
    this.#streams.add(response);
    response.on('close', () => this.#streams.delete(response));
  }

  async #answer(route: string, request: IncomingMessage): Promise<Answer> {
    switch (route) {
      case 'GET /health': {
        const accounts = (await this.#invoke({ type: 'accounts.list' })) as { id: string }[];
        return answer({ build: 'sandbox', accounts: accounts.map(({ id }) => id) });
      }
      case 'POST /command': {
        const command = (await json(request)) as RuntimeCommand;
        // Checked before the engine sees it: a command with a complaint is noted, refused with 400
        // and not carried out.
        const complaint = complaintAbout(command);
        if (complaint !== null) {
          this.complaints.push(complaint);
          return answer({ error: complaint }, 400);
        }
        const { type } = command;
        const rewrite = this.rewrites.get(type) ?? ((told) => told);
        // A command that the engine refuses is still answered with 200, and ok: false carries the
        // error. A rewrite sees the value after inVocabulary, so it can put in words of its own.
        return this.#invoke(command).then(
          (value) => answer({ ok: true, value: rewrite(inVocabulary(type, value)) }),
          (error) => answer({ ok: false, error: errorText(error) }),
        );
      }
      case 'POST /host/command': {
        const { type, text } = (await json(request)) as { type?: string; text?: string };
        // Keeping without a text empties the note. Both commands answer with the note as it then
        // stands.
        if (type === 'note.keep') this.#note = text ?? '';
        else if (type !== 'note.read') return answer({ error: `This host has no ${type}.` }, 400);
        return answer({ note: this.#note });
      }
      case 'GET /ui/pages':
        return answer({ pages: [{ id: 'notes', title: 'Notes', path: '/ui/notes' }] });
      // The policy allows scripts from the host's own address and none within the page, which is
      // why notes.js has a route. The headers also forbid framing, and yet the desk shows this
      // page in a frame.
      case 'GET /ui/notes':
        return {
          status: 200,
          body: NOTES_PAGE,
          headers: {
            'content-type': 'text/html; charset=utf-8',
            'x-frame-options': 'DENY',
            'content-security-policy': "frame-ancestors 'none'; script-src 'self'",
          },
        };
      case 'GET /ui/notes.js':
        return { status: 200, body: NOTES_SCRIPT, headers: { 'content-type': 'text/javascript' } };
      default:
        return { status: 404 };
    }
  }
}

function write(response: ServerResponse, { status, headers, body }: Answer): void {
  response.writeHead(status, headers).end(body);
}
