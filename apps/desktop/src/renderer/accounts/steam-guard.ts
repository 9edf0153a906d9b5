import type { GuardMethod } from '#shared/answers/accounts.ts';

const LONGEST_CODE = 10;
const SHORTEST_CODE = 5;
const ROTATION_SECONDS = 30;

export const METHOD_NAMES: Readonly<Record<GuardMethod, string>> = {
  'device-code': 'a code from the Steam mobile app',
  'device-confirmation': 'an approval in the Steam mobile app',
  'email-code': 'a code emailed to the account',
  'email-confirmation': 'a confirmation emailed to the account',
};

export type SignInStep = 'starting-credentials' | 'submitting-guard' | 'starting-qr' | 'refreshing';

const STEP_LABELS: Readonly<Record<SignInStep, string>> = {
  'starting-credentials': 'Signing in to Steam…',
  'submitting-guard': 'Checking your Steam Guard code…',
  'starting-qr': 'Asking Steam for a sign-in code…',
  refreshing: 'Reconnecting with the saved token…',
};

export function stepLabel(step: SignInStep): string {
  return STEP_LABELS[step];
}

/** People type codes with blanks and dashes, and in lower case. */
export function normaliseGuardCode(text: string): string {
  return text
    .replace(/[\s-]+/g, '')
    .toUpperCase()
    .slice(0, LONGEST_CODE);
}

/** What is wrong with a typed code, or null while there is nothing to say. */
export function guardCodeIssue(text: string): string | null {
  const code = normaliseGuardCode(text);
  if (code === '') return null;
  if (!/^[A-Z0-9]+$/.test(code)) return 'Guard codes are letters and digits only.';
  return code.length < SHORTEST_CODE ? 'Guard codes are five characters.' : null;
}

export function isGuardCodeSendable(text: string): boolean {
  return normaliseGuardCode(text).length >= SHORTEST_CODE && guardCodeIssue(text) === null;
}

/** Steam's codes change at every half minute. */
export function secondsUntilCodeRotation(nowMs: number): number {
  return ROTATION_SECONDS - (Math.floor(nowMs / 1000) % ROTATION_SECONDS);
}
