/*
 * Runs a whole Desk against a StandIn put at `window.trading`, so the calls the desk makes to the
 * engine are recorded and answered under the test's control. openDesk prepares the answers, starts
 * the desk and lets whatever answers at once settle. A test then moves the fake clock, sends
 * notices or calls the desk, and checks the commands in the order they were sent or the resulting
 * state. Times count from that start: the accounts arriving set off a poll each 10 s, and a
 * question of the poll is given up after 15 s, so the amounts by which the clock moves matter.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { RATION_SPENT, type RefreshStatus } from '#shared/answers/refresh.ts';
import { DEFAULT_SETTINGS } from '#shared/answers/settings.ts';
import { REST_MS } from '../lib/merged.ts';
import { formatClock } from '../lib/time/format.ts';
import { accountEntry, deskOf, holdings, steamConnection } from '../testing/fixtures.ts';
import { StandIn } from '../testing/stand-in.ts';
import { Outbox } from '../work/outbox.ts';
import { Desk } from './desk.ts';

beforeEach(() => vi.useFakeTimers());
// A desk has no stop of its own. Its poll ends here, as pending fake timers are dropped with the
// fake clock, and the next test puts its own shell in place of `window.trading`.
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/** A window over these accounts, once it has everything that answers at once. */
async function openDesk(accounts: string[], prepare?: (shell: StandIn) => void) {
  // The shell is prepared before the desk starts, since start() asks for settings, engine status
  // and accounts right away and an answer set later would come too late for them.
  const shell = new StandIn(deskOf(accounts.map((id) => accountEntry(id))));
  prepare?.(shell);
  vi.stubGlobal('window', { trading: shell });
  const desk = new Desk();
  desk.start();
  // start() returns before its three readings are done. Moving the clock by 0 lets their promises
  // settle without letting time pass, so an answer that a test has delayed is still outstanding
  // when openDesk returns.
  await vi.advanceTimersByTimeAsync(0);
  return { desk, shell };
}

const connectsOf = (shell: StandIn) => shell.sent('session.connect').map((sent) => sent.accountId);

/**
 * `running: true` stands for a connected account here: refreshNow counts the accounts that are not
 * running as not read.
 */
const READ: Omit<RefreshStatus, 'accountId'> = { tier: 'BACKGROUND', running: true, scopes: [] };

/**
 * Account b has no entry, so it shows what happens to an account the trader never set: it is
 * signed in, without a word about `cs2`.
 */
const LEAVE_A_ALONE = {
  ...DEFAULT_SETTINGS,
  accounts: { a: { signIn: false, cs2: true }, c: { signIn: true, cs2: false } },
};

test('saved sessions connect one after another, each as the trader wants it', async () => {
  const { desk, shell } = await openDesk(['a', 'b', 'c'], (prepared) => {
    prepared.answer({ 'settings.read': () => LEAVE_A_ALONE });
    prepared.delay('session.connect', 1000);
  });
  // The connection of b takes 1000 ms, so one millisecond before its end c must still be waiting
  // in the queue. The next millisecond ends b and starts c.
  await vi.advanceTimersByTimeAsync(999);
  expect(connectsOf(shell)).toEqual(['b']);
  expect([...desk.state.queued]).toEqual(['c']);
  await vi.advanceTimersByTimeAsync(1);
  // Strict equality also tells an absent key from one that is undefined, so the command for b must
  // not carry `cs2` at all, while the one for c says false.
  expect(shell.sent('session.connect')).toStrictEqual([
    { type: 'session.connect', accountId: 'b' },
    { type: 'session.connect', accountId: 'c', cs2: false },
  ]);
});

test('the account on screen is connected at once, and of the others first who has something to deliver', async () => {
  // Only c is delivering, so it overtakes a and b although it is third in the list. The refresh
  // status has to be answered before the first connection is sent for this order to come about.
  const { desk, shell } = await openDesk(['a', 'b', 'c', 'd'], (prepared) => {
    prepared.delay('session.connect', 1000);
    prepared.answer({
      'refresh.status': ({ accountIds }) =>
        accountIds.map((accountId) => ({ ...READ, accountId, isDelivering: accountId === 'c' })),
    });
  });
  expect(connectsOf(shell)).toEqual(['c']);
  // Choosing d does not wait for c, which is still under way: both commands are out before the
  // clock has moved. What is left then follows in list order, a before b.
  desk.choose('d');
  expect(connectsOf(shell)).toEqual(['c', 'd']);
  await vi.advanceTimersByTimeAsync(4000);
  expect(connectsOf(shell)).toEqual(['c', 'd', 'a', 'b']);
});

test('an account that is signed out before its turn is left alone', async () => {
  const { desk, shell } = await openDesk(['a', 'b'], (prepared) => {
    prepared.answer({
      'session.signOut': ({ accountId }) => steamConnection(accountId, { phase: 'SIGNED_OUT' }),
    });
    prepared.delay('session.connect', 1000);
  });
  // At this moment a is still connecting and b is only queued. The 5000 ms that follow are long
  // enough for its turn to have come, so the absence of a command shows that it left the queue.
  await desk.connections.signOut('b');
  await vi.advanceTimersByTimeAsync(5000);
  expect(connectsOf(shell)).toEqual(['a']);
});

test('an engine on another machine connects its accounts itself', async () => {
  const { shell } = await openDesk(['a'], (prepared) => {
    prepared.answer({ 'engine.status': () => ({ kind: 'remote' }) as never });
  });
  // Exactly one poll falls within these 10 s, and the one `refresh.status` is its question. No
  // other was asked to work out an order of connecting, and the scope on screen was not sent
  // either.
  await vi.advanceTimersByTimeAsync(10_000);
  expect(connectsOf(shell)).toEqual([]);
  expect(shell.sent('refresh.scope')).toEqual([]);
  expect(shell.sent('refresh.status')).toHaveLength(1);
});

test('a host that is first reached long after the start brings its accounts and pages', async () => {
  const notes = { id: 'notes', title: 'Notes', path: '/notes' };
  // The answer to `engine.status` reads this variable each time it is asked, so changing it later
  // changes what the desk hears next.
  let state = 'unreachable';
  const { desk, shell } = await openDesk(['a'], (prepared) => {
    // The list fails for the first 40 questions, which is enough for the desk to stop waiting and
    // call the engine gone.
    prepared.fail('accounts.list', 'Cannot reach the engine host: no route', 40);
    prepared.answer({
      'engine.status': () => ({ kind: 'remote', state }) as never,
      'engine.pages': () => [notes],
    });
  });
  await vi.advanceTimersByTimeAsync(60_000);
  expect(desk.state).toMatchObject({ accounts: [], hostPages: [], engine: { kind: 'gone' } });
  state = 'connected';
  // The notice carries no state; it only makes the desk ask for the engine status again. Because
  // that now says `connected` and the engine is no longer starting, the accounts are listed anew
  // and the host's pages are read.
  shell.notify('engine-host', 'engine-host');
  await vi.advanceTimersByTimeAsync(0);
  expect(desk.state).toMatchObject({
    accounts: [{ accountId: 'a' }],
    hostPages: [notes],
    engine: { kind: 'answering' },
    status: { message: 'Ready' },
  });
});

test('"Connect all" leaves alone what the trader does, and names every account that failed', async () => {
  const { desk, shell } = await openDesk(['a', 'b', 'c'], (prepared) => {
    prepared.answer({
      'settings.read': () => LEAVE_A_ALONE,
      'session.connect': ({ accountId }) => {
        // One account fails by a rejected command and the other by an answer that holds an error,
        // since both ways must end up in the same sentence.
        if (accountId === 'c') throw new Error('no answer');
        return steamConnection(accountId, { lastError: 'Steam is down.' });
      },
    });
  });
  // Opening the desk has already tried b and c. Dropping those commands leaves just the ones that
  // connectAll sends.
  shell.commands.length = 0;
  await desk.run('Connecting accounts', () => desk.connections.connectAll());
  expect(connectsOf(shell)).toEqual(['b', 'c']);
  expect(shell.sent('session.connect').map(({ asked }) => asked)).toEqual([true, false]);
  expect(desk.state.status).toEqual({
    tone: 'error',
    message: 'b: Steam is down. · c: the Engine Runtime did not answer',
  });

  // With a on screen the trader has turned to it, so it is connected despite `signIn: false`, and
  // b and c are not tried again. This call goes past desk.run, so the test has to take the
  // rejection itself.
  desk.choose('a');
  await desk.connections.connectAll().catch(() => {});
  expect(connectsOf(shell)).toEqual(['b', 'c', 'a']);
});

test('an account that is being connected is not asked to connect again', async () => {
  const { desk, shell } = await openDesk(['a'], (prepared) => {
    prepared.delay('session.connect', 60_000);
  });
  // The opening connection of a has 60 s to go and the clock stands still. If connectAll waited
  // for it instead of passing over it, this await would not return.
  await desk.run('Connecting accounts', () => desk.connections.connectAll());
  expect(connectsOf(shell)).toEqual(['a']);
  expect(desk.state.status.message).toBe('Connecting accounts: done');
});

test('a finished sign-in puts the new account on screen and connects it once', async () => {
  const { desk, shell } = await openDesk([]);
  // The new account must be in the list by the time signedIn reloads it. That reload also sweeps
  // for accounts to connect, which is why signedIn leaves the account out of the sweep first and
  // then connects it itself; otherwise two commands could go out.
  shell.answer(deskOf([accountEntry('new')]));
  await desk.signedIn({ accountId: 'new', accountName: 'new' });
  expect(desk.state).toMatchObject({ scope: 'new', signingIn: null });
  expect(desk.state.status.message).toBe('Connected as new');
  expect(connectsOf(shell)).toEqual(['new']);
});

test('the status line speaks of the account on screen, and of an error only while it lasts', async () => {
  const down = (accountId: string) =>
    steamConnection(accountId, { phase: 'DISCONNECTED', lastError: 'Steam is down.' });
  const { desk, shell } = await openDesk(['a', 'b'], (prepared) => {
    prepared.answer({
      'session.connect': ({ accountId }) => down(accountId),
      'session.status': ({ accountIds }) => accountIds.map(down),
    });
  });
  const message = () => desk.state.status.message;
  await desk.signedIn({ accountId: 'a', accountName: 'a' });
  // Showing all accounts still includes a, so its message stays. Turning to b makes it speak of
  // something not on screen, and the line falls back to `Ready`.
  desk.choose(null);
  expect(message()).toBe('Connected as a');
  desk.choose('b');
  expect(message()).toBe('Ready');

  await desk.run('Connecting accounts', () => desk.connections.connectAll());
  // One poll passes here and still reports the error, so the message has to survive it. The poll
  // after the changed answer brings connections without an error, which clears both the message
  // and the stored connect error.
  await vi.advanceTimersByTimeAsync(10_000);
  expect(message()).toBe('b: Steam is down.');
  shell.answer({
    'session.status': ({ accountIds }) => accountIds.map((id) => steamConnection(id)),
  });
  await vi.advanceTimersByTimeAsync(10_000);
  expect(message()).toBe('Ready');
  expect(desk.state.connectErrors.size).toBe(0);
});

test('a task that fails once another account is on screen says which it was', async () => {
  const { desk, shell } = await openDesk(['a', 'b'], (prepared) => {
    prepared.delay('session.signOut', 1000);
  });
  desk.choose('a');
  const task = desk.run('Signing out of a', () => desk.connections.signOut('a'));
  desk.choose('b');
  shell.answer({ 'session.signOut': () => Promise.reject(new Error('The disk is full.')) });
  await vi.advanceTimersByTimeAsync(1000);
  await task;
  // The label is put in front because b was on screen when the failure came. Had a still been
  // there, the message would be the bare sentence.
  expect(desk.state.status).toEqual({
    tone: 'error',
    message: 'Signing out of a: The disk is full.',
  });
});

test('the words of a running task outlast the account list', async () => {
  const { desk } = await openDesk(['a'], (prepared) => prepared.delay('accounts.list', 500));
  expect(desk.state.status.message).toBe('Waiting for the Engine Runtime to answer.');
  // The list answers at 500 ms and the task ends at 900 ms. At 600 ms the engine therefore already
  // counts as answering while the task is running, and the `Ready` that would follow must not push
  // its label aside.
  const task = desk.run('Refreshing now', () => new Promise((done) => setTimeout(done, 900)));
  await vi.advanceTimersByTimeAsync(600);
  expect(desk.state).toMatchObject({ engine: { kind: 'answering' }, busy: true });
  expect(desk.state.status.message).toBe('Refreshing now');
  await vi.advanceTimersByTimeAsync(300);
  await task;
  expect(desk.state).toMatchObject({
    busy: false,
    status: { tone: 'idle', message: 'Refreshing now: done' },
  });
});

test('a task whose figures cannot be read again afterwards has not gone well', async () => {
  const { desk, shell } = await openDesk(['a']);
  shell.fail('portfolio.read', 'The record is busy.');
  // The work itself succeeds, but run() reads the portfolio before it reports, and that failure
  // replaces `done`. The error then lasts until the holdings have been read again, whatever caused
  // that read.
  await desk.run('Signing out', async () => undefined);
  expect(desk.state.status).toEqual({ tone: 'error', message: 'The record is busy.' });
  shell.mend('portfolio.read');
  await desk.refreshPortfolio();
  expect(desk.state.status.message).toBe('Ready');
});

test('an engine that never answers is told of in its own words', async () => {
  const { desk } = await openDesk([], (prepared) => {
    prepared.fail('accounts.list', 'The engine is not running');
  });
  // The list is asked for repeatedly before the desk gives up, so the sentence is due only after
  // some time, and it is that of the failure itself.
  await vi.advanceTimersByTimeAsync(10_000);
  expect(desk.state.engine).toEqual({ kind: 'gone', sentence: 'The engine is not running' });
});

test('an engine that falls silent takes its connections along, until it answers again', async () => {
  const { desk, shell } = await openDesk(['a'], (prepared) => {
    prepared.answer({ 'session.status': () => [steamConnection('a')] });
  });
  shell.fail('session.status', 'The engine is not running');
  // A single failed poll is forgiven: at 10 s the connections stay. The second in a row, at 20 s,
  // drops them. Polling goes on while the engine is gone, which is how the answer at 30 s is
  // noticed.
  await vi.advanceTimersByTimeAsync(10_000);
  expect(desk.state).toMatchObject({ connections: [{ accountId: 'a' }], status: { tone: 'idle' } });
  await vi.advanceTimersByTimeAsync(10_000);
  expect(desk.state).toMatchObject({
    connections: [],
    engine: { kind: 'gone', sentence: 'The engine is not running' },
  });
  shell.mend('session.status');
  await vi.advanceTimersByTimeAsync(10_000);
  expect(desk.state).toMatchObject({
    connections: [{ accountId: 'a' }],
    engine: { kind: 'answering' },
  });
});

test('an engine that hangs is told of like one that is gone', async () => {
  const { desk, shell } = await openDesk(['a']);
  shell.answer({ 'session.status': () => new Promise(() => {}) });
  // The poll sent at 10 s is given up at 25 s, so at 20 s nothing is known yet. Unlike a failed
  // poll, one that times out is enough by itself to call the engine gone.
  await vi.advanceTimersByTimeAsync(20_000);
  expect(desk.state.engine.kind).toBe('answering');
  await vi.advanceTimersByTimeAsync(5000);
  expect(desk.state).toMatchObject({
    engine: { kind: 'gone', sentence: 'The Engine Runtime did not answer in time' },
  });
  shell.answer({ 'session.status': () => [steamConnection('a')] });
  // The clock reaches 35 s. The poll of 30 s is answered, and the one sent at 20 s times out at 35
  // s; that late timeout must not undo the newer answer, which is why the desk compares the count
  // of answers.
  await vi.advanceTimersByTimeAsync(10_000);
  expect(desk.state.engine.kind).toBe('answering');
});

test('an engine that is opened anew keeps its sentence on the status line, however long it takes', async () => {
  const { desk, shell } = await openDesk(['a']);
  const opening = 'Saving what can be read of your trading record.';
  shell.answer({
    'engine.status': () => ({ kind: 'local', desktopVersion: '', opening }),
    'session.status': () => new Promise(() => {}),
  });
  shell.notify('engine-host', 'engine-host');
  // Several polls time out during this minute. They are disregarded as long as the status has an
  // `opening`, so the engine is not called gone and its sentence stays.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(desk.state).toMatchObject({
    engine: { kind: 'answering' },
    status: { tone: 'busy', message: opening },
  });
  shell.answer({
    'engine.status': () => ({ kind: 'local', desktopVersion: '' }),
    'session.status': () => [steamConnection('a')],
  });
  shell.notify('engine-host', 'engine-host');
  // The poll sent at 60 s, while the engine was still being opened, times out at 75 s, within this
  // stretch. It began during the opening and so is disregarded even though the opening is over by
  // then.
  await vi.advanceTimersByTimeAsync(20_000);
  expect(desk.state).toMatchObject({
    engine: { kind: 'answering' },
    status: { tone: 'idle', message: 'Ready' },
  });
});

test('an engine that was started anew to save its record connects the accounts again', async () => {
  const { shell } = await openDesk(['a']);
  // Counts what the opening sweep sent, so that the checks below see only what the notices add.
  const asked = shell.sent('session.connect').length;
  const news = [{ title: 'A record was saved', text: 'All of it.' }];
  shell.answer({ 'engine.status': () => ({ kind: 'local', desktopVersion: '', news }) });
  shell.notify('engine-host', 'engine-host');
  await vi.advanceTimersByTimeAsync(1000);
  expect(shell.sent('session.connect')).toHaveLength(asked + 1);
  // The same single piece of news is read again. Accounts are swept anew only when the number of
  // news items grows, here from 0 to 1, so going from 1 to 1 sends nothing.
  shell.notify('engine-host', 'engine-host');
  await vi.advanceTimersByTimeAsync(1000);
  expect(shell.sent('session.connect')).toHaveLength(asked + 1);
});

test('an engine that has ended is told of at once', async () => {
  const held: RefreshStatus = {
    accountId: 'a',
    tier: 'ACTIVE',
    running: true,
    scopes: [],
    reason: 'steam-rests',
  };
  const { desk, shell } = await openDesk(['a'], (prepared) => {
    prepared.answer({
      'session.status': () => [steamConnection('a')],
      'refresh.status': () => [held],
    });
  });
  // The holds come with the poll and not with the start, so one poll has to pass before there is
  // something for the ending to clear.
  await vi.advanceTimersByTimeAsync(10_000);
  expect(desk.state.refreshHolds).toEqual([held]);
  shell.fail('session.status', 'Engine Runtime exited with code SIGKILL');
  // A local engine that was local before has the connections polled with the mark that it ended.
  // One failure then suffices, where an ordinary poll would need a second one 10 s later.
  shell.notify('engine-host', 'engine-host');
  await vi.advanceTimersByTimeAsync(0);
  expect(desk.state).toMatchObject({
    connections: [],
    refreshHolds: [],
    engine: { kind: 'gone', sentence: 'Engine Runtime exited with code SIGKILL' },
  });
});

test('an older answer never replaces a newer one', async () => {
  const { desk, shell } = await openDesk(['a']);
  const balance = (balanceCents: number) => [
    holdings('a', { wallet: { balanceCents, delayedBalanceCents: 0, observedAt: '' } }),
  ];
  // Only the next read is held up, so the second refresh overtakes the first. Turns are numbered
  // when a question is asked, and an account takes no answer from a lower turn than it has already
  // taken.
  shell.delay('portfolio.read', 500, 1);
  const older = desk.refreshPortfolio();
  shell.answer({ 'portfolio.read': () => balance(2) });
  await desk.refreshPortfolio();
  // The first answer comes last, and is as old as its question.
  shell.answer({ 'portfolio.read': () => balance(1) });
  await vi.advanceTimersByTimeAsync(500);
  await older;
  expect(desk.state.holdings[0]?.wallet?.balanceCents).toBe(2);
});

test('a poll that was under way does not undo what an account has just answered', async () => {
  const signedOut = steamConnection('a', { phase: 'SIGNED_OUT' });
  const { desk, shell } = await openDesk(['a', 'b']);
  shell.answer({ 'session.status': () => [steamConnection('a'), signedOut] });
  shell.delay('session.status', 500, 1);
  // The poll is asked at 10 s and answered 500 ms later. The sign-out is asked and answered in
  // between, so its answer is the newer one although it is not the last to come.
  await vi.advanceTimersByTimeAsync(10_000);
  shell.answer({ 'session.signOut': () => signedOut });
  await desk.connections.signOut('a');
  await vi.advanceTimersByTimeAsync(500);
  expect(desk.state.connections.find((row) => row.accountId === 'a')?.phase).toBe('SIGNED_OUT');
});

test('a burst of notices is followed by two reads at most, and a new name by a new list', async () => {
  const { shell } = await openDesk(['a']);
  // The reading done on opening has to be over, with its rest, or the burst would be merged into
  // it and the count would be off.
  await vi.advanceTimersByTimeAsync(REST_MS);
  shell.commands.length = 0;
  shell.delay('portfolio.read', 100);
  // The notices arrive faster than the 100 ms a read takes. One read serves the start of the burst
  // and one more serves what came during it. The notice for `market` names no listed account and
  // is ignored.
  for (let count = 0; count < 20; count += 1) shell.notify('a', 'gc-inventory');
  shell.notify('market', 'market');
  await vi.advanceTimersByTimeAsync(3 * REST_MS);
  expect(shell.sent('portfolio.read')).toHaveLength(2);
  expect(shell.sent('accounts.list')).toHaveLength(0);
  shell.notify('a', 'steam-persona');
  await vi.advanceTimersByTimeAsync(0);
  expect(shell.sent('accounts.list')).toHaveLength(1);
});

test('a notice has its account read, and those that could not be read before', async () => {
  const money = (balanceCents: number) => ({
    balanceCents,
    delayedBalanceCents: 0,
    observedAt: '',
  });
  let cents = 1;
  const { desk, shell } = await openDesk(['a', 'b', 'c'], (prepared) =>
    prepared.answer({
      'portfolio.read': ({ accountIds }) =>
        accountIds.map((id) => holdings(id, { wallet: money(cents) })),
    }),
  );
  const shown = () => desk.store.read().holdings.map(({ wallet }) => wallet?.balanceCents);
  cents = 2;
  // Only one read fails. It was for b, which is put back among the changed accounts, so the later
  // notice about c has both read while a keeps its old figure of 1.
  shell.fail('portfolio.read', 'The record is busy.', 1);
  shell.notify('b', 'steam-wallet');
  await vi.advanceTimersByTimeAsync(REST_MS);
  expect(shown()).toEqual([1, 1, 1]);
  shell.notify('c', 'gc-inventory');
  await vi.advanceTimersByTimeAsync(REST_MS);
  expect(shown()).toEqual([1, 2, 2]);
  // Venues are asked alongside the portfolio, so the failed read of b shows up here too: three
  // questions on opening, one for the failed attempt, two for the repeat.
  expect(shell.sent('marketplace.status').map(({ accountId }) => accountId)).toEqual([
    ...'abc',
    'b',
    ...'bc',
  ]);
});

test('"Refresh" says when there was nothing to read', async () => {
  const { desk, shell } = await openDesk(['a']);
  await desk.run('Refreshing now', () => desk.refreshNow());
  expect(desk.state.status.message).toBe(
    'Nothing new to read. Everything is current or still loading.',
  );
  shell.answer({ 'refresh.now': () => ({ a: ['gc-inventory'] }) });
  await desk.run('Refreshing now', () => desk.refreshNow());
  expect(desk.state.status.message).toBe('Refreshing now: done');

  // Nothing is read as in the first case, but now no account is running, and that is the better
  // explanation. With several accounts it is given only when not one of them runs.
  shell.answer({
    'refresh.now': () => ({}),
    'refresh.status': () => [{ accountId: 'a', tier: 'ACTIVE', running: false, scopes: [] }],
  });
  await desk.run('Refreshing now', () => desk.refreshNow());
  expect(desk.state.status.message).toBe('Not connected: nothing was read.');
});

test('"Refresh all" names the accounts that were not read', async () => {
  const { desk, shell } = await openDesk(['a', 'b', 'c']);
  shell.answer({
    'refresh.now': () => ({ a: ['gc-inventory'] }),
    'refresh.status': () =>
      ['a', 'b', 'c'].map((accountId) => ({
        accountId,
        tier: 'ACTIVE',
        running: accountId === 'a',
        scopes: [],
      })),
  });
  // No account is chosen, so the refresh covers the whole list. Something was read for a, which
  // makes this a success with a remark about b and c.
  await desk.run('Refreshing now', () => desk.refreshNow());
  expect(desk.state.status.message).toBe('Refreshed. Not connected, so not read: b, c');
});

test('"Refresh" names what no venue answered about, and does not call that done', async () => {
  const { desk, shell } = await openDesk(['a']);
  // A scope without `failed` counts as answered, so `gc-inventory` below stays out of the message.
  const scope = (surface: string, failed?: string) => ({
    ref: { surface, scope: { kind: 'account' as const } },
    since: '',
    needs: 0,
    state: 'idle' as const,
    failed,
  });
  const scopes = [
    scope('gc-inventory'),
    scope('steam-market', 'HTTP 502'),
    scope('steam-wallet', 'HTTP 502'),
    scope('csfloat-stall', 'csfloat-timeout'),
    {
      ...scope('csfloat-inventory', 'CSFloat inventory unavailable'),
      reason: RATION_SPENT,
      until: '2026-03-01T14:30:00.000Z',
    },
  ];
  shell.answer({
    'refresh.now': () => ({ a: ['gc-inventory'] }),
    'refresh.status': () => [{ accountId: 'a', tier: 'ACTIVE', running: true, scopes }],
  });
  await desk.run('Refreshing now', () => desk.refreshNow());
  // Surfaces are grouped by venue and the raw failures, such as `HTTP 502`, are left out. The time
  // goes through formatClock here too, so the expectation holds in any time zone.
  expect(desk.state.status).toEqual({
    tone: 'error',
    message:
      'Refreshed, but Steam did not answer about: listings, the wallet; CSFloat did not answer about: CSFloat listings; ' +
      `the CSFloat inventory can be read again at ${formatClock('2026-03-01T14:30:00.000Z')} (daily read limit spent)`,
  });
});

test('a route picks its section, its tab and its account; one to nowhere changes nothing', async () => {
  const { desk, shell } = await openDesk(['a', 'b']);
  desk.navigate({ section: 'trades', tab: 'ledger', accountId: 'b' });
  expect(desk.state).toMatchObject({ section: 'trades', recordTab: 'ledger', scope: 'b' });
  expect(shell.sent('refresh.scope').at(-1)?.accountIds).toEqual(['b']);
  const before = desk.state;
  desk.navigate({ section: 'nowhere' as never, tab: 'orders', accountId: 'a' });
  // Being the same object shows that nothing was written at all: the tab and the account in the
  // route are valid, but are not applied once the section is unknown.
  expect(desk.state).toBe(before);
});

test('an account is removed only once the outbox has sent all that it held', async () => {
  const reload = vi.fn();
  // clearAccount ends by loading the window anew, so the test needs a `location` that only notes
  // the call.
  vi.stubGlobal('location', { reload });
  const { desk, shell } = await openDesk(['a', 'b']);
  shell.answer({
    'accounts.remove': ({ accountId }) => ({ ok: true, accountId, mode: 'remove', rows: 1 }),
  });
  const outbox = new Outbox(async () => {});
  const slowly = () => new Promise((resolve) => setTimeout(resolve, 1000));
  // The entries are sent one after another: 1000 ms, a refusal at once, then 1000 ms. The outbox
  // is drained at 2000 ms, and the refused entry does not hold up the removal.
  for (const send of [slowly, () => Promise.reject(new Error('Refused.')), slowly]) {
    outbox.enqueue({ kind: 'LIST', items: [], send });
  }
  // Not awaited, because it waits for the outbox and the clock moves only below.
  void desk.clearAccount({ accountId: 'a', mode: 'remove' }, outbox);
  await vi.advanceTimersByTimeAsync(1999);
  expect(shell.sent('accounts.remove')).toEqual([]);
  await vi.advanceTimersByTimeAsync(1);
  expect(shell.sent('accounts.remove')).toHaveLength(1);
  expect(reload).toHaveBeenCalledOnce();
});

test('a desk at rest is drawn once a minute, though it is polled and looked at more often', async () => {
  // Each read reports a new time of looking and nothing else new, which is the kind of change that
  // should not cause a drawing of its own.
  const seen = () => ({ observedAt: new Date().toISOString(), settled: true });
  const { desk, shell } = await openDesk(['a'], (prepared) =>
    prepared.answer({ 'portfolio.read': () => [holdings('a', { market: seen() })] }),
  );
  await vi.advanceTimersByTimeAsync(60_000);
  shell.commands.length = 0;
  let drawn = 0;
  desk.store.subscribe(() => {
    drawn += 1;
  });
  for (let look = 0; look < 9; look += 1) {
    await vi.advanceTimersByTimeAsync(20_000);
    shell.notify('a', 'steam-market');
  }
  const last = seen().observedAt;
  await vi.advanceTimersByTimeAsync(0);
  // The loop covers 180 s, which gives 18 polls, and each of the 9 notices reads the connections
  // once more. Against these 27 readings there are 3 drawings, one for each minute.
  expect(shell.sent('session.status')).toHaveLength(18 + 9);
  expect(drawn).toBe(3);
  await vi.advanceTimersByTimeAsync(60_000);
  // The last look came without a drawing of its own. It still has to appear within the next
  // minute, though no further notice arrives.
  expect(desk.store.read().holdings[0]?.market.observedAt).toBe(last);
  // An error is more than a newer time of looking, so it is in the state with the very next poll.
  shell.answer({ 'session.status': () => [steamConnection('a', { lastError: 'Steam is down.' })] });
  await vi.advanceTimersByTimeAsync(10_000);
  expect(desk.state.connections).toMatchObject([{ lastError: 'Steam is down.' }]);
});
