import type { AuthPort, WebSession } from '#engine/kernel/ports.ts';
import {
  redirectTarget,
  type SendWeb,
  type WebRequest,
  type WebResponse,
} from '#engine/kernel/web.ts';
import { type SteamRequest, steamHeaders } from '#shared/venues/steam-web.ts';

type Asked = SteamRequest & Pick<WebRequest, 'url' | 'timeoutMs'>;

interface PageRequest extends Asked {
  /** Throws unless the reader may go on to `target`. `asked` is where it has been, in order. */
  checkRedirect(target: URL, asked: readonly URL[]): void;
}

/** Without it, Steam leads each look at the market through another page first. */
const MARKET_ENTRANCE = /^webTradeEligibility=/;

/** Steam's web as an account that is signed in sees it. */
export class SignedInWeb {
  /** By SteamID64, and only as long as the session lasts. */
  private readonly entrances = new Map<string, { sessionId: string; cookie: string }>();

  constructor(
    private readonly auth: Pick<AuthPort, 'getWebSession'>,
    private readonly send: SendWeb,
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
    { url, timeoutMs, checkRedirect, ...request }: PageRequest,
  ): Promise<WebResponse> {
    const cookies = this.cookiesOf(session);
    const asked: URL[] = [];
    for (let target = new URL(url); ; ) {
      asked.push(target);
      const response = await this.send({
        method: 'GET',
        url: target.href,
        headers: steamHeaders({ ...request, cookies }),
        timeoutMs,
        redirect: 'manual',
      });
      const given = response.headers.getSetCookie();
      cookies.push(...given);
      const cookie = given.find((one) => MARKET_ENTRANCE.test(one));
      if (cookie) this.entrances.set(session.steamId64, { sessionId: session.sessionId, cookie });
      const next = redirectTarget(response);
      if (next === null || sendsToLogin(response)) return response;
      checkRedirect(next, asked);
      target = next;
    }
  }

  post(
    session: WebSession,
    { url, body, timeoutMs, redirect, ...request }: Asked & Pick<WebRequest, 'body' | 'redirect'>,
  ): Promise<WebResponse> {
    const headers = steamHeaders({ ...request, cookies: this.cookiesOf(session) });
    return this.send({ method: 'POST', url, headers, body, timeoutMs, redirect });
  }

  /** The Web API knows no cookies: a token in the address says who asks. */
  askApi(url: string, timeoutMs: number): Promise<WebResponse> {
    const headers = steamHeaders({});
    return this.send({ method: 'GET', url, headers, timeoutMs, redirect: 'follow' });
  }

  private cookiesOf({ steamId64, sessionId, cookies }: WebSession): string[] {
    const entrance = this.entrances.get(steamId64);
    return entrance?.sessionId === sessionId ? [...cookies, entrance.cookie] : [...cookies];
  }
}

export function sendsToLogin(response: WebResponse): boolean {
  const target = redirectTarget(response);
  return target?.origin === new URL(response.url).origin && target.pathname.startsWith('/login');
}

function isSessionRefused(response: WebResponse): boolean {
  return response.status === 401 || response.status === 403 || sendsToLogin(response);
}
