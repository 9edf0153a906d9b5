/*
 * Speaks to the website's sign-in endpoints: it builds the address where a sign-in begins, trades
 * a code or a refresh token for new tokens, reads the account and revokes a token. All requests
 * pass through one private method that turns a failed connection or a timeout into an answer
 * instead of throwing. The public methods then sort answers into ok, refused and unavailable, so a
 * caller can end a session on a refusal and keep it through an outage.
 */
import { z } from 'zod';
import type { Send } from '../fetches/fetches.ts';

const CLIENT_ID = 'kestrova-desktop';
export const AUTHORIZE_PATH = '/desktop/authorize';

const TIMEOUT_MS = 15_000;
const REVOKE_TIMEOUT_MS = 5000;
const MEMBER_LIMITS = { token: 4096, text: 256 };

const token = z.string().min(1).max(MEMBER_LIMITS.token);
/**
 * Allows an empty string; fields that need content add min(1) themselves.
 */
const text = z.string().max(MEMBER_LIMITS.text);

/**
 * An answer without a refresh token fails as a whole, on a refresh too. The lifetime is in seconds
 * from the answer, so the caller must note when it came.
 */
const tokensSchema = z
  .object({
    access_token: token,
    refresh_token: token,
    token_type: z.string().regex(/^bearer$/i),
    expires_in: z.number().positive(),
  })
  .transform((answer) => ({
    accessToken: answer.access_token,
    refreshToken: answer.refresh_token,
    expiresInSeconds: answer.expires_in,
  }));
export type MemberTokens = z.infer<typeof tokensSchema>;

/**
 * An overlong persona makes the whole account malformed, whereas an overlong device label is
 * merely cut to 256 characters.
 */
const accountSchema = z.object({
  userId: text.min(1),
  steamId64: text.nullable(),
  persona: text.nullable(),
  session: z.object({
    id: text.min(1),
    deviceLabel: z.string().transform((label) => label.slice(0, MEMBER_LIMITS.text)),
    createdAt: text.min(1),
  }),
});
export type MemberAccount = z.infer<typeof accountSchema>;

type Unavailable = { kind: 'unavailable'; detail: string };

/** Only the website's own no is "refused". Whatever else goes wrong says nothing of the session. */
export type IssuerAnswer<Value> = { kind: 'ok'; value: Value } | { kind: 'refused' } | Unavailable;

const unavailable = (detail: string): Unavailable => ({ kind: 'unavailable', detail });

/** The maker's website, as far as it hands out and takes back sign-ins. */
export class MemberIssuer {
  /**
   * Paths are appended with their own leading slash, so it must not end in one.
   */
  readonly origin: string;
  readonly #fetch: Send;

  constructor(origin: string, fetch: Send) {
    this.origin = origin;
    this.#fetch = fetch;
  }

  /**
   * The challenge is the S256 hash of the verifier that exchangeCode sends later, and the redirect
   * address must be the same in both calls.
   */
  authorizeUrl(redirectUri: string, challenge: string, state: string): string {
    const query = new URLSearchParams({
      client_id: CLIENT_ID,
      redirect_uri: redirectUri,
      code_challenge: challenge,
      code_challenge_method: 'S256',
      state,
    });
    return `${this.origin}${AUTHORIZE_PATH}?${query}`;
  }

  exchangeCode(code: string, verifier: string, redirectUri: string, deviceLabel: string) {
    return this.#askForTokens({
      grant_type: 'authorization_code',
      code,
      code_verifier: verifier,
      redirect_uri: redirectUri,
      client_id: CLIENT_ID,
      device_label: deviceLabel,
    });
  }

  refresh(refreshToken: string) {
    return this.#askForTokens({
      grant_type: 'refresh_token',
      refresh_token: refreshToken,
      client_id: CLIENT_ID,
    });
  }

  /**
   * The outcome is dropped: it resolves just the same when the website refuses or cannot be
   * reached.
   */
  async revoke(token: string): Promise<void> {
    await this.#ask('revoke', form({ token, client_id: CLIENT_ID }), REVOKE_TIMEOUT_MS);
  }

  async account(accessToken: string): Promise<IssuerAnswer<MemberAccount>> {
    const answer = await this.#ask('me', { headers: { Authorization: `Bearer ${accessToken}` } });
    if (answer.kind === 'unavailable') return answer;
    // Here a 401 alone is a refusal. A 403 or 500 becomes unavailable.
    if (answer.status === 401) return { kind: 'refused' };
    if (answer.status !== 200) return unavailable(`HTTP ${answer.status}`);
    const { data: value } = accountSchema.safeParse(answer.body);
    return value ? { kind: 'ok', value } : unavailable('malformed account');
  }

  async #askForTokens(fields: Record<string, string>): Promise<IssuerAnswer<MemberTokens>> {
    const answer = await this.#ask('token', form(fields));
    if (answer.kind === 'unavailable') return answer;
    const { status, body } = answer;
    if (status === 200) {
      const { data: value } = tokensSchema.safeParse(body);
      return value ? { kind: 'ok', value } : unavailable('malformed token response');
    }
    // The body may be null or of another shape, which leaves this undefined.
    const error = z.object({ error: z.string() }).safeParse(body).data?.error;
    // Both must match: a 400 with invalid_client, for instance, is unavailable with the detail
    // "HTTP 400 invalid_client".
    if (status === 400 && error === 'invalid_grant') return { kind: 'refused' };
    return unavailable(`HTTP ${status}${error === undefined ? '' : ` ${error.slice(0, 40)}`}`);
  }

  async #ask(
    endpoint: string,
    request: RequestInit & { headers: Record<string, string> },
    timeoutMs = TIMEOUT_MS,
  ): Promise<{ kind: 'answered'; status: number; body: unknown } | Unavailable> {
    const signal = AbortSignal.timeout(timeoutMs);
    try {
      // Redirects are not followed, so tokens go to no other address; one ends as unavailable.
      const response = await this.#fetch(`${this.origin}/api/desktop/${endpoint}`, {
        ...request,
        headers: { ...request.headers, Accept: 'application/json' },
        redirect: 'manual',
        signal,
      });
      // A body that is not JSON becomes null and the status still counts, so a 401 with an HTML
      // page is read as a 401.
      const body = await response.json().catch(() => null);
      return { kind: 'answered', status: response.status, body };
    } catch {
      // The signal is aborted only by its timer, which tells a timeout from a failed connection.
      return unavailable(signal.aborted ? 'timeout' : 'no connection');
    }
  }
}

function form(fields: Record<string, string>) {
  const headers = { 'Content-Type': 'application/x-www-form-urlencoded' };
  return { method: 'POST', headers, body: String(new URLSearchParams(fields)) };
}
