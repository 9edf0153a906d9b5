import { normaliseSteamUsername } from '#engine/db/accounts.ts';
import { keepConfirmationWay } from '#engine/db/confirmations/way.ts';
import type { EngineContext } from '#engine/kernel/context.ts';
import type {
  AccountLoginState,
  CredentialLoginAnswer,
  GuardMethod,
  GuardPrompt,
  QrLoginChallenge,
  SignedIn,
  SignedInAccount,
} from '#shared/answers/accounts.ts';
import { SIGN_IN_GONE } from '#shared/answers/told-apart.ts';

interface Attempt {
  /** The account that the username named; empty until somebody scans the QR code. */
  boundId: string;
  expiresAtMs: number;
  cancelled: boolean;
  /** How Steam wants it approved; none is known of a QR code. */
  methods: readonly GuardMethod[];
  /** The account it ended with. A typed code and an approval on the phone share it. */
  account: Promise<SignedInAccount> | null;
}

/** So long after its end an attempt can still be asked how it went. */
const REMEMBERED_MS = 180_000;

const CANCELLED = { kind: 'failed', message: 'Login cancelled' } as const;

/** Turns a person's sign-ins into accounts of the desk. */
export class SignInAttempts {
  private readonly attempts = new Map<string, Attempt>();

  constructor(private readonly context: EngineContext) {}

  /** The code signs in whoever scans it, or only the account that is named. */
  async beginQr(onlyId?: string): Promise<QrLoginChallenge> {
    const { database, ports } = this.context;
    const only = onlyId === undefined ? undefined : database.account(onlyId);
    const challenge = await ports.auth.beginQrLogin(only?.steam_id64);
    this.remember(challenge, '');
    return challenge;
  }

  async poll(sessionHandle: string): Promise<AccountLoginState> {
    const attempt = this.attempt(sessionHandle);
    if (attempt.cancelled) return CANCELLED;
    const state = await this.context.ports.auth.pollQrLogin(sessionHandle);
    if (attempt.cancelled) return CANCELLED;
    if (state.kind !== 'confirmed') return state;
    const { accountName, steamId64 } = state;
    const account = await this.bindOnce(attempt, { kind: 'authed', accountName, steamId64 });
    return { ...account, kind: 'confirmed' };
  }

  async beginCredentials(
    username: string,
    password: string,
  ): Promise<SignedInAccount | GuardPrompt> {
    const { database, ports } = this.context;
    const candidateId =
      database.findAccountByName(username)?.id ?? normaliseSteamUsername(username);
    const answer: CredentialLoginAnswer = await ports.auth.beginCredentialLogin(
      candidateId,
      username.trim(),
      password,
    );
    if (answer.kind === 'authed') return this.bind(candidateId, answer);
    this.remember(answer, candidateId, answer.methods);
    return answer;
  }

  async submitCode(sessionHandle: string, code: string): Promise<SignedInAccount> {
    const attempt = this.attempt(sessionHandle);
    if (attempt.cancelled) throw noLongerActive(sessionHandle);
    const signedIn = await this.context.ports.auth.submitGuardCode(sessionHandle, code);
    if (attempt.cancelled) throw noLongerActive(sessionHandle);
    return this.bindOnce(attempt, signedIn);
  }

  async cancel(sessionHandle: string): Promise<void> {
    const { database, ports } = this.context;
    const attempt = this.attempts.get(sessionHandle);
    if (attempt) attempt.cancelled = true;
    const state = await ports.auth.pollQrLogin(sessionHandle).catch(() => null);
    await ports.auth.cancelLogin(sessionHandle);
    if (!attempt || state?.kind !== 'confirmed') return;
    // The phone had said yes, and the window had not heard of it. A sign-in that belongs to no
    // account of the desk could never be removed.
    const accountId = attempt.boundId || normaliseSteamUsername(state.accountName);
    if (!database.account(accountId)) await ports.auth.forgetSignIn(accountId);
    else if (ports.auth.isSignedOut(accountId)) await ports.auth.signOut(accountId);
  }

  private bindOnce(attempt: Attempt, signedIn: SignedIn): Promise<SignedInAccount> {
    attempt.account ??= this.bind(attempt.boundId || signedIn.accountName, signedIn)
      .then((account) => {
        this.keepWay(account, attempt.methods);
        return account;
      })
      .catch((error: unknown) => {
        // The next question tries again.
        attempt.account = null;
        throw error;
      });
    return attempt.account;
  }

  /** An account with an authenticator confirms on the phone too, and any other by e-mail. */
  private keepWay({ accountId }: SignedInAccount, methods: readonly GuardMethod[]): void {
    if (methods.length === 0) return;
    const byEmail = !methods.some((method) => method.startsWith('device-'));
    keepConfirmationWay(this.context.database, accountId, byEmail, this.context.now());
  }

  private async bind(candidateId: string, signedIn: SignedIn): Promise<SignedInAccount> {
    const { database, ports, now } = this.context;
    const { accountName, steamId64 } = signedIn;
    const accountId = database.ensureAccount(candidateId, steamId64, accountName, now());
    ports.auth.welcome(accountId);
    // From here on the account has cookies, whatever reads it first.
    await ports.auth.getWebSession(accountId);
    return { kind: 'authed', accountId, accountName, steamId64 };
  }

  private remember(
    { sessionHandle, expiresAtMs }: { sessionHandle: string; expiresAtMs: number },
    boundId: string,
    methods: readonly GuardMethod[] = [],
  ): void {
    const nowMs = this.context.ports.clock.now().getTime();
    for (const [handle, old] of this.attempts) {
      if (nowMs > old.expiresAtMs + REMEMBERED_MS) this.attempts.delete(handle);
    }
    this.attempts.set(sessionHandle, {
      boundId,
      expiresAtMs,
      cancelled: false,
      methods,
      account: null,
    });
  }

  private attempt(sessionHandle: string): Attempt {
    const attempt = this.attempts.get(sessionHandle);
    if (!attempt) throw noLongerActive(sessionHandle);
    return attempt;
  }
}

function noLongerActive(sessionHandle: string): Error {
  return new Error(`Login session ${sessionHandle} ${SIGN_IN_GONE}`);
}
