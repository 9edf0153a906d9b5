import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { StandIn } from '../../testing/stand-in.ts';
import { type ReportedAccount, SignIn } from './sign-in.ts';
import { classifyFailure, describeGuardMethods, describeQr, waitingDetail } from './wording.ts';

const account = { accountId: 'north', accountName: 'North', steamId64: '76561198000000001' };
/**
 * SignIn takes just the handle and the methods from a credentials prompt, so this expiry has no
 * effect.
 */
const prompt = {
  kind: 'guard-prompt' as const,
  sessionHandle: 'login',
  methods: ['device-code' as const],
  expiresAtMs: 0,
};

let shell: StandIn;
let reported: ReportedAccount[];
let signIn: SignIn;

beforeEach(() => {
  // Has to come before any sign-in, so that the polling interval and Date.now() run on the fake
  // clock.
  vi.useFakeTimers();
  // By default the password leads to a Guard prompt, any code is accepted and the phone stays
  // silent. A plain submit() therefore ends at the Guard stage.
  shell = new StandIn({
    'auth.credentials': () => prompt,
    'auth.guard': () => ({ kind: 'authed', ...account }),
    'auth.beginQr': () => ({
      challengeUrl: 'https://s.team/q/1',
      sessionHandle: 'qr',
      expiresAtMs: 0,
    }),
    'auth.pollQr': () => ({ kind: 'pending', remoteInteraction: false }),
    'auth.cancel': () => ({ kind: 'cancelled' }),
  });
  vi.stubGlobal('window', { trading: shell });
  reported = [];
  signIn = new SignIn((signedIn) => reported.push(signedIn));
  // The spaces show that the username is trimmed when it is sent while the password goes out as
  // typed.
  signIn.type('username', ' north ');
  signIn.type('password', ' secret ');
});

afterEach(() => {
  // Clears the polling interval while the fake timers that made it are still installed.
  signIn.close();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/**
 * Moves no time; it lets promise callbacks that are already due run.
 */
const settle = () => vi.advanceTimersByTimeAsync(0);

test('a code typed up front goes out as soon as Steam asks for one', async () => {
  // Goes out as AB123. submit() sends the password, receives the prompt and sends this code within
  // the same call.
  signIn.type('code', 'ab-12 3');
  await signIn.submit();
  expect(shell.sent('auth.credentials')).toMatchObject([
    { username: 'north', password: ' secret ' },
  ]);
  expect(shell.sent('auth.guard')).toMatchObject([{ sessionHandle: 'login', code: 'AB123' }]);
  expect(reported).toEqual([account]);
  expect(signIn.store.read()).toMatchObject({ password: '', code: '', pending: null });
});

test('a refused code leaves the login open for the next one', async () => {
  // Fails once, so the second code gets the default answer.
  shell.fail('auth.guard', 'TwoFactorCodeMismatch', 1);
  // No code has been typed yet, so this stops at the prompt.
  await signIn.submit();
  signIn.type('code', 'AAAAA');
  await signIn.submit();
  expect(signIn.store.read()).toMatchObject({ stage: { kind: 'guard' }, code: '' });
  signIn.type('code', 'BBBBB');
  await signIn.submit();
  expect(shell.sent('auth.guard').map(({ code }) => code)).toEqual(['AAAAA', 'BBBBB']);
  expect(reported).toHaveLength(1);
});

test('an approval on the phone ends a login that waits for a code, and it is reported once', async () => {
  await signIn.submit();
  // The typed code is answered after 5 s, but the poll at 1 s already brings the approval. The
  // late answer then finds the account reported and adds nothing.
  shell.delay('auth.guard', 5000);
  signIn.type('code', 'AAAAA');
  const typed = signIn.submit();
  shell.answer({ 'auth.pollQr': () => ({ kind: 'confirmed', ...account }) });
  await vi.advanceTimersByTimeAsync(6000);
  await typed;
  expect(reported).toEqual([account]);
});

test.each([
  [{ kind: 'expired' }, 'The sign-in expired'],
  [{ kind: 'failed', message: 'FileNotFound' }, 'The sign-in was turned down'],
] as const)('a login whose phone ended it as %o leads back to the form', async (login, title) => {
  await signIn.submit();
  // Keeps the code check pending while the poll at 1 s ends the login.
  shell.delay('auth.guard', 5000);
  signIn.type('code', 'AAAAA');
  void signIn.submit();
  shell.answer({ 'auth.pollQr': () => login });
  await vi.advanceTimersByTimeAsync(1000);
  const atForm = {
    stage: { kind: 'form' },
    pending: null,
    failure: { title },
    username: ' north ',
  };
  expect(signIn.store.read()).toMatchObject(atForm);
  // Long enough for the slow answer at 5 s and for many more polls, had the interval not been
  // cleared.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(signIn.store.read()).toMatchObject(atForm);
  expect(shell.sent('auth.pollQr')).toHaveLength(1);
});

test('questions that fail take the code from nobody who is typing it, until the login has gone', async () => {
  await signIn.submit();
  signIn.type('code', 'AA');
  // Covers the polls from 1 s to 10 s. The limit of three failures holds for a QR code on the
  // screen and not for a Guard prompt.
  shell.fail('auth.pollQr', 'Timeout', 10);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(signIn.store.read()).toMatchObject({ stage: { kind: 'guard' }, code: 'AA' });
  // This text means that the login itself has gone, which ends the prompt without any count of
  // failures.
  shell.fail('auth.pollQr', 'Steam login session login is no longer active', 1);
  await vi.advanceTimersByTimeAsync(1000);
  expect(signIn.store.read().stage.kind).toBe('form');
});

test('a prompt that comes after the person gave up is called off', async () => {
  shell.delay('auth.credentials', 1000);
  const attempt = signIn.submit();
  // The session handle is still unknown here, so nothing can be cancelled yet. The prompt brings
  // it at 1 s, finds its attempt outdated and is cancelled then.
  signIn.cancelWait();
  await vi.advanceTimersByTimeAsync(1000);
  await attempt;
  expect(signIn.store.read()).toMatchObject({ stage: { kind: 'form' }, failure: null });
  expect(shell.sent('auth.cancel')).toMatchObject([{ sessionHandle: 'login' }]);
});

test('the failure of an attempt that was given up is never shown', async () => {
  shell.delay('auth.credentials', 1000, 1);
  shell.answer({
    'auth.credentials': () => {
      throw new Error('InvalidPassword');
    },
  });
  const first = signIn.submit();
  signIn.cancelWait();
  // The first attempt fails at 1 s while this one is still waiting. Its ticket is 1 and the newest
  // is 3, so it may neither show its failure nor clear the pending step.
  shell.delay('auth.credentials', 9000, 1);
  void signIn.submit();
  await vi.advanceTimersByTimeAsync(1000);
  await first;
  expect(signIn.store.read()).toMatchObject({
    failure: null,
    pending: { step: 'starting-credentials' },
  });
});

test('the code on the screen survives two failed questions and ends at the third', async () => {
  signIn.choose('qr');
  await signIn.showQr();
  // Every poll fails from here on: two by 2 s, and the third at 3 s reaches the limit.
  shell.fail('auth.pollQr', 'Timeout');
  await vi.advanceTimersByTimeAsync(2000);
  expect(signIn.store.read().stage.kind).toBe('qr');
  await vi.advanceTimersByTimeAsync(1000);
  expect(signIn.store.read()).toMatchObject({
    stage: { kind: 'form' },
    failure: { title: 'Steam is not answering right now' },
  });
});

test('the code that was given up for a new one leaves no failure behind', async () => {
  // showQr() drops its code unless the mode is "qr" by the time it arrives.
  signIn.choose('qr');
  await signIn.showQr();
  shell.fail('auth.pollQr', 'Steam login session qr is no longer active');
  // Outlasts the poll that the old code would have made at 1 s, which would have ended the new
  // attempt.
  shell.delay('auth.beginQr', 1500);
  signIn.abandon();
  const attempt = signIn.showQr();
  await vi.advanceTimersByTimeAsync(1500);
  await attempt;
  expect(signIn.store.read()).toMatchObject({ stage: { kind: 'qr' }, failure: null });
});

test('what a login says after it was given up does not end the next attempt', async () => {
  await signIn.submit();
  shell.answer({ 'auth.pollQr': () => ({ kind: 'confirmed', ...account }) });
  // The poll leaves at 1 s and is answered at 1.5 s. startOver() falls in between, so the
  // confirmation belongs to an interval that is no longer current.
  shell.delay('auth.pollQr', 500);
  await vi.advanceTimersByTimeAsync(1000);
  signIn.startOver();
  shell.delay('auth.credentials', 9000);
  void signIn.submit();
  await vi.advanceTimersByTimeAsync(500);
  expect(reported).toEqual([]);
  expect(signIn.store.read().pending).toMatchObject({ step: 'starting-credentials' });
});

test('a code that comes after the person chose the password is called off', async () => {
  signIn.choose('qr');
  shell.delay('auth.beginQr', 1000);
  const attempt = signIn.showQr();
  signIn.cancelWait();
  // The change of mode is what matters: after cancelWait() alone, the late code would still be
  // shown.
  signIn.choose('credentials');
  await vi.advanceTimersByTimeAsync(1000);
  await attempt;
  expect(signIn.store.read().stage.kind).toBe('form');
  expect(shell.sent('auth.cancel')).toMatchObject([{ sessionHandle: 'qr' }]);
});

test('Steam that never answers proves nothing', async () => {
  // Longer than the 90 s after which the wait is given up. That is no refusal by Steam, so the
  // failure is marked as ambiguous.
  shell.delay('auth.credentials', 200_000);
  const attempt = signIn.submit();
  await vi.advanceTimersByTimeAsync(90_000);
  await attempt;
  await settle();
  expect(signIn.store.read().failure).toMatchObject({ ambiguous: true });
  expect(signIn.store.read().failure?.detail).toMatch(
    /^Signing in to Steam…: no response in 90s\./,
  );
});

// The rows show that a wrapped message and other letter case are still recognised, while a
// trailing "(5)" is not and leads to a restart.
test.each([
  ["Error invoking remote method 'trading:command': Error: InvalidPassword", 'credentials'],
  ['invalidpassword', 'credentials'],
  ['InvalidPassword (5)', 'restart'],
  ['AccountLogonDeniedNeedTwoFactorCode', 'guard'],
  ['Steam rejected the stored client refresh token', 'credentials'],
])('"%s" puts the person back at %s', (message, resume) => {
  expect(classifyFailure(new Error(message)).resume).toBe(resume);
});

// The time in the message is rewritten for reading. Its pattern fixes the day and the year but
// leaves the month's name, the order and the hour open, as these depend on locale and time zone.
test.each([
  ['Steam login session 7 is no longer active', 'That sign-in attempt is gone', /^It expired/],
  [
    'Engine Runtime restarted',
    'The background service is not available',
    /^Engine Runtime restarted\. Re/,
  ],
  ['Fail', 'Steam is not answering right now', /^Steam answered "Fail"/],
  ['Accounts are signed in on the engine host.', 'Sign-in failed', /^Accounts are signed in on/],
  [
    'Steam takes none before 2026-03-01T10:31:00.000Z.',
    'Sign-in failed',
    /^Steam takes none before \D*1\D* 2026, \d\d:\d\d\D*$/,
  ],
  ['', 'Sign-in failed', /^Steam gave no reason\.$/],
])('"%s" reads "%s"', (message, title, detail) => {
  const failure = classifyFailure(new Error(message));
  expect(failure.title).toBe(title);
  expect(failure.detail).toMatch(detail);
});

test('a wait explains itself after four seconds', () => {
  // The boundary itself counts as waited: 3999 ms gives nothing, 4000 ms gives the text.
  expect(waitingDetail('starting-credentials', 3999)).toBeNull();
  expect(waitingDetail('starting-credentials', 4000)).toBe('Waiting on Steam (4s).');
  expect(waitingDetail('starting-qr', 14_999)).toBe('Steam usually answers in a moment.');
  expect(waitingDetail('starting-qr', 40_000)).toMatch(/^Steam has not answered in 40s/);
});

test('the time a code has left is never told as less than it is', () => {
  const pending = { kind: 'pending' as const, remoteInteraction: false };
  // Part of a second rounds up, so 200 ms reads as 1s. Past the end, a code nobody has scanned
  // loses its number, and one being approved stops at 0s instead of going negative.
  expect(describeQr(pending, 200)).toMatchObject({ detail: expect.stringContaining('for 1s.') });
  expect(describeQr(pending, -1)).toMatchObject({ detail: 'The code is about to expire.' });
  expect(describeQr({ ...pending, remoteInteraction: true }, -1)).toMatchObject({
    detail: expect.stringContaining('0s left'),
  });
});

test('Guard methods are told in one sentence', () => {
  // An empty list still gives a full sentence, with a device code as the fallback.
  expect(describeGuardMethods([])).toBe('Steam asked for a device code.');
  expect(describeGuardMethods(['device-code', 'device-confirmation', 'email-code'])).toBe(
    'Steam asked for a code from the Steam mobile app, an approval in the Steam mobile app or a code emailed to the account.',
  );
});
