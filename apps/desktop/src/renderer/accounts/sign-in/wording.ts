import type { AccountLoginState, GuardMethod } from '#shared/answers/accounts.ts';
import {
  ENGINE,
  NO_SAVED_SIGN_IN,
  SAVED_SIGN_IN_REJECTED,
  SIGN_IN_GONE,
  SIGN_IN_TIMED_OUT,
  VAULT_KEY_MISSING,
} from '#shared/answers/told-apart.ts';
import { NO_DESKTOP } from '../../lib/bridge.ts';
import { RESPONSE_DEADLINE_MS } from '../../lib/deadline.ts';
import { sentenceOf } from '../../lib/sentence.ts';
import { METHOD_NAMES, type SignInStep, stepLabel } from '../steam-guard.ts';

/** What a failed attempt means to the person. */
export interface SignInFailure {
  title: string;
  detail: string;
  /** Where the card puts the person back. */
  resume: 'credentials' | 'guard' | 'restart';
  /** Steam may have acted on the attempt all the same. */
  ambiguous: boolean;
  /** The person may agree that no stored sign-in can be read any more. */
  canGiveUpStored?: true;
}

/** The second line under a step that takes long. */
export function waitingDetail(step: SignInStep, elapsedMs: number): string | null {
  const seconds = Math.floor(elapsedMs / 1000);
  if (seconds < 4) return null;
  if (seconds >= 40) {
    return `Steam has not answered in ${seconds}s. You can keep waiting, or cancel and try again.`;
  }
  if (seconds >= 15) {
    return `Still waiting on Steam (${seconds}s). Slow answers are normal under load.`;
  }
  return step === 'starting-qr'
    ? 'Steam usually answers in a moment.'
    : `Waiting on Steam (${seconds}s).`;
}

/** What it means that this step got no answer in time. */
export function deadlineFailure(step: SignInStep): SignInFailure {
  const seconds = Math.round(RESPONSE_DEADLINE_MS / 1000);
  return {
    title: 'Steam did not answer',
    detail: `${stepLabel(step)}: no response in ${seconds}s. The attempt may still be running at Steam, so this is not proof that it failed. Check the Steam mobile app for a pending approval before trying again.`,
    resume: 'restart',
    ambiguous: true,
  };
}

interface KnownFailure extends Omit<SignInFailure, 'detail' | 'ambiguous'> {
  reason: RegExp | string;
  detail: string | ((reason: string) => string);
  ambiguous?: true;
}

const NOT_APPROVED_IN_TIME = {
  title: 'The sign-in expired',
  detail:
    'Steam stopped waiting for approval. Start a new attempt and confirm it on your phone sooner.',
  resume: 'restart',
} as const;

/** Steam's result codes come as the whole text; our own sentences are known by a part of them. */
const KNOWN_FAILURES: readonly KnownFailure[] = [
  {
    reason: /^InvalidPassword$/i,
    title: 'Steam rejected that username or password',
    detail: 'Check both and try again. Repeated wrong attempts get the account rate-limited.',
    resume: 'credentials',
  },
  {
    reason: /^TwoFactor(Activation)?CodeMismatch$/i,
    title: 'That Steam Guard code was not accepted',
    detail:
      'Codes rotate every 30 seconds. Wait for the next one rather than resending the same digits.',
    resume: 'guard',
  },
  {
    reason: /^(InvalidLoginAuthCode|ExpiredLoginAuthCode)$/i,
    title: 'That email code was not accepted',
    detail:
      'Steam emails a code to the address on the account. Use the newest one; older codes expire.',
    resume: 'guard',
  },
  {
    reason: /^AccountLogonDenied(NeedTwoFactorCode|NoMail|NoMailSent)?$/i,
    title: 'Steam wants a second factor',
    detail: 'Steam has sent a code to the account’s email or mobile app. Enter it below.',
    resume: 'guard',
  },
  {
    reason: /^AccountLogonDeniedVerifiedEmailRequired$/i,
    title: 'This account needs a verified email',
    detail: 'Verify the email address on the Steam account, then sign in again.',
    resume: 'restart',
  },
  {
    reason: /^(RateLimitExceeded|AccountLoginDeniedThrottle)$/i,
    title: 'Steam is rate-limiting sign-ins',
    detail:
      'Too many attempts came from this computer. Wait about 30 minutes; retrying sooner extends the block.',
    resume: 'restart',
  },
  {
    reason: /^(AccountDisabled|AccountLockedDown|Banned|Suspended)$/i,
    title: 'Steam has restricted this account',
    detail: (reason) =>
      `Steam answered "${reason}". Sign in on the Steam website for the reason; nothing here can change it.`,
    resume: 'restart',
  },
  {
    reason: /^(ServiceUnavailable|TryAnotherCM|Busy|Timeout|Fail)$/i,
    title: 'Steam is not answering right now',
    detail: (reason) =>
      `Steam answered "${reason}", which says nothing about whether the attempt went through. Wait a moment, then try again.`,
    resume: 'restart',
    ambiguous: true,
  },
  { reason: SIGN_IN_TIMED_OUT, ...NOT_APPROVED_IN_TIME },
  {
    reason: /^(FileNotFound|Expired)$/i,
    title: 'The sign-in was turned down',
    detail:
      'Somebody refused it on the phone, or Steam no longer waits for it. If it was yours, start a new one and approve it.',
    resume: 'restart',
  },
  {
    reason: SIGN_IN_GONE,
    title: 'That sign-in attempt is gone',
    detail: 'It expired, it finished, or the background service restarted. Start a new one.',
    resume: 'restart',
  },
  {
    reason: NO_SAVED_SIGN_IN,
    title: 'No saved session for this account',
    detail:
      'Nothing has signed in under this Steam username on this computer yet. Use a password or the QR code once; reconnects work after that.',
    resume: 'restart',
  },
  {
    reason: SAVED_SIGN_IN_REJECTED,
    title: 'That saved session is no longer valid',
    detail:
      'Steam rejected the stored refresh token. Sign in with a password or QR code to store a new one.',
    resume: 'credentials',
  },
  {
    reason: VAULT_KEY_MISSING,
    title: 'The stored sign-ins cannot be read',
    detail:
      'The keyring of this computer holds no key for them. Open the keyring that holds it, and sign in again. If it is lost, all accounts have to sign in anew.',
    resume: 'restart',
    canGiveUpStored: true,
  },
  {
    reason: NO_DESKTOP,
    title: 'The desktop connection is not available',
    detail: 'Restart the Kestrova desktop app. The login never reached Steam.',
    resume: 'restart',
  },
  {
    reason: ENGINE,
    title: 'The background service is not available',
    detail: (reason) => `${reason}. Restart the app; no Steam request was made.`,
    resume: 'restart',
  },
];

export function classifyFailure(error: unknown): SignInFailure {
  const reason = sentenceOf(error);
  const known = KNOWN_FAILURES.find((failure) =>
    typeof failure.reason === 'string'
      ? reason.includes(failure.reason)
      : failure.reason.test(reason),
  );
  if (known === undefined) {
    const detail = reason || 'Steam gave no reason.';
    return { title: 'Sign-in failed', detail, resume: 'restart', ambiguous: false };
  }
  const { title, detail, resume, ambiguous = false, canGiveUpStored } = known;
  return {
    title,
    detail: typeof detail === 'string' ? detail : detail(reason),
    resume,
    ambiguous,
    ...(canGiveUpStored && { canGiveUpStored }),
  };
}

type LoginEnd = Exclude<AccountLoginState, { kind: 'confirmed' | 'pending' }>;

/** Why a login that waited for the phone signed nobody in. */
export function describeEnd(login: LoginEnd): SignInFailure {
  switch (login.kind) {
    case 'expired':
      return { ...NOT_APPROVED_IN_TIME, ambiguous: false };
    case 'other-phone':
      return {
        title: `That was the phone of ${login.accountName}`,
        detail: 'Approve a new code with the phone of the account that is to sign in here.',
        resume: 'restart',
        ambiguous: false,
      };
    case 'failed':
      return classifyFailure(new Error(login.message));
  }
}

type QrProgress =
  { kind: 'waiting'; title: string; detail: string } | { kind: 'failed'; failure: SignInFailure };

/** What the QR panel says about its code. A confirmed one is acted on and never described. */
export function describeQr(
  login: Exclude<AccountLoginState, { kind: 'confirmed' }>,
  leftMs: number,
): QrProgress {
  const seconds = Math.max(0, Math.ceil(leftMs / 1000));
  switch (login.kind) {
    case 'pending':
      if (login.remoteInteraction) {
        return {
          kind: 'waiting',
          title: 'Scanned, waiting for approval',
          detail: `Your phone has the request. Approve it there. ${seconds}s left.`,
        };
      }
      return {
        kind: 'waiting',
        title: 'Waiting for a scan',
        detail:
          seconds > 0
            ? `Scan this with the Steam mobile app. The code is good for ${seconds}s.`
            : 'The code is about to expire.',
      };
    case 'expired':
      return {
        kind: 'failed',
        failure: {
          title: 'This code expired',
          detail: 'Nobody approved it in time. Ask for a fresh code and scan it straight away.',
          resume: 'restart',
          ambiguous: false,
        },
      };
    case 'failed':
    case 'other-phone':
      return { kind: 'failed', failure: describeEnd(login) };
  }
}

export function describeGuardMethods(methods: readonly GuardMethod[]): string {
  const phrases = methods.map((method) => METHOD_NAMES[method] ?? method);
  const last = phrases.pop() ?? 'a device code';
  const others = phrases.length > 0 ? `${phrases.join(', ')} or ` : '';
  return `Steam asked for ${others}${last}.`;
}
