import type { Clock } from '#engine/kernel/clock.ts';
import type { LoginState, SignedIn } from '#shared/answers/accounts.ts';
import { errorText } from '#shared/errors.ts';
import type { LoginClient } from '../libraries/login-client.ts';
import { Pending } from './pending.ts';

const LOGIN_MS = 180_000;
const TIMED_OUT = 'Steam login timed out';

/** One attempt of a person to sign in, from its start until long enough after its end. */
export class Login {
  readonly expiresAtMs: number;
  private current: LoginState = { kind: 'pending', remoteInteraction: false };
  /** The sentence that ended the attempt. */
  private ending: string | null = null;
  /** Steam has said yes, and the desk is taking the sign-in over. */
  private accepted = false;
  private readonly done = new Pending<SignedIn>();

  constructor(
    readonly client: LoginClient,
    private readonly clock: Clock,
    /** Takes a sign-in over that Steam has accepted. */
    complete: () => Promise<SignedIn>,
  ) {
    this.expiresAtMs = clock.now().getTime() + LOGIN_MS;
    client.loginTimeout = LOGIN_MS;
    client.on('remoteInteraction', () => {
      if (this.isOpen()) this.current = { kind: 'pending', remoteInteraction: true };
    });
    client.on('timeout', () => this.expire());
    client.on('error', (error) => this.fail(error));
    client.on('authenticated', () => {
      if (!this.isOpen()) return;
      this.accepted = true;
      complete().then(
        (signedIn) => this.succeed(signedIn),
        (error: unknown) => this.fail(error),
      );
    });
  }

  state(): LoginState {
    if (this.isOpen() && !this.accepted && this.isOver()) this.expire();
    return { ...this.current };
  }

  /** The signed-in account, as soon as there is one. */
  outcome(): Promise<SignedIn> {
    return this.done.answer;
  }

  async submitCode(code: string): Promise<SignedIn> {
    // The phone may have been quicker than the code.
    if (this.current.kind === 'confirmed' || this.accepted) return this.outcome();
    if (this.state().kind !== 'pending') throw new Error(this.ending ?? TIMED_OUT);
    try {
      await this.client.submitSteamGuardCode(code);
    } catch (error) {
      if (!this.accepted) throw error;
    }
    return this.outcome();
  }

  cancel(): void {
    this.end({ kind: 'failed', message: 'Login cancelled' }, new Error('Login cancelled'));
    try {
      this.client.cancelLoginAttempt();
    } catch {
      // It has ended by itself.
    }
  }

  /** Nobody asks for it any more. */
  isForgotten(): boolean {
    return this.clock.now().getTime() >= this.expiresAtMs + LOGIN_MS;
  }

  private isOver(): boolean {
    return this.clock.now().getTime() >= this.expiresAtMs;
  }

  private isOpen(): boolean {
    return this.current.kind === 'pending';
  }

  private succeed(signedIn: SignedIn): void {
    if (!this.isOpen()) return;
    const { accountName, steamId64 } = signedIn;
    this.current = { kind: 'confirmed', accountName, steamId64 };
    this.done.resolve(signedIn);
  }

  private expire(): void {
    this.end({ kind: 'expired' }, new Error(TIMED_OUT));
  }

  private fail(error: unknown): void {
    const message = errorText(error);
    this.end({ kind: 'failed', message }, new Error(message));
  }

  private end(state: LoginState, error: Error): void {
    if (!this.isOpen()) return;
    this.current = state;
    this.ending = error.message;
    this.done.reject(error);
  }
}
