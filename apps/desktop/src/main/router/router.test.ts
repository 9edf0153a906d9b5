import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { parseCommand } from '#shared/commands/parse.ts';
import type { PurgeRequest, PurgeResult } from '#shared/engine-process.ts';
import { NotificationsStateStore } from '../notifications/watermarks.ts';
import { developmentUpdater } from '../release/updater.ts';
import { SettingsStore } from '../settings/store.ts';
import { createRouter } from './router.ts';
import type { ShellServices } from './services.ts';

/** An engine that notes what it is asked and answers what it was given. */
class ListeningEngine {
  kind: 'local' | 'remote' = 'local';
  readonly asked: { type: string }[] = [];
  readonly answers: Record<string, unknown> = {};
  purge: PurgeResult | Error = new Error('no purge expected');

  status = () => ({ kind: this.kind });

  async invoke(command: { type: string }): Promise<unknown> {
    this.asked.push(command);
    return this.answers[command.type];
  }

  async restartWithPurge(_request: PurgeRequest): Promise<PurgeResult> {
    if (this.purge instanceof Error) throw this.purge;
    return this.purge;
  }
}

let folder: string;
let engine: ListeningEngine;
let services: ShellServices;
let send: (record: unknown) => Promise<unknown>;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'kestrova-router-'));
  engine = new ListeningEngine();
  const now = () => new Date('2026-01-02T03:04:05Z');
  services = {
    engineHost: engine,
    settings: new SettingsStore(join(folder, 'settings.json'), now),
    notifications: new NotificationsStateStore(join(folder, 'notifications-state.json'), now),
    catalogue: { status: vi.fn() },
    releasePolicy: { current: () => null, lastFetchedAt: () => null },
    updater: { ...developmentUpdater },
    packaged: false,
    openInBrowser: vi.fn(),
    applyTheme: vi.fn(),
    onScope: vi.fn(),
  };
  const route = createRouter(services);
  send = async (record) => route(parseCommand(record));
});

afterEach(() => rmSync(folder, { recursive: true }));

const remove = { type: 'accounts.remove', accountId: 'ada' };
const launch = { signIn: false, cs2: true };

test('a record with a field of its own invention never reaches the engine', async () => {
  const chip = { kind: 'item', text: 'AK-47' };
  const page = { type: 'inventory.page', accountIds: ['ada'], filter: { chips: [chip] } };
  await expect(send({ ...page, filter: { chips: [{ ...chip, weight: 1 }] } })).rejects.toThrow(
    /filter\.chips\.0: .*weight/,
  );
  expect(engine.asked).toEqual([]);

  engine.answers['inventory.page'] = { kind: 'page', rows: [] };
  expect(await send(page)).toBe(engine.answers['inventory.page']);
  expect(engine.asked).toEqual([page]);
});

test('a retired version sends nothing to a venue, reads on, and can still update', async () => {
  const retire = { below: '99.0.0', reason: 'It miscounts.' };
  services.releasePolicy.current = () => ({ schema: 1, retire });
  const listing = { type: 'listing.remove', accountId: 'ada', listingId: '1' };
  await expect(send(listing)).rejects.toThrow(/It miscounts\. Update to 99\.0\.0/);
  await send({ type: 'inventory.read', accountId: 'ada' });
  expect(engine.asked.map(({ type }) => type)).toEqual(['inventory.read']);

  services.updater.install = vi.fn();
  const status = { packaged: false, update: { phase: 'disabled' }, policy: { retired: retire } };
  expect(await send({ type: 'release.check' })).toMatchObject(status);
  expect(await send({ type: 'release.install' })).toMatchObject(status);
  expect(services.updater.install).toHaveBeenCalledOnce();
});

test('the release notes are those of the version that waits to be installed', async () => {
  services.updater.state = () => ({ phase: 'ready', version: '0.3.0-rc.1' });
  await send({ type: 'release.notes' });
  expect(services.openInBrowser).toHaveBeenCalledWith(
    expect.stringMatching(/^https:.*\/changelog#app-0\.3\.0-rc\.1$/),
  );
});

test('an engine on another computer is not asked for what only it decides', async () => {
  engine.kind = 'remote';
  await expect(send(remove)).rejects.toThrow('This account belongs to the engine host. Remove it');
  await expect(send({ type: 'csfloat.protection', enabled: false })).rejects.toThrow(
    'Double-listing protection is set on the engine host, not from this desktop.',
  );
  expect(services.settings.current().csfloat.protection).toBe(true);
  expect(engine.asked).toEqual([]);
  await send({ type: 'accounts.list' });
  expect(engine.asked).toHaveLength(1);
});

test('double-listing protection is kept here and told to the engine', async () => {
  await send({ type: 'csfloat.protection', enabled: false });
  expect(services.settings.current().csfloat.protection).toBe(false);
  expect(engine.asked).toEqual([{ type: 'csfloat.protection', enabled: false }]);
});

test('settings answer as they now are, and a theme shows at once', async () => {
  const appearance = { theme: 'amber' };
  const written = await send({ type: 'settings.write', appearance });
  expect(written).toMatchObject({ appearance });
  expect(services.applyTheme).toHaveBeenCalledWith(appearance);
  expect(await send({ type: 'settings.read' })).toEqual(written);
});

test('the base currency is pinned once, from the first listed account with a wallet', async () => {
  engine.answers['portfolio.read'] = [
    { accountId: 'ada', currency: null },
    { accountId: 'bob', currency: 3 },
    { accountId: 'eve', currency: 21 },
  ];
  engine.answers['accounts.list'] = [{ id: 'ada' }, { id: 'eve' }, { id: 'bob' }];
  const read = { type: 'portfolio.read', accountIds: ['ada', 'bob', 'eve'] };
  expect(await send(read)).toBe(engine.answers['portfolio.read']);
  expect(services.settings.current().currency).toMatchObject({
    base: 'AUD',
    baseSource: 'first-account',
  });
  await send(read);
  expect(engine.asked.filter(({ type }) => type === 'accounts.list')).toHaveLength(1);
});

test('holdings are shown even when no base currency can be chosen from them', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  engine.answers['portfolio.read'] = [{ accountId: 'ada', currency: 3 }];
  engine.answers['accounts.list'] = undefined;
  const read = { type: 'portfolio.read', accountIds: ['ada'] };
  expect(await send(read)).toBe(engine.answers['portfolio.read']);
});

test.each<[string, PurgeResult | Error, boolean]>([
  ['accounts.remove', { ok: true, accountId: 'ada', mode: 'remove', rows: 7 }, false],
  ['accounts.remove', { ok: false, accountId: 'ada', mode: 'remove', error: 'busy' }, true],
  ['accounts.remove', new Error('Stop its transfer first.'), true],
  ['accounts.reset', { ok: true, accountId: 'ada', mode: 'reset', rows: 7 }, true],
])(
  '%s that ends with %o keeps what the desk knew of the account: %s',
  async (type, result, kept) => {
    await send({ type: 'settings.launch', accountId: 'ada', launch });
    await send({ type: 'notifications.seen', accountId: 'ada', watermark: null });
    engine.purge = result;
    const answer = send({ type, accountId: 'ada' });
    if (result instanceof Error) await expect(answer).rejects.toBe(result);
    else expect(await answer).toEqual(result);

    expect('ada' in services.settings.current().accounts).toBe(kept);
    expect(await send({ type: 'notifications.state' })).toEqual({
      version: 1,
      accounts: kept ? { ada: { watermark: null } } : {},
    });
  },
);

test('a removed account stays removed when its settings cannot be tidied up', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  await send({ type: 'notifications.seen', accountId: 'ada', watermark: null });
  services.settings.forgetAccount = () => {
    throw new Error('disk full');
  };
  engine.purge = { ok: true, accountId: 'ada', mode: 'remove', rows: 7 };
  expect(await send(remove)).toBe(engine.purge);
  expect(warn).toHaveBeenCalledWith(
    "Could not forget the removed account's settings",
    expect.any(Error),
  );
  expect(services.notifications.current().accounts).toEqual({});
});

test('the account on screen is noted on its way to the engine', async () => {
  await send({ type: 'refresh.scope', accountIds: ['ada'] });
  await send({ type: 'refresh.scope', accountIds: [] });
  expect(vi.mocked(services.onScope).mock.calls).toEqual([['ada'], [null]]);
  expect(engine.asked).toHaveLength(2);
});

test('a command that nobody answers yet says so', async () => {
  await expect(send({ type: 'catalogue.collections' })).rejects.toThrow(
    'The desk has no handler for "catalogue.collections"',
  );
  expect(engine.asked).toEqual([]);
});
