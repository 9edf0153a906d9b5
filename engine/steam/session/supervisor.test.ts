/*
 * Runs a real session supervisor against fake sign-in and game-coordinator ports, on a clock that
 * moves only when a test forwards it. The fakes share a few variables that are set anew before
 * each test: a test changes them to drop the game or make a step fail, then forwards time so that
 * the supervisor's ten-second looks notice. Results are read from the connection's phase, the
 * emitted signals, the hook calls and the times of the refresh tries. The last tests check the
 * avatar hash and the phase rules directly, without going through the supervisor.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { BackoffTable } from '#engine/kernel/backoff.ts';
import type { AuthPort, GcPort, PersonaPort } from '#engine/kernel/ports.ts';
import type { Signal } from '#engine/kernel/signals.ts';
import { openTestContext, type TestContext } from '#engine/kernel/testing/context.ts';
import type { SteamConnection } from '#shared/answers/accounts.ts';
import type { GcConnectionStatus } from '#shared/venues/gc-session.ts';
import { AlreadyListening } from '../holdings/inventory.ts';
import { connectionPhase } from './connection-phase.ts';
import { normaliseAvatarHash } from './personas.ts';
import { SessionSupervisor } from './supervisor.ts';

const STEAM_ID = '76561198000000001';
const HANDLE = 'b7c1f9e0-2d1c-4f43-9a49-0b7d5f3f1a11';

let context: TestContext;
let sessions: SessionSupervisor;
let gc: GcConnectionStatus;
/** Fails each step whose name is a key, with the sentence behind it. */
let trouble: Partial<Record<'vault' | 'refresh' | 'gc', string>>;
let signedIn: boolean;
let signedOut: boolean;
/**
 * Stays true once the event loop has started, also through a sign-out, so a later connect meets
 * AlreadyListening.
 */
let listening: boolean;
let tries: string[];
let signals: Signal[];
const hooks = { startConvergence: vi.fn(), startReads: vi.fn(), stopReads: vi.fn() };

beforeEach(() => {
  // The hooks are made once for all tests, so without this their call counts would carry over.
  vi.resetAllMocks();
  trouble = {};
  signedIn = false;
  signedOut = false;
  listening = false;
  tries = [];
  signals = [];
  gc = { state: 'DISCONNECTED', generation: null, detail: null, observedAt: null };
  const auth: Partial<AuthPort> = {
    hasStoredCredential: async () => {
      if (trouble.vault) throw new Error(trouble.vault);
      return true;
    },
    async refreshSession(accountName) {
      // Noted before the wait and before any failure, so that refused tries count too.
      tries.push(context.now());
      await context.clock.sleep(100);
      if (trouble.refresh) throw new Error(trouble.refresh);
      signedIn = true;
      return { kind: 'authed', accountName, steamId64: STEAM_ID };
    },
    status: async (accountName) =>
      signedIn
        ? { kind: 'authenticated', accountName, steamId64: STEAM_ID }
        : { kind: 'signed-out' },
    rejection: () => null,
    signOut: async () => {
      signedIn = false;
      signedOut = true;
    },
    isSignedOut: () => signedOut,
    welcome: () => {
      signedOut = false;
    },
    beginQrLogin: async () => ({
      challengeUrl: 'https://s.team/q/1',
      sessionHandle: HANDLE,
      expiresAtMs: 0,
    }),
    pollQrLogin: async () => {
      signedOut = false;
      return { kind: 'confirmed', accountName: 'Anna', steamId64: STEAM_ID };
    },
    cancelLogin: async () => {},
    getWebSession: async () => ({ cookies: [], sessionId: 'a', steamId64: STEAM_ID }),
  };
  const gcPort: Partial<GcPort> = {
    connectionStatus: () => gc,
    disconnect: () => {
      gc = { ...gc, state: 'DISCONNECTED' };
    },
  };
  context = openTestContext({
    auth: auth as AuthPort,
    gc: gcPort as GcPort,
    persona: { getPersonas: async () => [] },
  });
  context.database.addAccount('anna', STEAM_ID, 'Anna', context.now());
  context.signals.subscribe((signal) => signals.push(signal));
  // The constant zero keeps the retry waits the same in each run; the tests below count on their
  // exact lengths.
  sessions = new SessionSupervisor(context, new BackoffTable(() => 0));
  const inventory = {
    async connectGc() {
      await context.clock.sleep(100);
      if (trouble.gc) throw new Error(trouble.gc);
      gc = { ...gc, state: 'CONNECTED' };
    },
    startEventLoop() {
      if (listening) throw new AlreadyListening();
      listening = true;
    },
  };
  sessions.attachRuntime({ inventoryService: inventory as never }, hooks);
});

async function connect(options?: { cs2?: boolean }): Promise<SteamConnection> {
  const connecting = sessions.connect('anna', options);
  // Refresh and game connect sleep 100 ms each, so a connect needs 200 ms. It must be started
  // before the clock moves and awaited after, or it would wait forever.
  await context.clock.forward(300);
  return connecting;
}

test('a connect starts the account once, and notes its first success once', async () => {
  const running = sessions.connect('anna');
  // The handshake is registered before connect first gives way, so the phase shows it without any
  // time passing.
  expect((await sessions.connection('anna')).phase).toBe('CONNECTING');
  await context.clock.forward(300);
  expect(await running).toMatchObject({ phase: 'CONNECTED', lastError: null });
  // The second connect meets AlreadyListening and finds the account already started, so its work
  // is not told to go on again.
  await connect();
  expect(hooks.startConvergence).toHaveBeenCalledTimes(1);
  expect(context.database.events('anna')).toHaveLength(1);
});

test('work goes on also when a read had the events heard before', async () => {
  // startEventLoop now throws AlreadyListening on the first connect. The account is not yet noted
  // as started, and that alone must be enough to start its work.
  listening = true;
  await connect();
  expect(hooks.startConvergence).toHaveBeenCalledOnce();
  expect(sessions.supervises('anna')).toBe(true);
});

test.each([
  ['without the game', { cs2: false }, {}, 'STEAM_ONLY', null],
  ['when the game does not answer', {}, { gc: 'no answer' }, 'STEAM_ONLY', 'no answer'],
  [
    'when Steam refuses the sign-in',
    {},
    { refresh: 'Steam rejected the stored client refresh token for anna', gc: 'no session' },
    'EXPIRED',
    'Steam rejected the stored client refresh token for anna',
  ],
  ['when Steam is away', {}, { refresh: 'no network', gc: 'x' }, 'DISCONNECTED', 'no network'],
] as const)('%s an account says so', async (_when, options, fails, phase, last) => {
  trouble = fails;
  // When both steps fail, the sign-in's error is kept: the game's error is stored only if none is
  // there yet.
  expect(await connect(options)).toMatchObject({ phase, lastError: last });
  // Who was to reach the game is watched from the first try on, and reaches it in the end.
  trouble = {};
  // The first look comes while the connect still runs and may not try. The next one, ten seconds
  // later, finds the trouble gone and reconnects.
  await context.clock.forward(30_000);
  const isWanted = !('cs2' in options);
  expect(sessions.supervises('anna')).toBe(isWanted);
  expect((await sessions.connection('anna')).phase).toBe(isWanted ? 'CONNECTED' : 'STEAM_ONLY');
});

test('whoever signs out during a connect is signed out', async () => {
  const connecting = sessions.connect('anna');
  await context.clock.forward(50);
  expect((await sessions.signOut('anna')).lastError).toBeNull();
  signedIn = false;
  // The refresh is still in its 100 ms sleep when the account signs out, and fails only
  // afterwards. An error that arrives after a sign-out must not become the last error.
  trouble.refresh = 'Steam client session for anna is not active';
  await context.clock.forward(300);
  expect(await connecting).toMatchObject({ phase: 'SIGNED_OUT', lastError: null });
  expect(hooks.startReads).not.toHaveBeenCalled();
});

test('an account that a command brought back between two looks is read anew', async () => {
  await connect();
  await context.clock.forward(10_000);
  // The state stays CONNECTED and only the time changes. A connected account is compared by both,
  // so the next look emits a second signal, and the look after it none.
  gc = { ...gc, observedAt: context.now() };
  await context.clock.forward(20_000);
  const states = signals.flatMap((signal) => (signal.kind === 'gc-session' ? [signal.state] : []));
  expect(states).toEqual(['CONNECTED', 'CONNECTED']);
});

test('a dropped account is tried again ever more seldom, and told apart from a signed-out one', async () => {
  await connect();
  await context.clock.forward(10_000);
  gc = { ...gc, state: 'DISCONNECTED', detail: 'the line broke' };
  trouble = { gc: 'still broken' };
  tries = [];
  await context.clock.forward(3_600_000);
  // The first try ends after 200 ms and holds for 5 s, so it is the look at 10 s that tries again.
  // The second holds for 10 s, which again ends at the next look; then come 20, 40 and 80 s.
  const waits = tries.slice(1).map((at, index) => Date.parse(at) - Date.parse(tries[index] ?? ''));
  // Half of 10 s, 20 s, 40 s … up to 15 minutes, on the next look.
  expect(waits.slice(0, 5).map((ms) => Math.round(ms / 10_000))).toEqual([1, 1, 2, 4, 8]);
  // The longest hold is 450 s, half of 15 minutes. Up to 10 s until the next look and the 200 ms
  // of a try still stay below 470 s.
  expect(Math.max(...waits)).toBeLessThan(470_000);

  trouble = {};
  // Longer than the longest wait, so at least one try falls into it.
  await context.clock.forward(900_000);
  expect((await sessions.connection('anna')).phase).toBe('CONNECTED');
  const states = signals.flatMap((signal) => (signal.kind === 'gc-session' ? [signal.state] : []));
  // An hour of failed tries adds no signal, because a look emits only when what it sees has
  // changed.
  expect(states).toEqual(['CONNECTED', 'DISCONNECTED', 'CONNECTED']);

  await sessions.signOut('anna');
  tries = [];
  await context.clock.forward(3_600_000);
  // The watch goes on looking after a sign-out, but may not try while the account is signed out.
  expect(tries).toEqual([]);
  expect((await sessions.connection('anna')).phase).toBe('SIGNED_OUT');
  await connect();
  // The sign-out forgot that the account's work was started, so this connect starts it again
  // although the events are still heard.
  expect(hooks.startConvergence).toHaveBeenCalledTimes(2);
});

test('a new sign-in ends a sign-out', async () => {
  await connect();
  await sessions.signOut('anna');
  await sessions.beginQrLogin();
  await sessions.pollQrLogin(HANDLE);
  // No connect is called here: the watch from the first one outlived the sign-out, and its next
  // look reconnects.
  await context.clock.forward(20_000);
  expect((await sessions.connection('anna')).phase).toBe('CONNECTED');
});

test('who plays elsewhere is left alone for a minute at a time', async () => {
  await connect();
  gc = { ...gc, state: 'BLOCKED_ELSEWHERE' };
  trouble = { gc: 'another computer plays' };
  tries = [];
  await context.clock.forward(300_000);
  expect(tries.length).toBeGreaterThan(3);
  // A try takes 200 ms and then holds for 60 s, so five fit into 300 s. The ordinary growing waits
  // would already make six.
  expect(tries.length).toBeLessThan(6);
});

test('a vault that was locked for a while does not end the watch', async () => {
  await connect();
  gc = { ...gc, state: 'DISCONNECTED' };
  trouble = { vault: 'The vault is locked.' };
  // Each look throws at the vault before it reaches a reconnect, so no growing wait builds up and
  // the first look after the unlocking may try at once.
  await context.clock.forward(60_000);
  trouble = {};
  await context.clock.forward(20_000);
  expect((await sessions.connection('anna')).phase).toBe('CONNECTED');
});

test('a scanned code becomes an account, a cancelled one stays cancelled', async () => {
  await sessions.beginQrLogin();
  const confirmed = {
    kind: 'confirmed',
    accountId: 'anna',
    accountName: 'Anna',
    steamId64: STEAM_ID,
  };
  expect(await sessions.pollQrLogin(HANDLE)).toEqual(confirmed);
  await sessions.cancelLogin(HANDLE);
  // The fake port would still confirm this handle, so the failure has to come from the cancelled
  // attempt itself.
  expect(await sessions.pollQrLogin(HANDLE)).toEqual({
    kind: 'failed',
    message: 'Login cancelled',
  });
  await expect(sessions.submitGuardCode(HANDLE, 'ABCDE')).rejects.toThrow('no longer active');
});

test('the persona is read into the account, and a missing one is noted', async () => {
  // Signed out, nothing is recorded and the answer is 0. Signed in with no persona found, an
  // incomplete observation is stored and its id returned.
  expect(await sessions.syncPersona('anna')).toBe(0);
  signedIn = true;
  const latest = () => context.database.latestObservation('anna', 'steam-persona');
  expect(await sessions.syncPersona('anna')).toBe(latest()?.id);
  expect(latest()).toMatchObject({ complete: 0, error: 'persona-missing' });

  const avatarHash = 'a'.repeat(40);
  context.ports.persona = {
    getPersonas: async () => [{ steamId64: STEAM_ID, personaName: 'Ann', avatarHash }],
  } satisfies PersonaPort;
  const observationId = await sessions.syncPersona('anna');
  expect(context.database.account('anna')).toMatchObject({
    persona_name: 'Ann',
    avatar_hash: avatarHash,
    persona_obs: observationId,
  });
});

test.each([
  [Buffer.from('ab'.repeat(20), 'hex'), 'ab'.repeat(20)],
  ['AB'.repeat(20), 'ab'.repeat(20)],
  [Buffer.alloc(20), 'fef49e7fa7e1997310d705b2a6158ff8dc1cdfeb'],
  ['a'.repeat(39), null],
  [null, null],
])('the picture %s is known as %s', (hash, known) => {
  expect(normaliseAvatarHash(hash)).toBe(known);
});

test('an engine that has just started tells a saved account from one without a sign-in', () => {
  const fresh = { gc, lastError: null, connecting: false, everConnected: false };
  // Both cases report the same signed-out status, so only the saved credential can decide the
  // phase.
  const signedOut = { ...fresh, steam: { kind: 'signed-out' } as const };
  expect(connectionPhase({ ...signedOut, hasSavedCredential: true })).toBe('SIGNED_OUT');
  expect(connectionPhase({ ...signedOut, hasSavedCredential: false })).toBe('EXPIRED');
});
