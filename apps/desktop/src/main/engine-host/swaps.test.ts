import { randomUUID } from 'node:crypto';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { ForeignPageSource, PageSource, Platform } from '#platform/platform.ts';
import { SandboxHost } from '#sandbox/host/server.ts';
import type { ChangeNotification } from '#shared/notices.ts';
import { patiently } from '#shared/testing.ts';
import { startApp } from '../start.ts';

/** Notes its life and what it is asked, takes its time over a purge, and speaks as it leaves. */
const ENGINE = `
  import { appendFileSync } from 'node:fs';
  const log = (text) => appendFileSync(new URL('log', import.meta.url), text + '\\n');
  const isPurge = process.argv.length > 3;
  process.on('message', ({ kind, id, command }) => {
    if (kind === 'shutdown') {
      log('stop');
      const notice = { kind: 'changed', accountId: 'last words', surfaces: [], at: 'now' };
      return process.send(notice, () => process.exit());
    }
    log(command.type);
    process.send({ kind: 'response', id, ok: true, text: '"local"' });
  });
  log('start');
  const purge = isPurge ? { ok: true, accountId: 'ada', mode: 'reset', rows: 0 } : undefined;
  setTimeout(() => process.send({ kind: 'ready', purge }), isPurge ? 300 : 0);
`;
const LIST = { type: 'accounts.list' };
const ZOE = {
  id: 'zoë',
  accountName: 'Zoë',
  steamId64: '76561198000000001',
  hasSession: true,
  avatarRef: null,
  personaName: null,
};
const SHOW = {
  type: 'engine.showPage',
  id: 'notes',
  bounds: { x: 0.6, y: 0, width: 9, height: 9 },
};

let folder: string;
let host: SandboxHost;
let reachedHost: string[];
let desk: Awaited<ReturnType<typeof openShell>>;

/** The whole shell, under a window that is only played. */
async function openShell() {
  const loaded: PageSource[] = [];
  const foreign: ForeignPageSource[] = [];
  const hosted = { load: vi.fn(), place: vi.fn(), hide: vi.fn(), send: vi.fn(), close: vi.fn() };
  const heard: string[] = [];
  let quit = () => {};
  const window = {
    load: async (page: PageSource) => void loaded.push(page),
    send: (_channel: string, notice: ChangeNotification) => heard.push(notice.accountId),
    openForeignPage: (source: ForeignPageSource) => foreign.push(source) && hosted,
    onState() {},
  };
  const platform = {
    encryption: {
      isAvailable: async () => true,
      encrypt: async (text: string) => Buffer.from(text),
      decrypt: async (sealed: Buffer) => sealed.toString(),
    },
    mayAskForKeyring() {},
    openWindow: async () => window,
    onQuitRequest(listener: () => void) {
      quit = listener;
    },
    onResume() {},
    async close() {},
  };
  const ended = startApp({
    platform: platform as unknown as Platform,
    userData: folder,
    built: folder,
    engineEntry: join(folder, 'engine.mjs'),
    send: async (url, options) =>
      url.startsWith(host.url) ? fetch(url, options) : new Response(null, { status: 503 }),
    hasMaker: true,
    installation: null,
  });
  await vi.waitFor(() => expect(loaded).toHaveLength(1), patiently);
  return {
    heard,
    hosted,
    ask: (command: object) => loaded[0]!.answers['trading:command']!(command),
    askAsPage: (command: object) => foreign[0]!.answers['host-page:command']!(command),
    close() {
      quit();
      return ended;
    },
  };
}

const connect = (typed = {}) =>
  desk.ask({ type: 'engine.connect', url: `${host.url}/`, label: '', token: host.token, ...typed });
const disconnect = () => desk.ask({ type: 'engine.disconnect' });
const logged = () => readFileSync(join(folder, 'log'), 'utf8').trim().split('\n');
const lives = () => logged().filter((line) => line === 'start' || line === 'stop');
const reaches = (status: object) =>
  vi.waitFor(
    async () => expect(await desk.ask({ type: 'engine.status' })).toMatchObject(status),
    patiently,
  );

beforeEach(async () => {
  for (const method of ['info', 'warn', 'error'] as const) {
    vi.spyOn(console, method).mockImplementation(() => {});
  }
  folder = mkdtempSync(join(tmpdir(), 'kestrova-swaps-'));
  mkdirSync(join(folder, 'bridge'));
  for (const name of ['index.js', 'host-page.js']) writeFileSync(join(folder, 'bridge', name), '');
  writeFileSync(join(folder, 'engine.mjs'), ENGINE);
  reachedHost = [];
  host = new SandboxHost(async ({ type }) => reachedHost.push(type) && [ZOE]);
  await host.start();
  desk = await openShell();
  await desk.ask(LIST);
});

afterEach(async () => {
  await Promise.all([desk.close(), host.stop()]);
  vi.restoreAllMocks();
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
});

test('a host is kept with its token over a restart, and over a visit to this computer', async () => {
  expect(await connect()).toMatchObject({ url: host.url, label: new URL(host.url).host });
  await desk.close();
  desk = await openShell();
  expect(await desk.ask(LIST)).toEqual([ZOE]);
  await disconnect();
  expect(await desk.ask(LIST)).toBe('local');
  await connect({ token: ' ' });
  await reaches({ state: 'connected', accounts: ['zoë'] });

  await desk.close();
  rmSync(join(folder, 'credentials.enc.json'));
  desk = await openShell();
  await reaches({ state: 'refused', detail: 'No token is stored for this host. Enter it below.' });
});

test('a password is not sent to a host', async () => {
  await connect();
  const signIn = { type: 'auth.credentials', username: 'ada', password: 'secret' };
  await expect(desk.ask(signIn)).rejects.toThrow('Accounts are signed in on the engine host');
  expect(reachedHost).not.toContain('auth.credentials');
});

test('a label that is made of a long address is cut to fit', async () => {
  const url = `https://${'attic.'.repeat(20)}example`;
  expect(await connect({ url })).toMatchObject({ label: url.slice(8, 72) });
});

test('the local engine stays when a host cannot be taken', async () => {
  for (const [typed, sentence] of [
    [{ token: '' }, 'Enter the token the engine host was started with.'],
    [{ token: 'two\nlines' }, 'cannot be sent'],
    [{ url: 'http://attic/?' }, 'names a host and a port, nothing after them'],
    [{ url: 'http://ada:secret@attic' }, 'no name or password'],
  ] as const) {
    await expect(connect(typed)).rejects.toThrow(sentence);
  }
  mkdirSync(join(folder, 'settings.json', 'in the way'), { recursive: true });
  await expect(connect()).rejects.toThrow('settings.json');
  expect(await desk.ask({ type: 'engine.status' })).toMatchObject({ kind: 'local' });
  expect(await desk.ask(LIST)).toBe('local');
  expect(lives()).toEqual(['start']);
});

test('an engine that was replaced is not heard, and a hosted page hears only the engine', async () => {
  const notify = (accountId: string) =>
    host.notify({ kind: 'changed', accountId, surfaces: [], at: 'now' });
  await connect();
  await desk.ask(SHOW);
  await reaches({ state: 'connected' });
  notify('zoë');
  await vi.waitFor(() => expect(desk.heard).toContain('zoë'), patiently);
  notify('too late');
  await disconnect();
  await desk.ask(LIST);
  expect(desk.heard).not.toContain('last words');
  expect(desk.heard).not.toContain('too late');
  expect(desk.hosted.send.mock.calls.map(([, notice]) => notice.accountId)).toEqual(['zoë']);
});

test("a host's page never commands the trader's own engine", async () => {
  const listing = {
    type: 'listing.create',
    accountId: 'zoë',
    localId: randomUUID(),
    priceReceiveCents: 5,
  };
  await connect();
  await desk.ask(SHOW);
  const failures: string[] = [];
  const sending = setInterval(
    () => desk.askAsPage(listing).catch(({ message }) => failures.push(message)),
    10,
  );
  onTestFinished(() => clearInterval(sending));
  await vi.waitFor(() => expect(reachedHost).toContain('listing.create'), patiently);
  await disconnect();
  await desk.ask(LIST);
  await vi.waitFor(() => expect(failures.length).toBeGreaterThan(5), patiently);
  await desk.ask(LIST);
  expect(logged()).not.toContain('listing.create');
  expect(new Set(failures)).toEqual(new Set(['Not a host page.']));
  expect(desk.hosted.close).toHaveBeenCalledOnce();
});

test('swaps at once, and during a purge, leave no engine that nobody owns', async () => {
  const reset = desk.ask({ type: 'accounts.reset', accountId: 'ada' });
  await Promise.all([disconnect(), disconnect(), connect()]);
  expect(await reset).toMatchObject({ ok: true });
  expect(lives().join(' ')).toMatch(/^(start stop ?)+$/);
  expect(await desk.ask(LIST)).toEqual([ZOE]);
});

test('each engine has its own seen notifications', async () => {
  const seen = () => desk.ask({ type: 'notifications.state' });
  await desk.ask({ type: 'notifications.seen', accountId: 'ada', watermark: null });
  await connect();
  expect(await seen()).not.toHaveProperty('accounts.ada');
  await disconnect();
  expect(await seen()).toHaveProperty('accounts.ada');
});

test('a page is loaded once however it is moved, and a wish that was overtaken shows nothing', async () => {
  await expect(desk.ask(SHOW)).rejects.toThrow('No engine host is connected.');
  await connect();
  await Promise.all([desk.ask(SHOW), desk.ask({ type: 'engine.hidePage' })]);
  expect(desk.hosted.place).not.toHaveBeenCalled();
  await desk.ask(SHOW);
  await desk.ask(SHOW);
  expect(desk.hosted.load.mock.calls).toEqual([[`${host.url}/ui/notes`]]);
  expect(desk.hosted.place).toHaveBeenLastCalledWith({ x: 1, y: 0, width: 9, height: 9 });
  await expect(desk.ask({ ...SHOW, id: 'gone' })).rejects.toThrow('no longer serves that page');
});
