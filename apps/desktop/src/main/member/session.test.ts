/*
 * Drives the member session end to end: real callback requests reach the loopback server, while
 * the website, its web, the clock and the keyring are simulated. `openDesk` builds one desk on a
 * temporary directory and hands back the session with levers for making parts fail or wait.
 * Calling `start` again makes a second session over the same vault and directory, which stands for
 * a restart. Outcomes arrive in the background after the browser's visit, so tests poll the status
 * instead of reading it once.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { get } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { visit } from '#sandbox/maker/members-browser.ts';
import { newWebsite, SimulatedWebsite } from '#sandbox/maker/website.ts';
import { json, SimulatedWeb } from '#sandbox/web/simulated-web.ts';
import { CredentialsVault } from '../vault/vault.ts';
import { MEMBER_REFRESH_TOKEN_KEY } from './session.ts';
import { createMemberAccount } from './start.ts';

async function openDesk() {
  const userData = mkdtempSync(join(tmpdir(), 'kestrova-member-'));
  onTestFinished(() => rmSync(userData, { recursive: true }));
  // The time sits in an object so that a test can move it with `time.ms += …`; the website and the
  // sessions read it through the same clock.
  const time = { ms: Date.parse('2026-03-02T12:00:00Z') };
  const clock = { now: () => new Date(time.ms), sleep: async () => {} };
  const website = new SimulatedWebsite(clock, newWebsite());
  const web = new SimulatedWeb(clock, () => true);
  web.mount(...website.routes());
  const heard = web.watch();
  // Encryption hands the text back as bytes. `isAvailable` and `encrypt` are mocks, so a test can
  // close the keyring or hold a write halfway.
  const encryption = {
    isAvailable: vi.fn(async () => true),
    hasKey: async () => true,
    encrypt: vi.fn(async (text: string): Promise<Buffer> => Buffer.from(text)),
    decrypt: async (bytes: Uint8Array) => Buffer.from(bytes).toString(),
  };
  const vault = new CredentialsVault(join(userData, 'credentials.enc.json'), encryption);
  const opened: string[] = [];
  const openLink = vi.fn(async (url: string) => void opened.push(url));
  // Verifies right after starting, so a saved sign-in that the website accepts comes back as
  // `signedIn` and not as `unconfirmed`.
  const start = async () => {
    const options = { userData, vault, fetch: web.send, openLink, now: clock.now, onChange() {} };
    const session = createMemberAccount(options);
    await session.start();
    await session.verify();
    return session;
  };
  const session = await start();
  // Visits the newest link, which matters once a test has begun a second attempt.
  const approve = () => visit(opened.at(-1)!, web.send);
  const comesTo = (status: object) => expect.poll(() => session.status()).toMatchObject(status);
  return {
    ...{ session, start, time, website, web, encryption, opened, openLink, approve, comesTo },
    file: join(userData, 'kestrova-account.json'),
    token: () => vault.get(MEMBER_REFRESH_TOKEN_KEY),
    /** The routes that were asked since the last look. */
    asked: () => heard.splice(0).map(({ route }) => route),
    // Builds a callback address from the first link that was opened, putting the attempt's real
    // state wherever the query says STATE. An attempt must have opened the browser before this is
    // called.
    callback(query: string) {
      const { searchParams } = new URL(opened[0]!);
      return `${searchParams.get('redirect_uri')}?${query.replaceAll('STATE', searchParams.get('state')!)}`;
    },
    // Empties the request log at the end, so `asked` reports only what happens after the sign-in.
    async signIn() {
      await session.signIn();
      await approve();
      await comesTo({ state: 'signedIn' });
      heard.length = 0;
    },
  };
}

test('a new desk is signed out, and has asked nobody', async () => {
  const { session, asked } = await openDesk();
  expect([session.status(), asked()]).toMatchObject([{ state: 'signedOut', ended: null }, []]);
});

test('two presses are one attempt, which strays do not end, and which outlives a restart', async () => {
  const { session, start, opened, approve, comesTo, callback, file, token } = await openDesk();
  await Promise.all([session.signIn(), session.signIn()]);
  await session.verify();
  // Both presses open the browser, but with the same address, because they share one beginning and
  // so one state and verifier.
  expect(new Set(opened).size).toBe(1);
  expect((await fetch(new URL('/favicon.ico', callback('')))).status).toBe(404);
  const byName = await new Promise((answered) =>
    get(callback('state=STATE&code=x'), { headers: { Host: 'localhost' } }, (answer) =>
      answered(answer.resume().statusCode),
    ),
  );
  expect(byName).toBe(400);
  // The last guess repeats a key but lacks the state. The state is judged first, so the repetition
  // cannot end the attempt.
  for (const guess of ['', 'state=other&code=x', 'error=access_denied&error=x']) {
    expect((await fetch(callback(guess))).status).toBe(400);
  }
  expect(session.status().state).toBe('signingIn');

  expect((await approve())?.headers.get('Location')).toMatch(/authorize\?done=approved$/);
  await comesTo({ state: 'signedIn', account: { persona: 'Cora' } });
  // The connection is refused because the server stopped after its one answer.
  await expect(fetch(callback(''))).rejects.toThrow();
  expect(readFileSync(file, 'utf8')).not.toContain(await token());
  expect((await start()).status().state).toBe('signedIn');
});

test('a sign-in that the keyring kept closed is taken up once a person opens it', async () => {
  const { signIn, start, encryption, opened, file } = await openDesk();
  await signIn();
  encryption.isAvailable.mockRejectedValue(new Error('The keyring is closed.'));
  const session = await start();
  // The account file has to survive: a vault that cannot be read says nothing about whether a
  // token is in it.
  expect([session.status().state, existsSync(file)]).toEqual(['signedOut', true]);
  encryption.isAvailable.mockResolvedValue(true);
  const pressed = await Promise.all([session.signIn(), session.signIn()]);
  expect(pressed).toMatchObject([{ state: 'signedIn', account: { persona: 'Cora' } }, {}]);
  // The one link is from the first sign-in. The press found the saved token and confirmed it
  // without a browser.
  expect(opened).toHaveLength(1);
});

test.each(['cancelSignIn', 'signIn'] as const)(
  'an attempt that ends by %s leaves the sign-in that the keyring keeps closed',
  async (press) => {
    const { signIn, start, encryption, openLink } = await openDesk();
    await signIn();
    encryption.isAvailable.mockRejectedValue(new Error('The keyring is closed.'));
    const session = await start();
    // The keyring is still closed, so this press cannot take up the saved sign-in and begins a new
    // attempt.
    expect((await session.signIn()).state).toBe('signingIn');
    // A second "signIn" ends the attempt when it cannot open the browser again.
    openLink.mockRejectedValue(new Error('No browser'));
    expect((await session[press]()).state).toBe('signedOut');
    encryption.isAvailable.mockResolvedValue(true);
    // The attempt ended before it stored a token, so the vault was not cleared and the older
    // sign-in can be read again.
    expect((await session.verify()).state).toBe('signedIn');
  },
);

test('a sign-in cancelled while the keyring asks a person is not the one that the next press takes up', async () => {
  const { session, encryption, opened, approve, token } = await openDesk();
  let open = (_sealed: Buffer) => {};
  encryption.encrypt.mockReturnValueOnce(new Promise((answer) => (open = answer)));
  await session.signIn();
  await approve();
  await expect.poll(() => encryption.encrypt.mock.calls).toHaveLength(1);
  // Both presses come before the write is released. The cancel waits for the write and then
  // deletes its token, and the new sign-in waits for that deletion before it begins.
  const pressed = Promise.all([session.cancelSignIn(), session.signIn()]);
  open(Buffer.from(encryption.encrypt.mock.calls[0]?.[0] ?? ''));
  expect((await pressed)[1]).toMatchObject({ state: 'signingIn', ended: null });
  // Two links mean that the second press began afresh, and the empty vault means that the
  // cancelled token was removed.
  expect([opened.length, await token()]).toEqual([2, null]);
});

// The last row passes the loopback check, which cannot tell whether a code was issued. The browser
// is therefore sent on with 303, and the attempt fails only when the code is exchanged.
test.each([
  ['state=STATE&state=STATE&code=x', 400, 'failed'],
  ['state=STATE&error=access_denied', 303, 'declined'],
  ['state=STATE&error=server_error&code=x', 400, 'failed'],
  ['state=STATE&code=never-issued', 303, 'failed'],
])(
  'the callback "%s" is answered %i and ends the attempt as %s',
  async (query, status, problem) => {
    const { session, callback, comesTo } = await openDesk();
    await session.signIn();
    // Without `manual`, fetch would follow the redirect and the 303 would not be seen.
    expect((await fetch(callback(query), { redirect: 'manual' })).status).toBe(status);
    await comesTo({ state: 'signedOut', problem });
  },
);

test('a browser that does not open, or does not come back, ends the attempt and its server', async () => {
  const { session, openLink, callback, comesTo } = await openDesk();
  openLink.mockRejectedValueOnce(new Error('No browser'));
  expect(await session.signIn()).toMatchObject({ state: 'signedOut', problem: 'browser' });
  // Only `setTimeout` is faked, and before the attempt begins, so that the listener's timer is
  // caught while the network stays real.
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  expect(await session.signIn()).toMatchObject({ state: 'signingIn', problem: null });
  // Ten minutes, which is exactly the sign-in timeout.
  vi.advanceTimersByTime(600_000);
  // Polling needs real timers again.
  vi.useRealTimers();
  await comesTo({ state: 'signedOut', problem: 'timedOut' });
  await expect(fetch(callback(''))).rejects.toThrow();
});

test('a token that cannot be stored signs nobody in', async () => {
  const { session, encryption, approve, comesTo } = await openDesk();
  encryption.isAvailable.mockResolvedValue(false);
  await session.signIn();
  await approve();
  await comesTo({ state: 'signedOut', problem: 'storage' });
});

test('a token serves until a minute before its end, and ten callers then share one rotation', async () => {
  const { session, signIn, time, asked, token, start } = await openDesk();
  await signIn();
  const first = await token();
  // With a token of 3600 seconds, 61 seconds remain here, more than the margin of 60, so it is
  // handed out without a request. One second later exactly 60 remain, which is no longer enough.
  time.ms += 3_539_000;
  expect([await session.bearer(), asked()]).toMatchObject([{ kind: 'ok', fresh: false }, []]);
  time.ms += 1000;
  // The ten calls find the same pending rotation on the grant, hence a single `member-token`
  // request.
  const bearers = await Promise.all(Array.from({ length: 10 }, () => session.bearer()));
  expect([bearers.every(({ kind }) => kind === 'ok'), asked()]).toEqual([true, ['member-token']]);
  expect(await token()).not.toBe(first);
  expect((await start()).status().state).toBe('signedIn');
});

/**
 * A refused account request, the rotation it causes, and the one retry with the new token.
 */
const AGAIN = ['member-account', 'member-token', 'member-account'];

// Only a refusal of a freshly rotated token signs the member out. A 503 is no refusal, so it
// causes no rotation and leaves the sign-in held.
test.each([
  [[401], 'signedIn', AGAIN],
  [[401, 401], 'signedOut', AGAIN],
  [[401, 503], 'unconfirmed', AGAIN],
  [[503], 'unconfirmed', ['member-account']],
])('an account answered with %j is %s', async (statuses, state, requests) => {
  const { session, signIn, web, asked, token, file } = await openDesk();
  await signIn();
  for (const status of statuses) web.arrange('member-account', json({}, status));
  const isHeld = state !== 'signedOut';
  expect(await session.verify()).toMatchObject({
    state,
    ended: isHeld ? null : { persona: 'Cora' },
  });
  expect([asked(), (await token()) !== null, existsSync(file)]).toEqual([requests, isHeld, isHeld]);
});

// Status 400 alone does not end a sign-in: `invalid_grant` does, while `slow_down` and a token
// with no lifetime leave it held but unconfirmed.
test.each([
  [json({ error: 'invalid_grant' }, 400), 'signedOut'],
  [json({ error: 'slow_down' }, 400), 'unconfirmed'],
  [
    json({ access_token: 'a', refresh_token: 'r', token_type: 'bearer', expires_in: 0 }),
    'unconfirmed',
  ],
])('a rotation answered with %j leaves the member %s', async (answer, state) => {
  const { session, signIn, web, time } = await openDesk();
  await signIn();
  // The held access token has run out by now, so verifying must rotate first.
  time.ms += 3_600_000;
  web.arrange('member-token', answer);
  expect((await session.verify()).state).toBe(state);
});

test.each([
  ['signOut', 'a first sign-in'],
  ['cancelSignIn', 'a first sign-in'],
  ['signOut', 'a rotation'],
  ['signIn', 'a first sign-in'],
] as const)('an end by %s holds while the token of %s is being stored', async (press, of) => {
  const { session, signIn, start, encryption, approve, token, website, openLink, comesTo } =
    await openDesk();
  if (of === 'a rotation') await signIn();
  let store: (() => void) | undefined;
  // Holds the next write to the vault open until the test calls `store`, so the press lands
  // between the website's answer and the stored token.
  encryption.encrypt.mockImplementationOnce(
    (text) =>
      new Promise((sealed) => {
        store = () => sealed(Buffer.from(text));
      }),
  );
  const storing =
    of === 'a rotation' ? session.bearer({ fresh: true }) : session.signIn().then(approve);
  await expect.poll(() => store).toBeDefined();
  // A second "signIn" ends the attempt when it cannot open the browser again.
  openLink.mockRejectedValue(new Error('No browser'));
  // Not awaited yet, since the press may itself wait for the write that is released below.
  const pressed = session[press]();
  await comesTo({ state: 'signedOut' });
  store!();
  await Promise.all([pressed, storing]);
  expect([session.status().state, await token(), (await start()).status().state]).toEqual([
    'signedOut',
    null,
    'signedOut',
  ]);
  // The late token is revoked in the background, so the website's list of sessions empties a
  // little later.
  await expect.poll(() => website.state.sessions).toEqual([]);
});
