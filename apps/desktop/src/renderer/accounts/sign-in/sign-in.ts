import QRCode from 'qrcode';
import type { AccountLoginState, GuardMethod, SignedInAccount } from '#shared/answers/accounts.ts';
import { SIGN_IN_GONE } from '#shared/answers/told-apart.ts';
import { ResponseDeadlineError } from '../../lib/deadline.ts';
import { engine } from '../../lib/engine.ts';
import { createStore } from '../../lib/store.ts';
import type { AccountCard } from '../account-card.ts';
import { isGuardCodeSendable, normaliseGuardCode, type SignInStep } from '../steam-guard.ts';
import { classifyFailure, deadlineFailure, describeEnd, type SignInFailure } from './wording.ts';

export type ReportedAccount = Omit<SignedInAccount, 'kind'>;

type SignInMode = 'credentials' | 'qr';

export type SignInStage =
  | { kind: 'form' }
  | { kind: 'guard'; sessionHandle: string; methods: readonly GuardMethod[] }
  | {
      kind: 'qr';
      sessionHandle: string;
      expiresAtMs: number;
      /** The drawn code, as a data URL. */
      image: string;
      challengeUrl: string;
      login: Exclude<AccountLoginState, { kind: 'confirmed' }>;
    };

export interface SignInState {
  mode: SignInMode;
  stage: SignInStage;
  pending: { step: SignInStep; startedAt: number } | null;
  failure: SignInFailure | null;
  username: string;
  password: string;
  code: string;
  /** The field to type into next; a new record each time it takes the focus. */
  focus: { field: 'username' | 'password' | 'code' };
}

const FORM: SignInStage = { kind: 'form' };
const POLL_MS = 1000;
const FAILED_POLLS_LIMIT = 3;
const QR_WIDTH = 240;

/** Signs one account in to Steam, by whichever way the person takes. */
export class SignIn {
  readonly store;
  readonly #report: (account: ReportedAccount) => void;
  /** The one account to sign in; without it, whichever the person names. */
  readonly #only: AccountCard | undefined;
  /** Only the newest attempt may show a failure or end the wait that is shown. */
  #ticket = 0;
  #reported = false;
  #closed = false;
  #poll: ReturnType<typeof setInterval> | undefined;

  constructor(report: (account: ReportedAccount) => void, only?: AccountCard) {
    this.#report = report;
    this.#only = only;
    this.store = createStore<SignInState>({
      mode: 'credentials',
      stage: FORM,
      pending: null,
      failure: null,
      username: only?.accountName ?? '',
      password: '',
      code: '',
      focus: { field: only ? 'password' : 'username' },
    });
  }

  get #state(): SignInState {
    return this.store.read();
  }

  #change(changes: Partial<SignInState>): void {
    this.store.publish({ ...this.#state, ...changes });
  }

  type(field: 'username' | 'password' | 'code', text: string): void {
    this.#change({ [field]: field === 'code' ? normaliseGuardCode(text) : text });
  }

  choose(mode: SignInMode): void {
    this.#change({ mode, failure: null });
  }

  /** The form's button, or Enter in one of its fields. */
  async submit(): Promise<void> {
    const { stage, pending, username, password, code } = this.#state;
    if (pending !== null) return;
    if (stage.kind === 'guard') {
      if (isGuardCodeSendable(code)) await this.#sendCode(stage.sessionHandle, code);
    } else if (username.trim() !== '' && password !== '') {
      await this.#signIn(username.trim(), password, code);
    }
  }

  async #signIn(username: string, password: string, upFrontCode: string): Promise<void> {
    let prompted: string | undefined;
    await this.#attempt('starting-credentials', async (isNewest) => {
      const answer = await engine.beginCredentialLogin(username, password);
      if (answer.kind === 'authed') return this.#signedIn(answer);
      // The person has moved on, so nobody will answer this prompt.
      if (!isNewest() || this.#closed) return cancelAtSteam(answer.sessionHandle);
      const { sessionHandle, methods } = answer;
      this.#enter({ kind: 'guard', sessionHandle, methods });
      this.#change({ focus: { field: 'code' } });
      prompted = sessionHandle;
    });
    if (prompted && isGuardCodeSendable(upFrontCode)) await this.#sendCode(prompted, upFrontCode);
  }

  async #sendCode(sessionHandle: string, code: string): Promise<void> {
    await this.#attempt('submitting-guard', async () => {
      this.#signedIn(await engine.submitGuardCode(sessionHandle, normaliseGuardCode(code)));
    });
  }

  async showQr(): Promise<void> {
    await this.#attempt('starting-qr', async () => {
      const { challengeUrl, sessionHandle, expiresAtMs } = await engine.beginQrLogin(
        this.#only?.accountId,
      );
      const image = await QRCode.toDataURL(challengeUrl, { width: QR_WIDTH, margin: 0 });
      const { mode, stage } = this.#state;
      // A code whose start was cancelled is still shown, unless the person went another way.
      if (this.#closed || mode !== 'qr' || stage.kind === 'guard') {
        return cancelAtSteam(sessionHandle);
      }
      if (stage.kind === 'qr') cancelAtSteam(stage.sessionHandle);
      const login = { kind: 'pending', remoteInteraction: false } as const;
      this.#enter({ kind: 'qr', sessionHandle, expiresAtMs, image, challengeUrl, login });
    });
  }

  async reconnect(accountId: string): Promise<void> {
    await this.#attempt('refreshing', async () => {
      this.#signedIn(await engine.refreshSession(accountId));
    });
  }

  /** Gives up the wait that is shown; a QR code that has ended keeps offering a new one. */
  cancelWait(): void {
    this.abandon();
    const { stage } = this.#state;
    if (stage.kind !== 'qr' || stage.login.kind === 'pending') this.#enter(FORM);
  }

  /** Back to the start form, also from a code that is on the screen. */
  startOver(): void {
    this.abandon();
    this.#enter(FORM);
    this.#change({ code: '' });
  }

  open(): void {
    this.#closed = false;
  }

  /** The card is gone; a sign-in that Steam still finishes is reported all the same. */
  close(): void {
    this.#closed = true;
    this.#stopFollowing();
  }

  /** Calls off what Steam still waits for. */
  abandon(): void {
    this.#ticket += 1;
    // A login that was called off answers "no longer active", which is no failure to show.
    this.#stopFollowing();
    const { stage } = this.#state;
    this.#change({ pending: null });
    if (stage.kind !== 'form') cancelAtSteam(stage.sessionHandle);
  }

  async #attempt(
    step: SignInStep,
    work: (isNewest: () => boolean) => Promise<void>,
  ): Promise<void> {
    this.#ticket += 1;
    const ticket = this.#ticket;
    const isNewest = () => ticket === this.#ticket;
    this.#change({ failure: null, pending: { step, startedAt: Date.now() } });
    try {
      await work(isNewest);
    } catch (error) {
      const timedOut = error instanceof ResponseDeadlineError;
      if (isNewest()) this.#fail(timedOut ? deadlineFailure(step) : classifyFailure(error));
    } finally {
      if (isNewest()) this.#change({ pending: null });
    }
  }

  #fail(failure: SignInFailure): void {
    this.#change({ failure });
    switch (failure.resume) {
      case 'guard':
        this.#change({ code: '', focus: { field: 'code' } });
        return;
      case 'credentials':
        this.#enter(FORM);
        // In the field for the name, a password that is typed again could be read by anyone.
        this.#change({ password: '', focus: { field: 'password' } });
        return;
      case 'restart':
        this.#enter(FORM);
        return;
    }
  }

  #signedIn({ accountId, accountName, steamId64 }: ReportedAccount): void {
    // An approval on the phone and a typed code may both end the same login.
    if (this.#reported) return;
    this.#reported = true;
    this.#change({ password: '', code: '' });
    this.#report({ accountId, accountName, steamId64 });
  }

  #enter(stage: SignInStage): void {
    this.#stopFollowing();
    this.#change({ stage });
    if (stage.kind !== 'form') this.#follow(stage.sessionHandle);
  }

  /** Answers that are still on their way count no more. */
  #stopFollowing(): void {
    clearInterval(this.#poll);
    this.#poll = undefined;
  }

  /** Asks every second how the login stands: a phone may approve it without a code. */
  #follow(sessionHandle: string): void {
    let failures = 0;
    const poll = setInterval(async () => {
      const isCurrent = () => poll === this.#poll;
      try {
        const login = await engine.pollQrLogin(sessionHandle);
        if (!isCurrent()) return;
        failures = 0;
        this.#heard(login);
      } catch (error) {
        if (!isCurrent()) return;
        failures += 1;
        const gone = String(error).includes(SIGN_IN_GONE);
        // A code that is being typed needs no answer to these.
        const isStuck = failures >= FAILED_POLLS_LIMIT && this.#state.stage.kind === 'qr';
        if (gone || isStuck) this.#giveUp(classifyFailure(error));
      }
    }, POLL_MS);
    this.#poll = poll;
  }

  #heard(login: AccountLoginState): void {
    const { stage } = this.#state;
    if (login.kind === 'confirmed') {
      this.#ticket += 1;
      this.#enter(FORM);
      this.#change({ pending: null });
      this.#signedIn(login);
    } else if (stage.kind === 'qr') {
      this.#change({ stage: { ...stage, login } });
    } else if (login.kind !== 'pending') {
      this.#giveUp(describeEnd(login));
    }
  }

  /** Back to the form with the reason. A code that is being checked is answered by it, too. */
  #giveUp(failure: SignInFailure): void {
    this.#ticket += 1;
    this.#enter(FORM);
    this.#change({ pending: null, code: '', failure });
  }
}

/** Steam ends a login by itself after a while; this only spares it the wait. */
function cancelAtSteam(sessionHandle: string): void {
  engine.cancelLogin(sessionHandle).catch(() => {});
}
