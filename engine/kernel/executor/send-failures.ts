import type { AmbiguousCause } from '#shared/venues/mutation.ts';

/** For a client that knows why its request failed. */
export class TransportFailure extends Error {
  override readonly name = 'TransportFailure';
  override readonly cause: AmbiguousCause;

  constructor(message: string, cause: AmbiguousCause) {
    super(message);
    this.cause = cause;
  }
}

/** Nothing came of the request, and the same may go out again after a while. Its sentence tells why. */
export class CameToNothing extends TransportFailure {
  constructor(
    message: string,
    /** Null where the pauses are to grow, and one day to end. */
    readonly retryAfterMs: number | null,
    /** What lay behind it, for the record only. */
    readonly detail?: string,
  ) {
    super(message, 'transport');
  }
}

/** For a client that cannot read what the venue answered. */
export class MalformedResponse extends Error {
  override readonly name = 'MalformedResponse';
  readonly body: unknown;

  constructor(message: string, body: unknown) {
    super(message);
    this.body = body;
  }
}

const CAUSES: Readonly<Record<string, AmbiguousCause>> = {
  // Names of errors.
  TimeoutError: 'timeout',
  AbortError: 'timeout',
  HeadersTimeoutError: 'timeout',
  BodyTimeoutError: 'timeout',
  SyntaxError: 'malformed',
  MalformedResponse: 'malformed',
  ZodError: 'malformed',
  // Codes of the operating system and of the HTTP client.
  ETIMEDOUT: 'timeout',
  ESOCKETTIMEDOUT: 'timeout',
  UND_ERR_HEADERS_TIMEOUT: 'timeout',
  UND_ERR_BODY_TIMEOUT: 'timeout',
  ECONNRESET: 'transport',
  ECONNREFUSED: 'transport',
  ECONNABORTED: 'transport',
  EPIPE: 'transport',
  ENOTFOUND: 'transport',
  EAI_AGAIN: 'transport',
  EHOSTUNREACH: 'transport',
  ENETUNREACH: 'transport',
  ENETDOWN: 'transport',
  EPROTO: 'transport',
  UND_ERR_SOCKET: 'transport',
  UND_ERR_CONNECT_TIMEOUT: 'transport',
};

/** Why a send that threw leaves open whether the venue took it. */
export function classifySendFailure(error: unknown): AmbiguousCause {
  if (error instanceof TransportFailure) return error.cause;
  if (!(error instanceof Error)) return 'unclassified';
  const { name, code } = error as Error & { code?: unknown };
  const known = CAUSES[name] ?? (typeof code === 'string' ? CAUSES[code] : undefined);
  // `fetch` wraps what went wrong in an error that says nothing itself.
  return known ?? classifySendFailure(error.cause);
}
