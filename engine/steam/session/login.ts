import type { Clock } from '#engine/kernel/clock.ts';
import { classifySendFailure } from '#engine/kernel/executor/send-failures.ts';
import type { LoginState, SignedIn } from '#shared/answers/accounts.ts';
import { SIGN_IN_TIMED_OUT } from '#shared/answers/told-apart.ts';
import { errorText } from '#shared/errors.ts';
import type { LoginClient } from '../libraries/login-client.ts';
import type { SteamError } from '../libraries/steam-client.ts';
import { Pending } from '../pending.ts';

const loginTimeoutMs = 180_000;
/** Steam's result code for a code that came after the approval on the phone. */
const APPROVED_ALREADY = 29;

/** Somebody approved a sign-in that was meant for another account. */
export class OtherPhone extends Error {
  constructor(readonly accountName: string) {
    super(`That was the phone of ${accountName}.`);
  }
}

/** One attempt of a person to sign in, from its start until long enough after its end. */
export class Login {
  readonly expiresAtMs: number;
  private current: LoginState = { kind: 'pending', remoteInteraction: false };
  /** Steam has said yes, and the desk is taking the sign-in over. */
  private accepted = false;
  private readonly done = new Pending<SignedIn>();

  constructor(
    private readonly client: LoginClient,
    private readonly clock: Clock,
    /** Takes a sign-in over that Steam has accepted. */
    complete: (login: Login) => Promise<SignedIn>,
  ) {
    this.expiresAtMs = clock.now().getTime() + loginTimeoutMs;
    client.loginTimeout = loginTimeoutMs;
    client.on('remoteInteraction', () => {
      if (this.isOpen()) this.current = { kind: 'pending', remoteInteraction: true };
    });
    client.on('timeout', () => this.expire());
    // The library watches the time only while it asks for an approval on the phone.
    void clock.sleep(loginTimeoutMs).then(() => this.expire());
    client.on('error', (error) => this.fail(error));
    client.on('authenticated', () => {
      // The library tells it twice when it asks Steam twice.
      if (!this.isOpen() || this.accepted) return;
      this.accepted = true;
      complete(this).then(
        (signedIn) => this.succeed(signedIn),
        (error: unknown) => this.fail(error),
      );
    });
  }

  /** Begins the attempt. One that does not begin is over. */
  async start<Start>(begin: (client: LoginClient) => Promise<Start>): Promise<Start> {
    try {
      return await begin(this.client);
    } catch (error) {
      this.fail(error);
      throw inWords(error);
    }
  }

  state(): LoginState {
    this.expireWhenDue();
    return { ...this.current };
  }

  /** The signed-in account, as soon as there is one. */
  outcome(): Promise<SignedIn> {
    return this.done.answer;
  }

  async submitCode(code: string): Promise<SignedIn> {
    this.expireWhenDue();
    // The phone may have been quicker than the code.
    if (this.accepted || !this.isOpen()) return this.outcome();
    try {
      await this.client.submitSteamGuardCode(code);
    } catch (error) {
      const isApproved = this.accepted || (error as SteamError).eresult === APPROVED_ALREADY;
      if (!isApproved) throw inWords(error);
    }
    return this.outcome();
  }

  cancel(): void {
    this.fail(new Error('Login cancelled'));
  }

  /** Nobody has approved, refused or cancelled it yet. */
  isOpen(): boolean {
    return this.current.kind === 'pending';
  }

  /** Nobody asks for it any more. */
  isForgotten(): boolean {
    return this.clock.now().getTime() >= this.expiresAtMs + loginTimeoutMs;
  }

  private succeed(signedIn: SignedIn): void {
    if (!this.isOpen()) return;
    const { accountName, steamId64 } = signedIn;
    this.current = { kind: 'confirmed', accountName, steamId64 };
    this.done.resolve(signedIn);
  }

  /** Timers stand still while the computer sleeps. */
  private expireWhenDue(): void {
    if (this.clock.now().getTime() >= this.expiresAtMs) this.expire();
  }

  private expire(): void {
    if (!this.accepted) this.end({ kind: 'expired' }, new Error(SIGN_IN_TIMED_OUT));
  }

  private fail(error: unknown): void {
    const message = errorText(inWords(error));
    const state: LoginState =
      error instanceof OtherPhone
        ? { kind: 'other-phone', accountName: error.accountName }
        : { kind: 'failed', message };
    this.end(state, new Error(message));
  }

  private end(state: LoginState, error: Error): void {
    if (!this.isOpen()) return;
    this.current = state;
    this.done.reject(error);
    // Else its line to Steam would stay open.
    this.client.cancelLoginAttempt();
  }
}

/** What the operating system says of a missing network means nothing to a person. */
function inWords(error: unknown): unknown {
  const cause = classifySendFailure(error);
  return cause === 'transport' || cause === 'timeout'
    ? new Error('Steam could not be reached. Check the internet connection and try again.')
    : error;
}
