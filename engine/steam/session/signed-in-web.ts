import type { AuthPort, WebSession } from '#engine/kernel/ports.ts';
import {
  redirectTarget,
  type SendWeb,
  type WebRequest,
  type WebResponse,
} from '#engine/kernel/web.ts';

export const STEAM_USER_AGENT = 'Mozilla/5.0 KestrovaTradingDesktop/0.1';

interface PageRequest extends Pick<WebRequest, 'url' | 'headers' | 'timeoutMs'> {
  /** Throws unless the reader may go on to `target`. `asked` is where it has been, in order. */
  checkRedirect(target: URL, asked: readonly URL[]): void;
}

/** Steam's web as an account that is signed in sees it. */
export class SignedInWeb {
  constructor(
    private readonly auth: Pick<AuthPort, 'getWebSession'>,
    readonly send: SendWeb,
  ) {}

  /** For a change, which is never sent a second time here. */
  session(accountId: string): Promise<WebSession> {
    return this.auth.getWebSession(accountId);
  }

  /** Reads with the account's session, and once more with a new one if Steam refuses it. */
  async read(
    accountId: string,
    ask: (session: WebSession) => Promise<WebResponse>,
  ): Promise<WebResponse> {
    const session = await this.session(accountId);
    const response = await ask(session);
    if (!isSessionRefused(response)) return response;
    return ask(await this.auth.getWebSession(accountId, session));
  }

  /**
   * Gets a Community page and keeps the cookies that its redirects set. A redirect to the login
   * page is not followed: it is the answer.
   */
  async getPage(
    session: WebSession,
    { url, headers, timeoutMs, checkRedirect }: PageRequest,
  ): Promise<WebResponse> {
    const cookies = [...session.cookies];
    const asked: URL[] = [];
    for (let target = new URL(url); ; ) {
      asked.push(target);
      const response = await this.send({
        method: 'GET',
        url: target.href,
        headers: withCookies(headers, cookies),
        timeoutMs,
        redirect: 'manual',
      });
      cookies.push(...response.headers.getSetCookie());
      const next = redirectTarget(response);
      if (next === null || sendsToLogin(response)) return response;
      checkRedirect(next, asked);
      target = next;
    }
  }

  post(session: WebSession, request: Omit<WebRequest, 'method'>): Promise<WebResponse> {
    const headers = withCookies(request.headers, session.cookies);
    return this.send({ ...request, method: 'POST', headers });
  }
}

export function sendsToLogin(response: WebResponse): boolean {
  const target = redirectTarget(response);
  return target?.origin === new URL(response.url).origin && target.pathname.startsWith('/login');
}

function isSessionRefused(response: WebResponse): boolean {
  return response.status === 401 || response.status === 403 || sendsToLogin(response);
}

/** Of cookies with the same name the last one counts. */
function withCookies(headers: Record<string, string>, cookies: readonly string[]) {
  const jar = new Map<string, string>();
  for (const cookie of cookies) {
    const [, name = '', value = ''] = /^([^=;]*)=([^;]*)/.exec(cookie) ?? [];
    if (name.trim()) jar.set(name.trim(), `${name.trim()}=${value.trim()}`);
  }
  return { ...headers, Cookie: [...jar.values()].join('; '), 'User-Agent': STEAM_USER_AGENT };
}
