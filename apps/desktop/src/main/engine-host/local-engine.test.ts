/*
 * Runs LocalEngine against real child processes, each playing an engine from a short script that
 * the test supplies. The script answers over the process channel and can append lines to a log
 * file in a temporary folder, while the test watches returned promises, notices, status and
 * console calls. Order matters throughout: start() registers the process at once, so calls may be
 * made before it reports ready. Engines are collected in a shared array and stopped after each
 * test, before their folder is removed.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { isRecordOwned } from '#sandbox/desk/open-desk.ts';
import type { ChangeNotification } from '#shared/notices.ts';
import { patiently } from '#shared/testing.ts';
import { LocalEngine, type LocalEngineOptions } from './local-engine.ts';

const noCommand = { type: 'accounts.list' } as const;

let userData: string;
let quitting: boolean;
let notices: ChangeNotification[];
/**
 * Filled by engineThat and emptied after each test, so no child process outlives the test that
 * started it.
 */
const engines: LocalEngine[] = [];

beforeEach(() => {
  userData = mkdtempSync(join(tmpdir(), 'kestrova-engine-'));
  quitting = false;
  notices = [];
  // The spies keep the output quiet and also record it, which the tests about failures rely on for
  // their assertions.
  for (const method of ['info', 'warn', 'error'] as const) {
    vi.spyOn(console, method).mockImplementation(() => {});
  }
});

afterEach(async () => {
  // The splice empties the list as it hands the engines over. Stopping comes first because a
  // running process still uses the folder, and the console stays muted until both are done. An
  // engine that has already ended returns from stop() at once.
  for (const engine of engines.splice(0)) await engine.stop();
  rmSync(userData, { recursive: true });
  vi.restoreAllMocks();
});

/**
 * A shell's engine whose process runs this script. In it, `post` sends a message and `on` names
 * what to do with one; it ends when told to, unless it says otherwise.
 */
function engineThat(script: string, options: Partial<LocalEngineOptions> = {}): LocalEngine {
  const entry = join(userData, 'engine.mjs');
  // The engine receives the record's path as argv[2] and a switch, if there is one, as argv[3]. So
  // `purge` is undefined on a plain start and holds the whole switch otherwise, including
  // --rescue. JSON.stringify turns a path into a valid string literal, even with Windows
  // backslashes in it.
  writeFileSync(
    entry,
    `
    import { appendFileSync } from 'node:fs';
    const log = (text) => appendFileSync(${JSON.stringify(join(userData, 'log'))}, text + '\\n');
    const post = (message) => process.send(message);
    const on = { shutdown: () => process.exit(0) };
    process.on('message', (message) => on[message.kind]?.(message));
    const purge = process.argv[3];
    ${script}
    `,
  );
  const engine = new LocalEngine({
    userData,
    entry,
    vault: {
      // Only the key 'kept' has a value, and storing always fails, so one vault covers a found
      // secret, an absent one and an error.
      get: async (key) => (key === 'kept' ? 'secret' : null),
      set: async () => {
        throw new Error('The keyring is locked.');
      },
      delete: async () => {},
    },
    checkout: async () => ({ kind: 'closed' }),
    onNotice: (notice) => notices.push(notice),
    onReady: () => {},
    onStatus: () => {},
    // Read anew at each call, so a test can begin a quit halfway through an operation by setting
    // the variable.
    isQuitting: () => quitting,
    ...options,
  });
  engines.push(engine);
  return engine;
}

/**
 * The file exists only after the script has logged something; before that the read throws.
 * Trimming drops the last newline, which would otherwise give an empty final entry.
 */
const logged = () => readFileSync(join(userData, 'log'), 'utf8').trim().split('\n');

test('answers reach their callers in any order, with null and nothing kept apart', async () => {
  const engine = engineThat(`
    const asked = [];
    on.request = ({ id }) => {
      asked.push(id);
      if (asked.length < 5) return;
      post({ kind: 'response', id: asked[4], ok: true, text: '{"passed":"on"}' });
      post({ kind: 'response', id: 99, ok: true, text: '"for nobody"' });
      post({ kind: 'response', id: asked[3], ok: false, error: 'No such item.' });
      post({ kind: 'response', id: asked[2], ok: true });
      post({ kind: 'response', id: asked[1], ok: true, text: 'null' });
      post({ kind: 'response', id: asked[0], ok: true, text: '{"gone":null}' });
    };
    post({ kind: 'ready' });
  `);
  const starting = engine.start();
  // The ids count up from 1 in each LocalEngine, so asked[0] belongs to the first call and 99 to
  // none. The script answers last to first; an answer without text gives undefined, whereas the
  // text 'null' is parsed to null.
  const calls = [1, 2, 3, 4, 5].map(() => engine.invoke(noCommand));
  expect(await Promise.allSettled(calls)).toEqual([
    { status: 'fulfilled', value: { gone: null } },
    { status: 'fulfilled', value: null },
    { status: 'fulfilled', value: undefined },
    { status: 'rejected', reason: new Error('No such item.') },
    { status: 'fulfilled', value: { passed: 'on' } },
  ]);
  await starting;
});

test('a request of the shell for Steam waits for its turn, and for no engine that has ended', async () => {
  const engine = engineThat(`
    on['steam-turn'] = ({ id, urgency }) => {
      log(urgency);
      if (urgency === 'shown') post({ kind: 'response', id, ok: true, text: 'true' });
      else process.exit(7);
    };
    setTimeout(() => { log('ready'); post({ kind: 'ready' }); }, 100);
  `);
  // Nothing runs yet, so the post fails inside steamTurn, which swallows the error and lets the
  // shell go ahead.
  await engine.steamTurn('shown');
  // The script may exit with code 7 before its 100 ms timer reports ready. The start then rejects,
  // and without this catch that would be an unhandled rejection.
  void engine.start().catch(() => {});
  await engine.steamTurn('shown');
  // The process exits instead of answering. Its end rejects the pending request, and steamTurn
  // takes that as permission too.
  await engine.steamTurn('unasked');
  // Whether 'ready' was logged before the exit depends on timing, so it is left out of the
  // comparison.
  expect(logged().filter((line) => line !== 'ready')).toEqual(['shown', 'unasked']);
  expect(engine.running).toBe(false);
  await engine.steamTurn('unasked');
});

test('open work that has not changed is the same object, and is not sent again', async () => {
  const engine = engineThat(`
    let sent = 0;
    on.request = ({ id, command, known }) => {
      const digest = command.accountIds.join() + (sent < 3 ? '' : ' moved');
      const text = known === digest ? undefined : JSON.stringify({ rows: [sent++] });
      post({ kind: 'response', id, ok: true, text, digest });
    };
    post({ kind: 'ready' });
  `);
  await engine.start();
  const ask = (accountId: string) => engine.invoke({ type: 'work.open', accountIds: [accountId] });
  const first = await ask('anna');
  expect(first).toEqual({ rows: [0] });
  // The digest 'anna' is sent along and matches, so no text comes back and the earlier object is
  // returned. A comparison by content would not prove this.
  expect(await ask('anna')).toBe(first);
  expect(await ask('ben')).toEqual({ rows: [1] });
  // Only the last question is remembered. Asking about ben replaced anna's entry, so no digest is
  // sent and the full answer comes again, as row 2.
  expect(await ask('anna')).toEqual({ rows: [2] });
  // Three answers have now been sent, so the digest becomes 'anna moved'. It differs from the
  // known 'anna', and fresh rows replace the remembered ones.
  expect(await ask('anna')).toEqual({ rows: [3] });
});

test('the engine gets its secrets, and hears why a secret could not be stored', async () => {
  // The script reports ready only after logging the checkout answer, so waiting for the start also
  // waits for that line.
  const engine = engineThat(`
    on['vault-response'] = (answer) => log(JSON.stringify(answer));
    on['checkout-response'] = (answer) => { log(JSON.stringify(answer)); post({ kind: 'ready' }); };
    post({ kind: 'vault-request', id: 1, operation: 'get', key: 'kept' });
    post({ kind: 'vault-request', id: 2, operation: 'get', key: 'other' });
    post({ kind: 'vault-request', id: 3, operation: 'set', key: 'kept', value: 'new' });
    post({ kind: 'vault-request', id: 4, operation: 'read', key: 'kept' });
    post({ kind: 'changed', accountId: 'anna', surfaces: ['gc-inventory'], at: 'noon', rows: [1] });
    setTimeout(() => post({ kind: 'checkout-request', id: 9, accountId: 'a', txnId: '5', url: 'u' }), 50);
  `);
  await engine.start();
  const answers = logged().map((line) => JSON.parse(line));
  // Replies are sent as their work finishes, which need not be the order of the requests, so they
  // are sorted by id.
  expect(answers.sort((a, b) => a.id - b.id)).toEqual([
    { kind: 'vault-response', id: 1, ok: true, value: 'secret' },
    { kind: 'vault-response', id: 2, ok: true, value: null },
    { kind: 'vault-response', id: 3, ok: false, error: 'The keyring is locked.' },
    { kind: 'vault-response', id: 4, ok: false, error: 'Unknown vault operation' },
    { kind: 'checkout-response', id: 9, ok: true, outcome: { kind: 'closed' } },
  ]);
  // The extra `rows` field is gone because the shell copies only the named fields of a change into
  // its notice.
  expect(notices).toEqual([
    { kind: 'changed', accountId: 'anna', surfaces: ['gc-inventory'], at: 'noon' },
  ]);
});

test.each([
  ['refuses the record', `post({ kind: 'fatal', reason: 'Too new.' })`, 'Too new.'],
  ['cannot start', 'process.exit(3)', 'Engine Runtime failed to start with code 3'],
  [
    'crashes while it serves',
    // On Windows a process that exits takes along what it has only begun to say.
    `const told = new Promise((end) => process.send({ kind: 'ready' }, end));
     on.request = () => told.then(() => process.exit(7));`,
    'Engine Runtime exited with code 7',
  ],
])('an engine that %s tells every caller why, also later ones', async (_what, script, reason) => {
  const onStatus = vi.fn();
  const engine = engineThat(script, { onStatus });
  const starting = engine.start();
  await expect(engine.invoke(noCommand)).rejects.toThrow(reason);
  // Checks the reason only where the start fails. In the crash case the engine was ready first, so
  // the start has already succeeded.
  await starting.catch((error: Error) => expect(error.message).toBe(reason));
  expect(engine.running).toBe(false);
  // No process is left by now; the reason comes from the failure that LocalEngine remembers until
  // the next start.
  await expect(engine.invoke(noCommand)).rejects.toThrow(reason);
  // The match is against one whole argument of the last call. A refusal is logged with its reason
  // as the second argument, the other endings as a single text.
  expect(vi.mocked(console.error).mock.lastCall).toContain(reason);
  expect(onStatus).toHaveBeenCalledOnce();
});

test('what an engine prints as it breaks down is logged without its secrets', async () => {
  const engine = engineThat(`console.error("{ Cookie: 'sessionid=abc' }"); process.exit(1);`);
  await expect(engine.start()).rejects.toThrow('code 1');
  // Printed output can arrive after the exit has been reported, hence the wait.
  await vi.waitFor(
    () => expect(console.error).toHaveBeenCalledWith('Engine Runtime:', '{ Cookie: …'),
    patiently,
  );
});

test('an engine that does not stop is killed, and its lock goes with it', async () => {
  const engine = engineThat(`
    const { createRequire } = await import('node:module');
    const Database = createRequire(${JSON.stringify(import.meta.filename)})('better-sqlite3');
    const lock = new Database(process.argv[2] + '.runtime.lock').exec('BEGIN EXCLUSIVE');
    // Node.js would let go of a lock that nobody names any more.
    on.shutdown = () => lock;
    post({ kind: 'ready' });
  `);
  await engine.start();
  expect(isRecordOwned(userData)).toBe(true);
  const call = engine.invoke(noCommand);
  // The call is rejected during the stop, before the expectation below listens to it. This handler
  // keeps that from counting as unhandled.
  call.catch(() => {});
  const begun = performance.now();
  // Counts no time for which the computer held this process up.
  let tenths = 0;
  const beat = setInterval(() => {
    tenths += 1;
  }, 100);
  // Both calls share one stop, so the process is asked to end once and both wait for the same
  // result.
  await Promise.all([engine.stop(), engine.stop()]);
  clearInterval(beat);
  // The grace period is 2000 ms; the bound sits slightly lower to allow for timer rounding.
  expect(performance.now() - begun).toBeGreaterThan(1900);
  // The grace period takes about 20 beats. If the kill had no effect, a second wait of 2000 ms
  // would bring the count to about 40.
  expect(tenths).toBeLessThan(35);
  await expect(call).rejects.toThrow('Engine Runtime restarted');
  expect(isRecordOwned(userData)).toBe(false);
});

/**
 * Answers every command in the same shape and logs which kind of process got it. A null refusal
 * lets the clearing go on; only a string stops it.
 */
const clearsAccounts = `
  on.request = ({ id, command }) => {
    log((purge ?? 'plain') + ' ' + command.type);
    const refusal = JSON.parse(command.json).accountId === 'busy' ? 'A transfer is still in progress.' : null;
    post({ kind: 'response', id, ok: true, text: JSON.stringify({ refusal }) });
  };
`;

test('clearing an account restarts the engine once and holds every other call', async () => {
  const engine = engineThat(`${clearsAccounts}
    on.shutdown = () => { log('stops'); setTimeout(() => process.exit(0), 100); };
    const cleared = { ok: true, accountId: 'anna', mode: 'remove', rows: 12 };
    post(purge ? { kind: 'ready', purge: cleared } : { kind: 'ready' });
  `);
  await engine.start();
  const clearing = engine.restartWithPurge({ accountId: 'anna', mode: 'remove' });
  // The first call marks the engine as being replaced before it waits for anything, so the second
  // is turned away even though the question to the engine is still open.
  await expect(engine.restartWithPurge({ accountId: 'bert', mode: 'reset' })).rejects.toThrow(
    'Another account is being removed or reset. Try again in a moment.',
  );
  // New calls are held before the old process is told to stop, so once 'stops' is logged the hold
  // is in force. The 100 ms before the exit leave time to look at it.
  await vi.waitFor(() => expect(logged()).toContain('stops'), patiently);
  expect(engine.status.opening).toBe('Clearing an account, while the others wait');
  const call = engine.invoke(noCommand);
  expect(await clearing).toEqual({ ok: true, accountId: 'anna', mode: 'remove', rows: 12 });
  await call;
  expect(engine.status.opening).toBeUndefined();
  // The held call appears under the purge switch, which shows that it reached the new process and
  // not the one that was stopping.
  expect(logged()).toEqual([
    'plain accounts.clearable',
    'stops',
    '--purge=remove:anna accounts.list',
  ]);
});

test('a refused clearing leaves the engine alone', async () => {
  const engine = engineThat(`${clearsAccounts} post({ kind: 'ready' });`);
  await engine.start();
  await expect(engine.restartWithPurge({ accountId: 'busy', mode: 'reset' })).rejects.toThrow(
    'A transfer is still in progress.',
  );
  await engine.invoke(noCommand);
  // Had the engine been restarted to clear the account, the second line would begin with the purge
  // switch.
  expect(logged()).toEqual(['plain accounts.clearable', 'plain accounts.list']);
});

test('an engine that cannot start to clear an account comes back without clearing', async () => {
  const engine = engineThat(`${clearsAccounts}
    if (purge) process.exit(4);
    post({ kind: 'ready' });
  `);
  await engine.start();
  await expect(engine.restartWithPurge({ accountId: 'anna', mode: 'reset' })).rejects.toThrow(
    'Engine Runtime failed to start with code 4',
  );
  // The clearing rejects only after the plain start has been waited for, so this call finds an
  // engine that serves, and the failure of the purge start is forgotten.
  await engine.invoke(noCommand);
});

test('a quit in the middle of a clearing starts no engine again', async () => {
  const engine = engineThat(`${clearsAccounts} post({ kind: 'ready' });`);
  await engine.start();
  const clearing = engine.restartWithPurge({ accountId: 'anna', mode: 'reset' });
  // Set before the engine's answer can be handled. The clearing still stops the process, then sees
  // the quit and throws before any new start.
  quitting = true;
  await expect(clearing).rejects.toThrow('Kestrova is closing.');
  expect(engine.running).toBe(false);
});

test('an engine that finds its record damaged is started anew to save it, and once is enough', async () => {
  const engine = engineThat(`
    log(purge ?? 'plain');
    on.request = ({ id }) => {
      post({ kind: 'damaged' });
      if (purge) post({ kind: 'response', id, ok: true, text: '"saved"' });
    };
    if (purge) post({ kind: 'record-news', title: 'Damaged', text: 'All was saved.' });
    post({ kind: 'ready' });
  `);
  await engine.start();
  await expect(engine.invoke(noCommand)).rejects.toThrow('Engine Runtime restarted');
  // The rescue holds the same mark as a clearing, so a purge is refused with the rescue's own
  // sentence and does not wait.
  await expect(engine.restartWithPurge({ accountId: 'anna', mode: 'reset' })).rejects.toThrow(
    'A part of your trading record was damaged, and what can be read is being saved. Try again in a moment.',
  );
  // Waits until the rescued engine serves. That engine reports damage again, but a rescue took
  // place less than ten minutes ago, so it is left running and its answer arrives.
  expect(await engine.invoke(noCommand)).toBe('saved');
  expect(await engine.invoke(noCommand)).toBe('saved');
  expect(logged()).toEqual(['plain', '--rescue']);
  expect(engine.status.news).toEqual([{ title: 'Damaged', text: 'All was saved.' }]);
});
