import { timingSafeEqual } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { AUTHORIZE_PATH } from './issuer.ts';

type CallbackOutcome =
  | { kind: 'code'; code: string }
  | { kind: 'declined' }
  | { kind: 'failed'; reason: 'duplicate' | 'error' | 'code' }
  | { kind: 'timedOut' }
  | { kind: 'cancelled' };

/** Where the browser is sent on to, once it has brought its answer. */
interface LandingPages {
  approved: string;
  declined: string;
}

export function landingPages(origin: string): LandingPages {
  const page = `${origin}${AUTHORIZE_PATH}?done=`;
  return { approved: `${page}approved`, declined: `${page}declined` };
}

const CALLBACK_HEADERS = {
  'Content-Type': 'text/html; charset=utf-8',
  'Cache-Control': 'no-store',
  'Referrer-Policy': 'no-referrer',
  'Content-Security-Policy':
    "default-src 'none'; style-src 'unsafe-inline'; base-uri 'none'; form-action 'none'; frame-ancestors 'none'",
  Connection: 'close',
};

const FAILURE_PAGE = `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<title>Kestrova</title>
<style>html{color-scheme:dark light;font:15px system-ui,sans-serif}body{margin:20vh auto;max-width:28em}</style>
</head>
<body>
<h1>This sign-in did not complete</h1>
<p>Return to Kestrova Desktop and try again.</p>
</body>
</html>
`;

/**
 * `status` and the headers go out for each request, but `outcome` alone decides whether the
 * attempt is over.
 */
interface CallbackAnswer {
  status: number;
  body?: string;
  location?: string;
  /** None for a request that was not the callback: the wait goes on. */
  outcome?: CallbackOutcome;
}

/** Judges what a browser brings to the desk's port. */
class LoopbackCallback {
  constructor(
    private readonly state: string,
    private readonly port: number,
    private readonly landing: LandingPages,
  ) {}

  handle({ headers, method, url: target = '' }: IncomingMessage): CallbackAnswer {
    const host = `127.0.0.1:${this.port}`;
    // A page that has its own name lead here must not be heard.
    if (headers.host !== host) return { status: 400 };
    if (method !== 'GET') return { status: 405 };
    if (!target.startsWith('/') || target.startsWith('//')) return { status: 400 };
    const { pathname, searchParams: query } = new URL(`http://${host}${target}`);
    if (pathname !== '/callback') return { status: 404 };

    // Any web page can send a browser here. Only the website knows the state, and may end the wait.
    if (!isSame(query.get('state') ?? '', this.state)) return { status: 400, body: FAILURE_PAGE };
    // `state=S&state=S&code=x` has two distinct keys among three entries, so it fails here. Since
    // the state has already matched, this ends the attempt.
    if (new Set(query.keys()).size < query.size) return failed('duplicate');
    const error = query.get('error');
    if (error === 'access_denied') {
      return { status: 303, location: this.landing.declined, outcome: { kind: 'declined' } };
    }
    if (error !== null) return failed('error');
    const code = query.get('code');
    // An empty `code=` counts as a missing one.
    if (!code) return failed('code');
    return { status: 303, location: this.landing.approved, outcome: { kind: 'code', code } };
  }
}

function failed(reason: 'duplicate' | 'error' | 'code'): CallbackAnswer {
  return { status: 400, body: FAILURE_PAGE, outcome: { kind: 'failed', reason } };
}

function isSame(brought: string, expected: string): boolean {
  const [one, other] = [Buffer.from(brought), Buffer.from(expected)];
  // `timingSafeEqual` throws on buffers of unequal length, so the lengths are compared first.
  return one.length === other.length && timingSafeEqual(one, other);
}

export interface CallbackListener {
  redirectUri: string;
  outcome: Promise<CallbackOutcome>;
  close(): void;
}

/** A server on this computer that takes one answer of the website, and then stops. */
export async function listenForCallback(
  state: string,
  timeoutMs: number,
  landing: LandingPages,
): Promise<CallbackListener> {
  // Port 0 lets the system pick a free port, and `unref` keeps the waiting server from holding the
  // process open.
  const server = createServer().unref().listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  const callback = new LoopbackCallback(state, port, landing);

  // Doubles as the sign that the wait goes on: the first outcome sets it to undefined, and later
  // requests then get 410.
  let settle: ((outcome: CallbackOutcome) => void) | undefined;
  const outcome = new Promise<CallbackOutcome>((resolve) => {
    settle = (first) => {
      settle = undefined;
      clearTimeout(timer);
      resolve(first);
    };
  });
  const stop = () => server.close().closeAllConnections();
  // After an outcome has settled, this leaves that outcome alone but still cuts the server's
  // connections.
  const giveUp = (kind: 'timedOut' | 'cancelled') => {
    settle?.({ kind });
    stop();
  };
  const timer = setTimeout(() => giveUp('timedOut'), timeoutMs).unref();

  server.on('request', (request, response) => {
    const answer: CallbackAnswer = settle
      ? callback.handle(request)
      : { status: 410, body: FAILURE_PAGE };
    if (answer.outcome) {
      settle?.(answer.outcome);
      // Only once the browser has its answer.
      response.once('close', stop);
    }
    const { status, location, body } = answer;
    response
      .writeHead(status, { ...CALLBACK_HEADERS, ...(location && { Location: location }) })
      .end(body);
  });
  return {
    redirectUri: `http://127.0.0.1:${port}/callback`,
    outcome,
    close: () => giveUp('cancelled'),
  };
}
