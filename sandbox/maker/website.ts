import { createHash, randomBytes } from 'node:crypto';
import type { Clock } from '#engine/kernel/clock.ts';
import { MEMBER_ORIGIN } from '#shared/hosts.ts';
import { json, page, type Route, type RouteRequest, redirect } from '../web/simulated-web.ts';

const ACCESS_SECONDS = 3600;

/** Like any careful website it keeps digests of what it handed out, and not the things themselves. */
interface Session {
  id: string;
  deviceLabel: string;
  createdAt: string;
  refreshDigest: string;
  /** Until when each access token is good. */
  access: Record<string, number>;
}

export interface WebsiteState {
  persona: string;
  /** What the member does with the authorize page. */
  approves: boolean;
  mayReadCurves: boolean;
  codes: Record<string, { challenge: string; redirectUri: string }>;
  sessions: Session[];
}

export function newWebsite(): WebsiteState {
  return { persona: 'Cora', approves: true, mayReadCurves: true, codes: {}, sessions: [] };
}

/** How the things begin that prove who the member is. */
export const MEMBER_SECRETS = {
  code: 'member-code',
  access: 'member-access',
  refresh: 'member-refresh',
};

const secret = (kind: string) => `${kind}-${randomBytes(16).toString('hex')}`;
const digest = (text: string | null) =>
  createHash('sha256')
    .update(text ?? '')
    .digest('base64url');

/** The maker's website with its one member. */
export class SimulatedWebsite {
  constructor(
    private readonly clock: Clock,
    readonly state: WebsiteState,
  ) {}

  /** The member signs every desk out on the website. */
  endSessions(): void {
    this.state.sessions = [];
  }

  /** A new access token, as a desk holds one that is signed in. */
  admit(): string {
    return this.issue(this.openSession('A test')).access_token;
  }

  sessionOf(headers: Headers): Session | undefined {
    const token = digest(headers.get('Authorization')?.replace(/^Bearer /, '') ?? null);
    return this.state.sessions.find(
      ({ access }) => (access[token] ?? 0) > this.clock.now().getTime(),
    );
  }

  routes(): Route[] {
    const { host } = new URL(MEMBER_ORIGIN);
    const route = (
      name: string,
      method: Route['method'],
      path: string,
      answer: Route['answer'],
    ) => ({ name, method, host, path, answer });
    return [
      route('member-authorize', 'GET', '/desktop/authorize', ({ url }) =>
        this.authorize(url.searchParams),
      ),
      route('member-token', 'POST', '/api/desktop/token', ({ body }) => {
        const session = this.sessionFor(new URLSearchParams(body));
        return session ? json(this.issue(session)) : json({ error: 'invalid_grant' }, 400);
      }),
      route('member-revoke', 'POST', '/api/desktop/revoke', ({ body }) => {
        const token = digest(new URLSearchParams(body).get('token'));
        this.state.sessions = this.state.sessions.filter(
          ({ refreshDigest }) => refreshDigest !== token,
        );
        return json({});
      }),
      route('member-account', 'GET', '/api/desktop/me', (request) => this.account(request)),
    ];
  }

  /** Answers with where the member's press sends the browser. */
  private authorize(query: URLSearchParams) {
    const [challenge, redirectUri] = [query.get('code_challenge'), query.get('redirect_uri') ?? ''];
    const isOurs =
      query.get('client_id') === 'kestrova-desktop' &&
      query.get('code_challenge_method') === 'S256';
    if (!isOurs || !challenge || !/^http:\/\/127\.0\.0\.1:\d+\/callback$/.test(redirectUri)) {
      return page('This is no sign-in of the desk.', 400);
    }
    const back = (answer: Record<string, string>) =>
      redirect(
        `${redirectUri}?${new URLSearchParams({ ...answer, state: query.get('state') ?? '' })}`,
      );
    if (!this.state.approves) return back({ error: 'access_denied' });
    const code = secret(MEMBER_SECRETS.code);
    this.state.codes[digest(code)] = { challenge, redirectUri };
    return back({ code });
  }

  private sessionFor(form: URLSearchParams): Session | undefined {
    const { codes, sessions } = this.state;
    if (form.get('grant_type') === 'refresh_token') {
      return sessions.find(
        ({ refreshDigest }) => refreshDigest === digest(form.get('refresh_token')),
      );
    }
    const code = codes[digest(form.get('code'))];
    delete codes[digest(form.get('code'))];
    const fits =
      code?.challenge === digest(form.get('code_verifier')) &&
      code.redirectUri === form.get('redirect_uri');
    return fits ? this.openSession(form.get('device_label') ?? '') : undefined;
  }

  private openSession(deviceLabel: string): Session {
    const createdAt = this.clock.now().toISOString();
    const session = {
      id: secret('session'),
      deviceLabel,
      createdAt,
      refreshDigest: '',
      access: {},
    };
    this.state.sessions.push(session);
    return session;
  }

  /** The refresh token before this one is void from now on. */
  private issue(session: Session) {
    const [access_token, refresh_token] = [
      secret(MEMBER_SECRETS.access),
      secret(MEMBER_SECRETS.refresh),
    ];
    session.refreshDigest = digest(refresh_token);
    session.access[digest(access_token)] = this.clock.now().getTime() + ACCESS_SECONDS * 1000;
    return { access_token, refresh_token, token_type: 'Bearer', expires_in: ACCESS_SECONDS };
  }

  private account({ headers }: RouteRequest) {
    const session = this.sessionOf(headers);
    if (!session) return json({ error: 'unauthorized' }, 401);
    const { id, deviceLabel, createdAt } = session;
    const { persona } = this.state;
    return json({
      userId: 'member-1',
      steamId64: '76561198000000101',
      persona,
      session: { id, deviceLabel, createdAt },
    });
  }
}
