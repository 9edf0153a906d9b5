/*
 * Checks signing in, staying signed in and signing out with the real pool, saved sign-ins and
 * logon rests, on a simulated Steam, vault and clock. Each test starts with a fresh set of them
 * and a saved token for anna alone. The services share one vault and one clock, so a test steers
 * them by changing `secrets`, by flipping `vaultFails`, by arranging how the world misbehaves and
 * by moving time. `after` moves the time while an answer is pending and gives a rejection back as
 * its text, which is why failures are compared with plain strings.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { Vault } from '#engine/kernel/ports.ts';
import { idle, ManualClock } from '#engine/kernel/testing/clock.ts';
import { steamAccount } from '#sandbox/steam/accounts.ts';
import { answerAfter } from '#sandbox/steam/testing.ts';
import { refreshToken } from '#sandbox/steam/tokens.ts';
import { connectLibraries } from '#sandbox/steam/wire/network.ts';
import { SteamWorld } from '#sandbox/steam/world.ts';
import { errorText } from '#shared/errors.ts';
import { SteamClientPool } from './client-pool.ts';
import { LogonRests } from './logon-rests.ts';
import { PersonaReader } from './personas.ts';
import { SavedSignIns } from './saved-sign-ins.ts';
import { SteamSignIn } from './sign-in.ts';

const DAY_MS = 86_400_000;
/**
 * Has to equal the key that `SavedSignIns` builds for anna, since the tests read and write the
 * vault's content directly.
 */
const KEY = 'steam-refresh-token:anna';

let clock: ManualClock;
let world: SteamWorld;
let secrets: Map<string, string>;
/**
 * While this is set, writes to the vault fail, but reading and deleting go on working.
 */
let vaultFails: boolean;
let rests: LogonRests;
let pool: SteamClientPool;
let auth: SteamSignIn;

beforeEach(() => {
  clock = new ManualClock();
  // The accounts differ in their Steam Guard: anna has the sandbox's default, ben has none and
  // cleo gets a code by e-mail.
  world = new SteamWorld(clock, [
    steamAccount('anna', 1),
    steamAccount('ben', 2, { guard: [] }),
    steamAccount('cleo', 3, { guard: ['email-code'] }),
  ]);
  connectLibraries(world);
  // Needs the world to exist already, because `tokenOf` looks up the Steam id there.
  secrets = new Map([[KEY, tokenOf('anna')]]);
  vaultFails = false;
  const vault: Vault = {
    get: async (key) => secrets.get(key) ?? null,
    set: async (key, value) => {
      // Thrown inside an async function, so the caller gets a rejected promise and no exception at
      // the call itself.
      if (vaultFails) throw new Error('The vault is locked.');
      secrets.set(key, value);
    },
    // `Map.delete` answers a boolean, and `void` drops it to fit a promise without a value.
    delete: async (key) => void secrets.delete(key),
  };
  const saved = new SavedSignIns(vault);
  rests = new LogonRests(vault, clock);
  // The pool and the sign-in must share `saved` and `rests`. Renewed tokens are remembered in
  // memory, and a second instance would not know of them.
  pool = new SteamClientPool(saved, world.openSteamClient, clock, rests);
  auth = new SteamSignIn(saved, world.openLoginClient, pool, clock, rests);
});

/**
 * The time of issue makes a token old: one from 150 days ago gets renewed by Steam, and one from
 * the year 1970 has expired.
 */
function tokenOf(accountName: string, issued = clock.now()): string {
  return refreshToken(world.account(accountName).steamId64, issued.getTime());
}

/**
 * With 0 ms the answer has to be there without time passing, which shows that nothing had to be
 * fetched from Steam for it.
 */
const after = <Value>(ms: number, answer: Promise<Value>) => answerAfter(clock, ms, answer);

test('everyone who needs an account waits for one logon of one client', async () => {
  // Both are asked before the clock moves, so the second question meets the logon of the first
  // while it is under way.
  const both = Promise.all([pool.connect('anna'), pool.getWebSession('anna')]);
  const [connected, web] = (await after(2000, both)) as Awaited<typeof both>;
  expect(connected.steamId64).toBe(world.account('anna').steamId64);
  expect(web.cookies.join()).toContain(`sessionid=${web.sessionId}`);
  expect(world.opened).toHaveLength(1);
});

test('without a network a sign-in says that Steam could not be reached', async () => {
  const lookup = new Error('getaddrinfo ENOTFOUND api.steampowered.com');
  // The code is the one that Node puts on a failed name lookup. Both ways to start a sign-in fail
  // with it.
  const fail = () => Promise.reject(Object.assign(lookup, { code: 'ENOTFOUND' }));
  const offline = () =>
    Object.assign(world.openLoginClient(), { startWithQR: fail, startWithCredentials: fail });
  const vault = { get: async () => null, set: async () => {}, delete: async () => {} };
  auth = new SteamSignIn(new SavedSignIns(vault), offline, pool, clock, rests);
  await expect(auth.beginQrLogin()).rejects.toThrow('Steam could not be reached.');
  // `toThrow` with a string looks for it anywhere in the message, so a part of the sentence is
  // enough.
  await expect(auth.beginCredentialLogin('', 'anna', 'x')).rejects.toThrow('not be reached.');
});

test('a rest that a closed keyring hid counts as soon as the keyring is open', async () => {
  const untilMs = clock.now().getTime() + 600_000;
  let isOpen = false;
  const vault: Vault = {
    async get() {
      if (!isOpen) throw new Error('The keyring of this computer is closed.');
      return JSON.stringify([['*', { untilMs, lastsMs: 1_800_000 }]]);
    },
    set: async () => {},
    delete: async () => {},
  };
  const kept = new LogonRests(vault, clock);
  // This load fails and is forgotten. Had its promise been kept, the second load would answer with
  // it and never read the opened vault.
  await kept.load();
  // Result 87 limits the account alone, so anna now rests for 31 minutes, noted before the stored
  // rests could be read.
  kept.refused('anna', 87);
  isOpen = true;
  await kept.load();
  // The stored rest counts for every account and holds ben for ten minutes. Anna's own rest
  // survives the merge, and as `until` answers the latest end, hers is the later one.
  expect(kept.until('ben')).toBe(new Date(untilMs).toISOString());
  expect(kept.until('anna')).not.toBe(kept.until('ben'));
});

test('a wait that ends too early does not end the logon', async () => {
  world.behaviour.arrange('logon', 'lost', 6);
  // Only the wait is given up after 60 seconds. The client behind it goes on trying while answers
  // to its logon get lost.
  const early = await after(60_000, pool.connect('anna'));
  expect(early).toBe('Steam client logon for anna did not complete within 60000ms');
  await clock.forward(40_000);
  // The logon was completed in the meantime, and by the client that was opened first.
  expect(await after(0, pool.connect('anna'))).toMatchObject({ user: world.opened[0] });
});

test('a client comes back by itself, with new cookies', async () => {
  const before = await after(2000, auth.getWebSession('anna'));
  world.dropLine('anna');
  const again = await after(5000, auth.getWebSession('anna'));
  // Cookies from before the break are not handed out again. The client is still the first one, and
  // it has a single line.
  expect(again).not.toEqual(before);
  expect(world.opened).toHaveLength(1);
  expect(world.linesOf('anna')).toHaveLength(1);
});

// The logon takes a little under half a second here, so each of the three breaks falls into it.
test.each([100, 200, 400])(
  'a line that breaks %i ms into the logon costs no client',
  async (ms) => {
    const connecting = pool.connect('anna');
    await clock.forward(ms);
    world.dropLine();
    expect(await after(5000, connecting)).toMatchObject({ user: world.opened[0] });
  },
);

test('a client that fell silent while logging on is replaced', async () => {
  await after(2000, pool.connect('anna'));
  // Comes before the line is dropped, so that the logon after the break stays without an answer.
  world.behaviour.arrange('logon', 'lost', 20);
  world.dropLine('anna');
  expect(await after(60_000, pool.connect('anna'))).toContain('did not complete');
  // With the 60 seconds before, the client has been silent for 160. The test with six lost answers
  // still keeps its client after 100.
  await clock.forward(100_000);
  // Drops what is left of the twenty lost answers, or the new client would get none either.
  world.behaviour.calmDown();
  expect(await after(2000, pool.connect('anna'))).toMatchObject({ user: world.opened[1] });
  expect(world.linesOf('anna')).toHaveLength(1);
});

// The last column holds functions because the table is built when the module loads, and `world`
// and `secrets` are only filled before each test.
test.each([
  ['revoked', 'it was revoked', () => world.revokeSignIns('anna')],
  ['expired', 'it has expired', () => secrets.set(KEY, tokenOf('anna', new Date(0)))],
  ['damaged', 'it is damaged', () => secrets.set(KEY, 'eyJhbGciOiJ')],
] as const)('a sign-in that was %s asks for a new one', async (_how, why, happen) => {
  // The sign-in has to work first, so that the refusal further down comes from what happens in
  // between.
  await after(2000, auth.refreshSession('anna'));
  await clock.forward(1000);
  happen();
  expect(await after(2000, auth.refreshSession('anna'))).toBe(
    `Steam rejected the stored client refresh token for anna: ${why}`,
  );
  expect(await auth.status('anna')).toEqual({ kind: 'signed-out' });

  // Reads do not bring the refused token to Steam again and again.
  const tries = world.opened.length;
  expect(await after(2000, auth.getWebSession('anna'))).toContain('rejected');
  expect(world.opened).toHaveLength(tries);
  // The clock has moved since the setup, so this token is not the refused one. A new token in the
  // vault is enough to have Steam asked again.
  secrets.set(KEY, tokenOf('anna'));
  expect(await after(2000, auth.getWebSession('anna'))).toHaveProperty('cookies');
});

test('a token that Steam wants a Guard code for is of no more use', async () => {
  world.account('anna').wantsCodeAgain = true;
  // A refresh has nobody at hand to type a code, so it ends in a rejection and not in a Guard
  // prompt.
  expect(await after(2000, auth.refreshSession('anna'))).toBe(
    'Steam rejected the stored client refresh token for anna and requested another Guard code',
  );
});

test('a client that was told to log off during its logon stays away', async () => {
  world.behaviour.arrange('logon', 'lost');
  // After 400 ms the logon is still open, as Steam's answer to it was lost.
  const first = after(400, pool.connect('anna'));
  await first;
  // Another token in the vault makes the next `connect` replace the client, which logs the first
  // one off in the middle of its logon.
  secrets.set(KEY, tokenOf('anna'));
  await after(2000, pool.connect('anna'));
  const [, second] = world.opened;
  const endings: unknown[] = [];
  // If the first client came back, Steam would push the second one out, and that would show here
  // as an error.
  second?.on('error', (error) => endings.push(error));
  await clock.forward(30_000);
  expect(endings).toEqual([]);
  expect(world.linesOf('anna')).toHaveLength(1);
});

test('a renewed token is saved in the end, and never costs a healthy client', async () => {
  secrets.set(KEY, tokenOf('anna', new Date(clock.now().getTime() - 150 * DAY_MS)));
  const old = secrets.get(KEY);
  vaultFails = true;
  await after(2000, pool.connect('anna'));
  // Steam has renewed the token, but the write failed, so the vault still holds the older one.
  expect(secrets.get(KEY)).toBe(old);

  vaultFails = false;
  // Asking for a connection reads the token, and `SavedSignIns.token` then tries the failed write
  // once more.
  await after(0, pool.connect('anna'));
  // Nobody awaits that write, so the test has to let the pending promises run before it looks.
  await idle();
  expect(secrets.get(KEY)).not.toBe(old);
  await after(0, pool.connect('anna'));
  // A renewed token differs from the stored one, yet it must not be taken for a new sign-in that
  // replaces the client.
  expect(world.opened).toHaveLength(1);
});

test('a renewed token outlives its client, also before the vault has it', async () => {
  secrets.set(KEY, tokenOf('anna', new Date(clock.now().getTime() - 150 * DAY_MS)));
  vaultFails = true;
  await after(2000, pool.connect('anna'));
  // Somebody else logs on from the same place.
  world.linesOf('anna')[0]?.expel(34);
  vaultFails = false;
  // The vault has the older token, which Steam no longer takes. `SavedSignIns` still knows its
  // successor and follows the chain from the one to the other.
  expect(await after(2000, auth.refreshSession('anna'))).toMatchObject({ kind: 'authed' });
  await idle();
  expect(world.judgeToken(secrets.get(KEY) ?? '')).toBe(world.account('anna'));
});

test('the vault is left alone about who is signed in, but for a renewed token that it has yet to take', async () => {
  secrets.set(KEY, tokenOf('anna', new Date(clock.now().getTime() - 150 * DAY_MS)));
  vaultFails = true;
  await after(2000, auth.refreshSession('anna'));
  vaultFails = false;
  // A write is still owed here, so this question goes to the vault and gets the renewed token
  // saved on the way.
  expect(await auth.hasStoredCredential('anna')).toBe(true);
  await idle();
  expect(world.judgeToken(secrets.get(KEY) ?? '')).toBe(world.account('anna'));

  // The vault reads from this map, so a spy on its `get` notices each read of the vault.
  const asked = vi.spyOn(secrets, 'get');
  expect(await auth.hasStoredCredential('anna')).toBe(true);
  expect(asked).not.toHaveBeenCalled();
  await auth.forgetSignIn('anna');
  // An answer that is given without the vault must not outlive the sign-in it speaks of.
  expect(await auth.hasStoredCredential('anna')).toBe(false);
});

test('a token that is renewed late is saved all the same', async () => {
  secrets.set(KEY, tokenOf('anna', new Date(clock.now().getTime() - 150 * DAY_MS)));
  world.behaviour.arrange('web-logon', 'late');
  // Steam has ended the older token, and refuses cookies for it while the newer one is on its way.
  expect(await after(61_000, auth.refreshSession('anna'))).toContain('did not complete');
  // The successor arrives within these 40 seconds, after the refresh that waited for it has given
  // up at 60.
  await clock.forward(40_000);
  expect(world.judgeToken(secrets.get(KEY) ?? '')).toBe(world.account('anna'));
  expect(await after(0, auth.refreshSession('anna'))).toMatchObject({ kind: 'authed' });
  // The late token has reached the first client, so no second one was needed to sign in.
  expect(world.opened).toHaveLength(1);
});

test('a token whose successor never arrives asks for a new sign-in', async () => {
  secrets.set(KEY, tokenOf('anna', new Date(clock.now().getTime() - 150 * DAY_MS)));
  world.behaviour.arrange('web-logon', 'silent');
  await after(125_000, auth.refreshSession('anna'));
  // The older token has ended and no successor is known, so nothing is left to sign in with. The
  // account counts as rejected and its line is closed.
  expect(auth.rejection('anna')).toContain('it was revoked');
  expect(world.linesOf('anna')).toEqual([]);
});

test('without a saved sign-in no client is opened', async () => {
  const asked = [pool.connect('ben'), auth.refreshSession('ben'), auth.getWebSession('ben')];
  // The pool and the sign-in word the same lack differently, and both find it before a client is
  // opened.
  expect(await Promise.all(asked.map((answer) => answer.catch(errorText)))).toEqual([
    'No Steam refresh token for ben',
    'No refresh token stored for ben',
    'No refresh token stored for ben',
  ]);
  expect(world.opened).toEqual([]);
});

test("somebody else's sign-in does not pass for the account's", async () => {
  const [anna, ben] = ['anna', 'ben'].map((name) => world.account(name).steamId64);
  // The vault holds anna's own token, and the caller expects ben. The message names first the
  // owner of the token and then the expected id.
  expect(await after(2000, pool.connect('anna', { expectedSteamId64: ben }))).toBe(
    `Steam refresh token belongs to ${anna}, expected ${ben}`,
  );
});

test.each([
  ['right after the logon', 460],
  ['later', 2000],
])('a sign-in that was taken back %s shows with the next cookies', async (_when, ms) => {
  const first = await after(ms, auth.getWebSession('anna'));
  // Moves the start of valid sign-ins one second ahead, which makes the tokens issued so far too
  // old.
  world.account('anna').signInsFromMs = clock.now().getTime() + 1000;
  // At 460 ms the first question may have ended in an error text. Then there are no cookies to
  // report as refused.
  const refused = typeof first === 'string' ? undefined : first;
  expect(await after(2000, auth.getWebSession('anna', refused))).toBe(
    'Steam rejected the stored client refresh token for anna: it was revoked',
  );
  expect(await auth.status('anna')).toEqual({ kind: 'signed-out' });
  expect(world.linesOf('anna')).toEqual([]);
});

test('a new sign-in replaces the client, and its older one saves nothing any more', async () => {
  await after(2000, pool.connect('anna'));
  const [first] = world.opened;
  const fresh = tokenOf('anna');
  // Stands for a new sign-in that was stored while the older client is still connected.
  secrets.set(KEY, fresh);
  await after(2000, pool.connect('anna'));
  // The replaced client reports a renewed token late. Were it saved, it would overwrite the token
  // of the new sign-in.
  first?.emit('refreshToken', tokenOf('anna'));
  await idle();
  expect(secrets.get(KEY)).toBe(fresh);
  expect(world.linesOf('anna')).toHaveLength(1);
  // A client without a `steamID` is logged off, so the first one is out and the second one is in.
  expect(world.opened.map(({ steamID }) => steamID !== null)).toEqual([false, true]);
});

test('whoever signs out during a logon is signed out', async () => {
  const connecting = pool.connect('anna');
  // The expectation is attached before the clock moves. Otherwise the rejection would come while
  // nobody handles it, and the run would report it as an error.
  const refused = expect(connecting).rejects.toThrow('Steam client session for anna is not active');
  await clock.forward(10);
  await auth.signOut('anna');
  // Leaves time for the interrupted logon to finish, if signing out had not stopped it.
  await clock.forward(5000);
  await refused;
  expect(world.linesOf('anna')).toEqual([]);
  // Reading cookies does not undo a sign-out. An explicit refresh does, as the next line shows.
  expect(await after(2000, auth.getWebSession('anna'))).toContain('is signed out of Steam');
  expect(await after(2000, auth.refreshSession('anna'))).toMatchObject({ kind: 'authed' });
});

test('cookies are replaced before their end, and once for all who were refused', async () => {
  const first = (await after(2000, auth.getWebSession('anna'))) as { sessionId: string };
  // Five minutes short of a day the first cookies are still handed out, and two seconds later
  // there are new ones. These come without waiting, so they were fetched before anybody asked.
  await clock.forward(DAY_MS - 5 * 60_000);
  expect(await after(0, auth.getWebSession('anna'))).toEqual(first);
  await clock.forward(2000);
  const second = (await after(0, auth.getWebSession('anna'))) as Awaited<
    ReturnType<typeof auth.getWebSession>
  >;
  expect(second).not.toEqual(first);

  // Both callers report the same cookies as refused. They share one renewal, so the fourth set
  // equals the third.
  const twice = Promise.all([
    auth.getWebSession('anna', second),
    auth.getWebSession('anna', second),
  ]);
  const [third, fourth] = (await after(2000, twice)) as Awaited<typeof twice>;
  expect(third.sessionId).not.toBe(second.sessionId);
  expect(fourth).toEqual(third);
  // Who comes later with the same refusal is served with what is there.
  expect(await after(0, auth.getWebSession('anna', second))).toEqual(third);
});

test("names and pictures are read over the account's own client", async () => {
  const ids = ['ben', 'anna'].map((name) => world.account(name).steamId64);
  // Forty hex digits, the length that `normaliseAvatarHash` asks for.
  world.account('ben').avatarHash = 'ab'.repeat(20);
  const reading = new PersonaReader(pool).getPersonas('anna', ids);
  // The answers keep the order of the ids. Anna has no picture of her own and gets the default
  // hash.
  expect(await after(2000, reading)).toEqual([
    { steamId64: ids[0], personaName: 'ben', avatarHash: 'ab'.repeat(20) },
    { steamId64: ids[1], personaName: 'anna', avatarHash: expect.stringMatching(/^fef49e/) },
  ]);
});

test('a web logon that Steam never answers is asked for again', async () => {
  await after(2000, pool.connect('anna'));
  // Naming these cookies as refused later on is what forces a new web logon. Without that, the
  // ones at hand would be served.
  const refused = (await after(0, auth.getWebSession('anna'))) as Awaited<
    ReturnType<typeof auth.getWebSession>
  >;
  world.behaviour.arrange('web-logon', 'lost');
  expect(await after(60_000, auth.getWebSession('anna', refused))).toBe(
    'Steam web session for anna did not complete within 60000ms',
  );
  // The wait that failed is not kept, so the same question starts another web logon.
  expect(await after(2000, auth.getWebSession('anna', refused))).toHaveProperty('sessionId');
});

test('a password and a code sign in, a wrong code only costs another try', async () => {
  // The name goes to Steam with its spaces and is refused. Trimming is done by the caller, in
  // `SignInAttempts`.
  const prompt = await after(1000, auth.beginCredentialLogin('', ' cleo ', 'cleo-password'));
  expect(prompt).toBe('InvalidPassword');
  const again = await after(1000, auth.beginCredentialLogin('', 'cleo', 'cleo-password'));
  expect(again).toMatchObject({ kind: 'guard-prompt', methods: ['email-code'] });
  const { sessionHandle } = again as { sessionHandle: string };
  // A wrong code leaves the attempt open, and the same handle is used for the next one.
  expect(await after(1000, auth.submitGuardCode(sessionHandle, 'WRONG'))).toBe(
    'InvalidLoginAuthCode',
  );
  const { steamId64 } = world.account('cleo');
  const signedIn = { accountName: 'cleo', steamId64 };
  // The code may be typed in lower case.
  expect(await after(5000, auth.submitGuardCode(sessionHandle, 'k3str'))).toEqual({
    kind: 'authed',
    ...signedIn,
  });
  expect(await auth.status('cleo')).toEqual({ kind: 'authenticated', ...signedIn });
  // The attempt began without an account id, so the token is stored under the name that Steam
  // confirmed.
  expect(secrets.has('steam-refresh-token:cleo')).toBe(true);
});

test('an account without Steam Guard needs only its password', async () => {
  const answer = await after(5000, auth.beginCredentialLogin('ben', 'ben', 'ben-password'));
  expect(answer).toMatchObject({ kind: 'authed', accountName: 'ben' });
});

test('approval on the phone completes a password sign-in, and a late code is no error', async () => {
  const prompt = await after(1000, auth.beginCredentialLogin('anna', 'anna', 'anna-password'));
  const { sessionHandle } = prompt as { sessionHandle: string };
  world.approve('anna');
  // Steam has said yes, and the desk has not heard of it yet.
  const late = await after(7000, auth.submitGuardCode(sessionHandle, 'K3STR'));
  expect(late).toMatchObject({ kind: 'authed', accountName: 'anna' });
  expect(await auth.pollQrLogin(sessionHandle)).toMatchObject({ kind: 'confirmed' });
  // The attempt is already complete, so even a wrong code gets the same account back.
  expect(await after(0, auth.submitGuardCode(sessionHandle, 'WRONG'))).toEqual(late);
});

test('a sign-in that is turned down on the phone has failed', async () => {
  const prompt = await after(1000, auth.beginCredentialLogin('anna', 'anna', 'anna-password'));
  const { sessionHandle } = prompt as { sessionHandle: string };
  world.turnDown('anna');
  await clock.forward(5000);
  // The name of Steam's result is passed on as the message.
  expect(await auth.pollQrLogin(sessionHandle)).toEqual({
    kind: 'failed',
    message: 'FileNotFound',
  });
});

test('an answer that got lost does not end a sign-in that the phone is about to approve', async () => {
  const prompt = await after(1000, auth.beginCredentialLogin('anna', 'anna', 'anna-password'));
  const { sessionHandle } = prompt as { sessionHandle: string };
  world.behaviour.arrange('sign-in', 'lost');
  await clock.forward(10_000);
  world.approve('anna');
  await clock.forward(5000);
  expect(await auth.pollQrLogin(sessionHandle)).toMatchObject({ kind: 'confirmed' });
});

test('a code that comes while Steam is asked for the approval counts once', async () => {
  // The four waits step across a moment at which Steam is asked for the approval, so the code
  // comes at slightly different points around it.
  for (const [tries, ms] of [1400, 1500, 1600, 1700].entries()) {
    const begin = auth.beginCredentialLogin('anna', 'anna', 'anna-password');
    const { sessionHandle } = (await after(1000, begin)) as { sessionHandle: string };
    await clock.forward(ms);
    const signedIn = await after(5000, auth.submitGuardCode(sessionHandle, 'K3STR'));
    expect(signedIn).toMatchObject({ kind: 'authed', accountName: 'anna' });
    // `tries` counts from 0, so one client is expected after the first round and four after the
    // last. A round that completed twice would open one too many.
    expect(world.opened).toHaveLength(tries + 1);
  }
});

test('a QR code is scanned, approved and remembered, or it runs out', async () => {
  const first = await after(1000, auth.beginQrLogin());
  const { challengeUrl, sessionHandle } = first as { challengeUrl: string; sessionHandle: string };
  expect(await auth.pollQrLogin(sessionHandle)).toEqual({
    kind: 'pending',
    remoteInteraction: false,
  });
  // A scan alone confirms nothing. It only shows that somebody has the code on a phone.
  world.scan(challengeUrl);
  await clock.forward(6000);
  expect(await auth.pollQrLogin(sessionHandle)).toEqual({
    kind: 'pending',
    remoteInteraction: true,
  });
  world.approve('ben', challengeUrl);
  await clock.forward(10_000);
  expect(await auth.pollQrLogin(sessionHandle)).toMatchObject({
    kind: 'confirmed',
    accountName: 'ben',
  });

  const unseen = (await after(1000, auth.beginQrLogin())) as { sessionHandle: string };
  // Nobody scans this second code, and after three minutes it has run out. A poll reports that as
  // a state, while a Guard code for it is an error.
  await clock.forward(180_000);
  expect(await auth.pollQrLogin(unseen.sessionHandle)).toEqual({ kind: 'expired' });
  expect(await after(0, auth.submitGuardCode(unseen.sessionHandle, 'K3STR'))).toBe(
    'Steam login timed out',
  );
});

test('a sign-in has run out when the computer wakes, before any timer says so', async () => {
  const prompt = await after(1000, auth.beginCredentialLogin('cleo', 'cleo', 'cleo-password'));
  const { sessionHandle, expiresAtMs } = prompt as { sessionHandle: string; expiresAtMs: number };
  // Only the reading of the clock changes and no timer fires, as when a computer wakes from sleep.
  clock.now = () => new Date(expiresAtMs);
  expect(await auth.pollQrLogin(sessionHandle)).toEqual({ kind: 'expired' });
});

test('a cancelled sign-in is over, and leaves nothing of an account that nobody had', async () => {
  const prompt = await after(1000, auth.beginCredentialLogin('cleo', 'cleo', 'cleo-password'));
  const { sessionHandle } = prompt as { sessionHandle: string };
  // Not awaited, because the cancel has to arrive while the code is still being worked on. The
  // empty catch takes the rejection that may follow.
  auth.submitGuardCode(sessionHandle, 'K3STR').catch(() => {});
  await clock.forward(600);
  // After 600 ms the token is already in the vault, so the cancel has something to take back.
  expect(secrets.has('steam-refresh-token:cleo')).toBe(true);
  await auth.cancelLogin(sessionHandle);
  await clock.forward(3000);
  expect(secrets.has('steam-refresh-token:cleo')).toBe(false);
  expect(await auth.status('cleo')).toMatchObject({ kind: 'expired' });
  // Cancelling a second time is no error, although the handle is no longer known to a poll.
  await auth.cancelLogin(sessionHandle);
  expect(await after(0, auth.pollQrLogin(sessionHandle))).toBe(
    `Steam login session ${sessionHandle} is no longer active`,
  );
});

test.each([
  ['a wrong password', () => auth.beginCredentialLogin('', 'cleo', 'wrong')],
  ['nobody who types a code', () => auth.beginCredentialLogin('', 'cleo', 'cleo-password')],
  ['nobody who scans', () => auth.beginQrLogin()],
])('a sign-in with %s keeps no line open', async (_what, begin) => {
  await after<unknown>(1000, begin());
  expect(world.lines.size).toBe(1);
  // 190 seconds are more than the three minutes after which a sign-in runs out.
  await clock.forward(190_000);
  expect(world.lines.size).toBe(0);
});

test.each([
  ['hears Steam say goodbye', 0, 200],
  ['does not wait for a silent one', 1, 1500],
])('a closing desk %s', async (_how, lost, endsMs) => {
  await after(2000, pool.connect('anna'));
  // The last argument says how many goodbyes get lost: with 0 Steam answers, with 1 it stays
  // silent.
  world.behaviour.arrange('logoff', 'lost', lost);
  // A promise cannot be asked whether it has settled, so this flag tells. It is read 100 ms before
  // the expected end and again at it.
  let closed = false;
  pool.closeAll().then(() => {
    closed = true;
  });
  await clock.forward(endsMs - 100);
  expect(closed).toBe(false);
  await clock.forward(100);
  expect(closed).toBe(true);
  await clock.forward(4000);
  expect(world.lines.size).toBe(0);
  // A pool that has closed opens no new client.
  expect(await after(0, pool.connect('anna'))).toContain('closing');
});
