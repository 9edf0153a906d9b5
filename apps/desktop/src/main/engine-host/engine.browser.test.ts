import { type ChildProcess, fork, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import SqliteDatabase from 'better-sqlite3';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { isRecordOwned } from '#sandbox/desk/open-desk.ts';
import { patiently } from '#shared/testing.ts';
import { LocalEngine } from './local-engine.ts';

const entry = resolve('dist/engine-runtime.js');

const RECORD = 'trading.sqlite';
/** The record, and the empty file by which it is locked. */
const FILES = [RECORD, `${RECORD}.runtime.lock`];

let userData: string;
let record: string;
/** The vault's keys; what they hold does not matter here. */
let secrets: Set<string>;
const engines: LocalEngine[] = [];
const processes: ChildProcess[] = [];

beforeEach(() => {
  userData = mkdtempSync(join(tmpdir(), 'kestrova-engine-'));
  record = join(userData, RECORD);
  secrets = new Set(['steam-refresh-token:anna']);
  for (const method of ['info', 'warn', 'error'] as const) {
    vi.spyOn(console, method).mockImplementation(() => {});
  }
});

afterEach(async () => {
  for (const engine of engines.splice(0)) await engine.stop();
  for (const running of processes.splice(0)) running.kill('SIGKILL');
  rmSync(userData, { recursive: true });
  vi.restoreAllMocks();
});

function localEngine(program = entry): LocalEngine {
  const engine = new LocalEngine({
    userData,
    entry: program,
    vault: {
      get: async (key) => (secrets.has(key) ? 'secret' : null),
      set: async () => {},
      delete: async (key) => void secrets.delete(key),
    },
    checkout: async () => ({ kind: 'closed' }),
    onNotice: () => {},
    onReady: () => {},
    onStatus: () => {},
    isQuitting: () => false,
  });
  engines.push(engine);
  return engine;
}

/** Runs the engine under a parent of its own, and answers how it ended. */
async function engineAlone(...args: string[]): Promise<{ code: number | null; errors: string }> {
  const child = fork(entry, args, { execArgv: [], stdio: ['ignore', 'ignore', 'pipe', 'ipc'] });
  processes.push(child);
  let errors = '';
  child.stderr?.on('data', (text) => {
    errors += text;
  });
  const code = await new Promise<number | null>((ended) => child.once('close', ended));
  return { code, errors };
}

const addAnna = {
  type: 'accounts.add',
  accountId: 'Anna',
  steamId64: '76561198000000001',
  accountName: 'Anna',
} as const;

test('what is asked while the engine starts is answered once it serves, in order', async () => {
  const engine = localEngine();
  const starting = engine.start();
  const unknown = engine.invoke({ type: 'no.such' } as never);
  const added = engine.invoke(addAnna);
  const listed = engine.invoke({ type: 'accounts.list' });
  await expect(unknown).rejects.toThrow('The Engine Runtime has no handler for "no.such"');
  expect(await added).toEqual({ accountId: 'anna' });
  expect(await listed).toEqual([
    {
      id: 'anna',
      accountName: 'Anna',
      steamId64: '76561198000000001',
      hasSession: true,
      avatarRef: null,
      personaName: null,
    },
  ]);
  await starting;
  expect(isRecordOwned(userData)).toBe(true);
  await engine.stop();
  expect(isRecordOwned(userData)).toBe(false);
  // The record is closed whole: nothing is left in a write-ahead log.
  expect(readdirSync(userData)).toEqual([...FILES, `${RECORD}.starts`]);
});

test('an account that is removed takes its sign-in with it', async () => {
  const engine = localEngine();
  await engine.start();
  await engine.invoke(addAnna);
  const reset = await engine.restartWithPurge({ accountId: 'anna', mode: 'reset' });
  expect(reset).toEqual({ ok: true, accountId: 'anna', mode: 'reset', rows: 0 });
  expect(secrets.size).toBe(1);
  const removed = await engine.restartWithPurge({ accountId: 'anna', mode: 'remove' });
  expect(removed).toEqual({ ok: true, accountId: 'anna', mode: 'remove', rows: 1 });
  expect(secrets.size).toBe(0);
  expect(await engine.invoke({ type: 'accounts.list' })).toEqual([]);
});

test('an engine waits for the one before it to let go of the record, and loses no call', async () => {
  const before = fork(entry, [record], {
    execArgv: [],
    stdio: ['ignore', 'ignore', 'pipe', 'ipc'],
  });
  processes.push(before);
  await once(before, 'message');
  const engine = localEngine();
  const starting = engine.start();
  const listed = engine.invoke({ type: 'accounts.list' });
  setTimeout(() => before.disconnect(), 500);
  expect(await listed).toEqual([]);
  await starting;
});

test('a second engine leaves the record and its first engine alone', async () => {
  const engine = localEngine();
  await engine.start();
  const second = await engineAlone(record);
  expect(second.code).not.toBe(0);
  expect(second.errors).toContain(`Another Engine Runtime owns ${record}.runtime.lock`);
  expect(isRecordOwned(userData)).toBe(true);
  expect(await engine.invoke({ type: 'accounts.list' })).toEqual([]);
});

test('a promise that nobody kept is logged without its secrets, and the engine goes on', async () => {
  const program = join(userData, 'careless.mjs');
  writeFileSync(
    program,
    `import ${JSON.stringify(pathToFileURL(entry).href)};
    Promise.reject(new Error('Forgotten: steamLoginSecure=abc'));`,
  );
  const engine = localEngine(program);
  await engine.start();
  await vi.waitFor(
    () =>
      expect(console.error).toHaveBeenCalledWith(
        'Engine Runtime:',
        'Unhandled rejection: Error: Forgotten: steamLoginSecure=…',
      ),
    patiently,
  );
  expect(await engine.invoke({ type: 'accounts.list' })).toEqual([]);
});

test('an engine that is not told which record to open makes no file', async () => {
  const { code, errors } = await engineAlone();
  expect(code).not.toBe(0);
  expect(errors).toContain('Missing Engine Runtime database path');
  expect(readdirSync(userData)).toEqual([]);
});

test('a record of a newer desk is refused by name and left alone', async () => {
  const newer = new SqliteDatabase(record);
  newer.exec('CREATE TABLE schema_migration (version INTEGER PRIMARY KEY, applied_at TEXT)');
  newer.exec(`INSERT INTO schema_migration VALUES (1000, 'tomorrow')`);
  newer.close();
  const before = readFileSync(record);
  const engine = localEngine();
  await expect(engine.start()).rejects.toThrow('written by a newer version of Kestrova');
  await expect(engine.invoke({ type: 'accounts.list' })).rejects.toThrow('record version 1000');
  expect(readdirSync(userData)).toEqual(FILES);
  expect(readFileSync(record).equals(before)).toBe(true);
});

test('a record in which nothing can be read is refused with what helps, and left alone', async () => {
  const rubbish = 'rubbish '.repeat(500);
  writeFileSync(record, rubbish);
  const engine = localEngine();
  const cause = `The trading record ${record} cannot be opened: Nothing in it can be read any more`;
  await expect(engine.start()).rejects.toThrow(cause);
  await expect(engine.invoke({ type: 'accounts.list' })).rejects.toThrow(cause);
  expect(engine.status.isRecordShut).toBe(true);
  expect(readFileSync(record, 'utf8')).toBe(rubbish);
  expect(readdirSync(userData)).toEqual(FILES);
});

test('a record with a spoilt page opens with all that it held, and its trader hears of it', async () => {
  const first = localEngine();
  await first.start();
  await first.invoke(addAnna);
  await first.stop();
  const raw = new SqliteDatabase(record);
  const page = raw
    .prepare("SELECT rootpage FROM sqlite_schema WHERE name = 'account_name_unique'")
    .pluck()
    .get() as number;
  raw.close();
  const bytes = readFileSync(record);
  writeFileSync(record, bytes.fill(0xa5, (page - 1) * 4096, page * 4096));

  const engine = localEngine();
  await engine.start();
  expect(await engine.invoke({ type: 'accounts.list' })).toMatchObject([{ accountName: 'Anna' }]);
  expect(engine.status).toMatchObject({
    opening: undefined,
    news: [{ title: 'A part of your trading record was damaged' }],
  });
});

test('an earlier copy that took the place of the record is told, once', async () => {
  const runOnce = async () => {
    const engine = localEngine();
    await engine.start();
    await engine.invoke(addAnna);
    await engine.stop();
    // An engine that had to be killed leaves a part of its record in the log.
    const closed = new SqliteDatabase(record);
    closed.pragma('wal_checkpoint(TRUNCATE)');
    closed.close();
    return (engine.status.news ?? []).map(({ title }) => title);
  };
  await runOnce();
  const copy = readFileSync(record);
  expect(await runOnce()).toEqual([]);
  writeFileSync(record, copy);
  expect(await runOnce()).toEqual(['Your trading record is an earlier copy']);
  expect(await runOnce()).toEqual([]);
});

test('an engine whose shell has gone before it could listen does not stay behind', async () => {
  // Held back until the line is cut, and kept as busy as an engine with accounts is.
  const program = join(userData, 'late.mjs');
  writeFileSync(
    program,
    `setInterval(() => {}, 1000);
    if (process.connected) await new Promise((cut) => process.once('disconnect', cut));
    await import(${JSON.stringify(pathToFileURL(entry).href)});`,
  );
  const child = fork(program, [record], { execArgv: [], stdio: 'ignore' });
  processes.push(child);
  child.disconnect();
  await vi.waitFor(() => expect(child.exitCode).toBe(0), patiently);
  expect(isRecordOwned(userData)).toBe(false);
});

test('an engine whose shell is killed ends by itself and lets go of the record', async () => {
  const shell = `
    const engine = require('node:child_process').fork(${JSON.stringify(entry)}, [${JSON.stringify(record)}]);
    engine.on('message', () => console.log(engine.pid));
  `;
  const running = spawn(process.execPath, ['-e', shell], { stdio: ['ignore', 'pipe', 'inherit'] });
  processes.push(running);
  const pid = Number(await new Promise((said) => running.stdout?.once('data', said)));
  running.kill('SIGKILL');
  await vi.waitFor(() => expect(() => process.kill(pid, 0)).toThrow('ESRCH'), patiently);
  expect(isRecordOwned(userData)).toBe(false);
  await localEngine().start();
});
