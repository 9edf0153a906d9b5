import { createHash, randomBytes } from 'node:crypto';
import type { KestrovaProblem, KestrovaStatus } from '#shared/answers/member.ts';
import type { CredentialsVault } from '../vault/vault.ts';
import type { MemberAccountFile, MemberAccountRecord } from './account-file.ts';
import type { IssuerAnswer, MemberAccount, MemberIssuer, MemberTokens } from './issuer.ts';
import { type CallbackListener, landingPages, listenForCallback } from './loopback.ts';

export const MEMBER_REFRESH_TOKEN_KEY = 'kestrova-refresh-token';
const SIGN_IN_TIMEOUT_MS = 10 * 60_000;
const ACCESS_TOKEN_MARGIN_MS = 60_000;

const randomToken = () => randomBytes(32).toString('base64url');
const pkceChallenge = (verifier: string) =>
  createHash('sha256').update(verifier).digest('base64url');

type Bearer =
  | { kind: 'ok'; token: string; fresh: boolean }
  | { kind: 'refused' }
  | { kind: 'unavailable' }
  | { kind: 'stale' };

/** A sign-in that waits for the browser, or for the website's tokens. */
interface Attempt {
  listener: CallbackListener;
  verifier: string;
  authorizeUrl: string;
  /** Whether its token has come into the vault, in the place of any older one. */
  stored?: Promise<boolean>;
}

/**
 * A sign-in that is held. A sign-out drops the whole of it, so an answer that comes late finds
 * that it is not the held one any more.
 */
interface Grant {
  refreshToken: string;
  access: { token: string; expiresAtMs: number } | null;
  record: MemberAccountRecord | null;
  confirmed: boolean;
  /** A refresh token works once: a second rotation beside this one would end the session. */
  rotation?: Promise<Bearer>;
  confirmation?: Promise<void>;
}

interface MemberSessionOptions {
  issuer: MemberIssuer;
  vault: Pick<CredentialsVault, 'get' | 'set' | 'delete'>;
  file: MemberAccountFile;
  openBrowser(url: string): Promise<void>;
  deviceLabel: string;
  now(): Date;
  onChange(): void;
}

/** The trader's sign-in to the maker's website. */
export class MemberSession {
  readonly #options: MemberSessionOptions;
  #grant: Grant | null = null;
  #attempt: Attempt | null = null;
  /** An attempt whose server does not listen yet. */
  #beginning: Promise<void> | null = null;
  /** The saved sign-in, while it is taken up or put away, or the keyring keeps it closed. */
  #saved: 'unread' | Promise<void> | null = 'unread';
  #ended: KestrovaStatus['ended'] = null;
  #problem: KestrovaProblem | null = null;

  constructor(options: MemberSessionOptions) {
    this.#options = options;
  }

  async start(): Promise<void> {
    await this.#takeUpSaved();
    this.#options.onChange();
  }

  status(): KestrovaStatus {
    const grant = this.#grant;
    const record = grant?.record;
    const held = grant?.confirmed ? 'signedIn' : 'unconfirmed';
    return {
      state: this.#attempt ? 'signingIn' : grant ? held : 'signedOut',
      account: record
        ? { userId: record.userId, persona: record.persona, steamId64: record.steamId64 }
        : null,
      verifiedAt: record?.verifiedAt ?? null,
      ended: this.#ended,
      problem: this.#problem,
    };
  }

  async signIn(): Promise<KestrovaStatus> {
    if (this.#grant) return this.status();
    // The press may have opened the keyring, and with it the sign-in that it held back.
    await this.#takeUpSaved();
    if (this.#grant) return this.verify();
    if (!this.#attempt) {
      this.#beginning ??= this.#begin().finally(() => {
        this.#beginning = null;
      });
      await this.#beginning;
    }
    const attempt = this.#attempt;
    await (attempt &&
      this.#options.openBrowser(attempt.authorizeUrl).catch(() => this.#drop(attempt, 'browser')));
    return this.status();
  }

  async cancelSignIn(): Promise<KestrovaStatus> {
    if (this.#beginning) await this.#beginning;
    if (this.#attempt) await this.#drop(this.#attempt, null);
    return this.status();
  }

  async verify(): Promise<KestrovaStatus> {
    await this.#takeUpSaved();
    const grant = this.#grant;
    if (grant) {
      grant.confirmation ??= this.#confirm(grant).finally(() => {
        grant.confirmation = undefined;
      });
      await grant.confirmation;
    }
    return this.status();
  }

  async signOut(): Promise<KestrovaStatus> {
    if (this.#beginning) await this.#beginning;
    if (this.#attempt) void this.#drop(this.#attempt, null);
    if (this.#grant) void this.#options.issuer.revoke(this.#grant.refreshToken);
    await this.#forget(null);
    return this.status();
  }

  /** `fresh` asks for a token that was not handed out before. */
  async bearer({ fresh = false } = {}): Promise<Bearer> {
    const grant = this.#grant;
    if (!grant) return { kind: 'refused' };
    if (fresh) grant.access = null;
    const bearer = await this.#accessToken(grant);
    if (bearer.kind === 'refused') void this.verify();
    return bearer;
  }

  /** Ends when no new refresh token is on its way from the website into the vault. */
  async rotated(): Promise<void> {
    await this.#grant?.rotation;
  }

  /** A keyring that cannot be read now is read again at the next press, or within the hour. */
  async #takeUpSaved(): Promise<void> {
    if (this.#saved === 'unread') this.#saved = this.#readSaved();
    await this.#saved;
  }

  async #readSaved(): Promise<void> {
    const { file, vault } = this.#options;
    let refreshToken: string | null;
    try {
      refreshToken = await vault.get(MEMBER_REFRESH_TOKEN_KEY);
    } catch {
      if (this.#saved) this.#saved = 'unread';
      return;
    }
    // A sign-in or a sign-out that came meanwhile stands.
    if (!this.#saved) return;
    this.#saved = null;
    const record = file.read();
    if (refreshToken) this.#grant = { refreshToken, access: null, record, confirmed: false };
    else if (record) file.delete();
  }

  async #begin(): Promise<void> {
    const { issuer, onChange } = this.#options;
    this.#problem = null;
    this.#ended = null;
    const [verifier, state] = [randomToken(), randomToken()];
    try {
      const listener = await listenForCallback(
        state,
        SIGN_IN_TIMEOUT_MS,
        landingPages(issuer.origin),
      );
      const authorizeUrl = issuer.authorizeUrl(
        listener.redirectUri,
        pkceChallenge(verifier),
        state,
      );
      this.#saved = null;
      this.#attempt = { listener, verifier, authorizeUrl };
      void this.#finish(this.#attempt);
    } catch {
      this.#problem = 'failed';
    }
    onChange();
  }

  async #finish(attempt: Attempt): Promise<void> {
    const { issuer, vault, deviceLabel } = this.#options;
    const { listener, verifier } = attempt;
    const outcome = await listener.outcome;
    if (outcome.kind === 'cancelled') return;
    if (outcome.kind !== 'code') return this.#end(attempt, outcome.kind);
    const answer = await issuer.exchangeCode(
      outcome.code,
      verifier,
      listener.redirectUri,
      deviceLabel,
    );
    if (answer.kind !== 'ok')
      return this.#end(attempt, answer.kind === 'refused' ? 'failed' : 'unavailable');

    const { refreshToken } = answer.value;
    if (this.#attempt === attempt) {
      attempt.stored = vault.set(MEMBER_REFRESH_TOKEN_KEY, refreshToken).then(
        () => true,
        () => false,
      );
      if (!(await attempt.stored)) this.#end(attempt, 'storage');
    }
    // Nobody holds the session that the website has just opened.
    if (this.#attempt !== attempt) return issuer.revoke(refreshToken);
    this.#attempt = null;
    this.#grant = {
      refreshToken,
      access: this.#accessOf(answer.value),
      record: null,
      confirmed: false,
    };
    await this.verify();
  }

  /** Ends an attempt from outside, however far it has come. */
  async #drop(attempt: Attempt, problem: KestrovaProblem | null): Promise<void> {
    if (this.#attempt !== attempt) return;
    attempt.listener.close();
    this.#end(attempt, problem);
    if (!attempt.stored) return;
    // Until its token is out of the vault again, nobody may take that up.
    this.#saved = this.#clear(attempt.stored);
    await this.#saved;
  }

  async #clear(stored: Promise<boolean>): Promise<void> {
    // Without a token of the attempt, the vault may hold a sign-in that the keyring keeps closed.
    if (await stored) await this.#deleteToken();
    if (this.#saved) this.#saved = 'unread';
  }

  #end(attempt: Attempt, problem: KestrovaProblem | null): void {
    if (this.#attempt !== attempt) return;
    this.#attempt = null;
    this.#problem = problem;
    this.#saved = 'unread';
    this.#options.onChange();
  }

  async #confirm(grant: Grant): Promise<void> {
    const { file, now, onChange } = this.#options;
    const answer = await this.#askAccount(grant);
    if (this.#grant !== grant) return;
    if (answer.kind === 'refused') {
      return this.#forget({ persona: grant.record?.persona ?? null, at: now().toISOString() });
    }
    grant.confirmed = false;
    if (answer.kind === 'ok') {
      const { session, ...member } = answer.value;
      const record = {
        format: 1,
        ...member,
        sessionId: session.id,
        verifiedAt: now().toISOString(),
      } as const;
      try {
        file.write(record);
        grant.record = record;
        grant.confirmed = true;
      } catch {
        // It stays unconfirmed, and is tried again at the next verification.
      }
    }
    onChange();
  }

  /** A held token that is refused may only have ended early, so a new one is tried once. */
  async #askAccount(
    grant: Grant,
  ): Promise<IssuerAnswer<MemberAccount> | Exclude<Bearer, { kind: 'ok' }>> {
    const bearer = await this.#accessToken(grant);
    if (bearer.kind !== 'ok') return bearer;
    const answer = await this.#options.issuer.account(bearer.token);
    if (answer.kind !== 'refused' || bearer.fresh || this.#grant !== grant) return answer;
    grant.access = null;
    return this.#askAccount(grant);
  }

  async #accessToken(grant: Grant): Promise<Bearer> {
    const { access } = grant;
    if (access && access.expiresAtMs - this.#options.now().getTime() > ACCESS_TOKEN_MARGIN_MS) {
      return { kind: 'ok', token: access.token, fresh: false };
    }
    grant.rotation ??= this.#rotate(grant).finally(() => {
      grant.rotation = undefined;
    });
    return grant.rotation;
  }

  async #rotate(grant: Grant): Promise<Bearer> {
    const { issuer, vault } = this.#options;
    const answer = await issuer.refresh(grant.refreshToken);
    if (this.#grant !== grant) {
      // The sign-out took back the token before this one.
      if (answer.kind === 'ok') void issuer.revoke(answer.value.refreshToken);
      return { kind: 'stale' };
    }
    if (answer.kind !== 'ok') return { kind: answer.kind };
    grant.refreshToken = answer.value.refreshToken;
    try {
      await vault.set(MEMBER_REFRESH_TOKEN_KEY, grant.refreshToken);
    } catch {
      // Without its access token the next caller rotates, and so stores, again.
      return { kind: 'unavailable' };
    }
    if (this.#grant !== grant) return { kind: 'stale' };
    grant.access = this.#accessOf(answer.value);
    return { kind: 'ok', token: answer.value.accessToken, fresh: true };
  }

  #accessOf({ accessToken, expiresInSeconds }: MemberTokens): Grant['access'] {
    return {
      token: accessToken,
      expiresAtMs: this.#options.now().getTime() + expiresInSeconds * 1000,
    };
  }

  async #forget(ended: KestrovaStatus['ended']): Promise<void> {
    this.#saved = null;
    this.#grant = null;
    this.#ended = ended;
    this.#problem = null;
    this.#options.file.delete();
    this.#options.onChange();
    await this.#deleteToken();
  }

  #deleteToken(): Promise<void> {
    return this.#options.vault.delete(MEMBER_REFRESH_TOKEN_KEY).catch(() => {});
  }
}
