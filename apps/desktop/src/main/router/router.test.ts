/*
 * Tests the router by sending it plain records, mostly through the command parser, and then
 * looking at the answer and at what the engine was asked. The engine is a stub that keeps a log,
 * while the settings, notifications, member, market and updater are real objects, set up with a
 * temporary folder, a sandbox world and a manual clock. The setup builds them anew for each test,
 * so a test may overwrite engine answers or methods of a service without disturbing the next.
 */
import { randomUUID } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { itemsNamed } from '#catalogue/testing.ts';
import { ManualClock } from '#engine/kernel/testing/clock.ts';
import { startMarketIn } from '#sandbox/prices/shell.ts';
import { newWorldState, SandboxWorld } from '#sandbox/world.ts';
import type { EngineHostStatus } from '#shared/answers/engine-host.ts';
import { parseCommand } from '#shared/commands/parse.ts';
import type { PurgeRequest, PurgeResult } from '#shared/engine-process.ts';
import { STEAM_CURRENCIES } from '#shared/money/currencies.ts';
import { HoldingsCounts } from '../holdings/counts.ts';
import type { Market } from '../market/start.ts';
import { startMember } from '../member/start.ts';
import { NotificationsStateStore } from '../notifications/watermarks.ts';
import { Updater } from '../release/updater.ts';
import { SettingsStore } from '../settings/store.ts';
import { createRouter } from './router.ts';
import type { ShellServices } from './services.ts';

/** An engine that notes what it is asked and answers what it was given. */
class ListeningEngine {
  kind: 'local' | 'remote' = 'local';
  readonly asked: { type: string }[] = [];
  readonly answers: Record<string, unknown> = {};
  /**
   * An Error from the start, so that a test which reaches a purge without arranging one fails.
   */
  purge: PurgeResult | Error = new Error('no purge expected');

  /**
   * Reads kind at call time, so a test can turn the engine remote or local halfway through without
   * building a new router.
   */
  status = () => ({ kind: this.kind, desktopVersion: '0.1.0' }) as EngineHostStatus;
  connect = vi.fn();
  disconnect = vi.fn();

  async invoke(command: { type: string }): Promise<never> {
    this.asked.push(command);
    // A type without a prepared answer resolves to undefined instead of failing, so a test only
    // prepares the answers it looks at.
    return this.answers[command.type] as never;
  }

  async restartWithPurge(_request: PurgeRequest): Promise<PurgeResult> {
    // An Error is thrown as the same object that the test assigned, which lets the test compare by
    // identity.
    if (this.purge instanceof Error) throw this.purge;
    return this.purge;
  }
}

let folder: string;
let engine: ListeningEngine;
let services: ShellServices;
let market: Market;
let world: SandboxWorld;
let clock: ManualClock;
let send: (record: unknown) => Promise<unknown>;

beforeEach(() => {
  // A folder of its own for each test keeps settings and notifications written by one from being
  // read by another.
  folder = mkdtempSync(join(tmpdir(), 'kestrova-router-'));
  engine = new ListeningEngine();
  const now = () => new Date('2026-01-02T03:04:05Z');
  // Made before the world, which takes it. Tests that wait for reads move this clock forward
  // instead of sleeping.
  clock = new ManualClock();
  world = new SandboxWorld(clock, newWorldState([]));
  const vault = { get: async () => null, set: vi.fn(), delete: vi.fn() };
  const member = startMember({
    userData: folder,
    vault,
    fetch: world.web.send,
    openLink: vi.fn(),
    now: () => new Date(),
    onChange: vi.fn(),
  });
  market = startMarketIn(world, { userData: folder, member });
  services = {
    market,
    images: { forget: vi.fn() },
    engineHost: engine,
    hostPages: { pages: vi.fn(), show: vi.fn(), hide: vi.fn() },
    member,
    settings: new SettingsStore(join(folder, 'settings.json'), now),
    notifications: new NotificationsStateStore(join(folder, 'notifications-state.json'), now),
    catalogue: itemsNamed('AK-47 | Redline', 'AWP | Dragon Lore', 'Sticker | Crown (Foil)'),
    holdingsCounts: new HoldingsCounts((command) => engine.invoke(command)),
    lookUpMisses: vi.fn(),
    releasePolicy: { current: () => null, lastFetchedAt: () => null },
    updater: new Updater({
      source: null,
      isBuiltHere: true,
      onChange: vi.fn(),
      restart: vi.fn(),
    }),
    packaged: false,
    hasMaker: true,
    vault: { giveUp: vi.fn() },
    mayAskForKeyring: vi.fn(),
    openInBrowser: vi.fn(),
    applyTheme: vi.fn(),
    onScope: vi.fn(),
  };
  // The handlers take some services out of this object when the router is built. A test therefore
  // replaces methods on those services, as with updater.install, and not the services themselves.
  const route = createRouter(services);
  // Being async turns an error thrown by the parser into a rejection, so a refused record and a
  // failed command are awaited in the same way.
  send = async (record) => route(parseCommand(record));
});

afterEach(async () => {
  // The market was started on this folder, so it is stopped before the folder is deleted.
  await market.stop();
  rmSync(folder, { recursive: true });
});

const remove = { type: 'accounts.remove', accountId: 'ada' };
const launch = { signIn: false, cs2: true };

test('a record with a field of its own invention never reaches the engine', async () => {
  const chip = { kind: 'item', text: 'AK-47', weight: 1 };
  const page = { type: 'inventory.page', accountIds: ['ada'], filter: { chips: [chip] } };
  // The path in the message leads to the nested chip, so the check for unknown fields reaches
  // below the top level of the record.
  await expect(send(page)).rejects.toThrow(/filter\.chips\.0: .*weight/);
  expect(engine.asked).toEqual([]);
});

test("order books wait for this computer's accounts, while Steam rests and beside a bulk, not for a remote engine's", async () => {
  const heldUntil = '2999-01-01T00:00:00.000Z';
  const status = { accountId: 'ada', reason: 'steam-rests', heldUntil, needsSteam: true };
  engine.answers['refresh.status'] = [status];
  const giveWay = vi.spyOn(market.host, 'giveWay');
  const pause = async () => {
    await send({ type: 'refresh.status', accountIds: ['ada'] });
    return market.host.status().stoppedUntil;
  };
  // The remote case goes first, with the same held status as its answer. Were the local one first,
  // its pause could still be in force and hide the difference.
  engine.kind = 'remote';
  expect(await pause()).toBeNull();
  engine.kind = 'local';
  expect(giveWay).not.toHaveBeenCalled();
  // The pause ends fifteen seconds after the engine's own hold: 00:00:00 becomes 00:00:15.
  expect(await pause()).toBe('2999-01-01T00:00:15.000Z');
  expect(giveWay).toHaveBeenCalledOnce();
});

test('while an account signs in, only order books that somebody looks at are read', async () => {
  const reads = world.web.watch('order-book');
  await send({ type: 'auth.beginQr' });
  // Gives the market an item that is held but that nobody looks at. Its order book is what must
  // stay unread during the sign-in.
  await market.host.hold([{ name: 'Clutch Case', weightCents: 1 }], new Set());
  // Polls once a second for a minute. The pause has to be renewed by the polls, since later a
  // quiet spell of some seconds is enough to end it.
  for (let second = 0; second < 60; second += 1) {
    await send({ type: 'auth.pollQr', sessionHandle: randomUUID() });
    await clock.forward(1000);
  }
  expect(reads).toEqual([]);
  // Asking for an item counts as looking at it, so its book is read within a second although the
  // sign-in is still going on.
  market.host.ask('AK-47 | Redline (Field-Tested)');
  await clock.forward(1000);
  expect(reads).toHaveLength(1);
  // Nobody says how it ended.
  await clock.forward(15_000);
  // The last poll is now 17 seconds old (1 + 1 + 15), and that silence alone lets the unasked
  // reading resume.
  expect(reads).toHaveLength(2);
});

test('only a press has a person asked to open their keyring', async () => {
  const connect = { type: 'session.connect', accountId: 'ada' };
  // Has no asked field, so it stands for a connection that no person has just requested.
  await send(connect);
  expect(services.mayAskForKeyring).not.toHaveBeenCalled();
  await send({ ...connect, asked: true });
  expect(services.mayAskForKeyring).toHaveBeenCalledOnce();
});

test('a retired version sends nothing to a venue, reads on, and can still update', async () => {
  // Any version below 99.0.0 counts as retired, which takes in the one under test.
  const retire = { below: '99.0.0', reason: 'It miscounts.' };
  services.releasePolicy.current = () => ({ schema: 1, retire });
  const listing = { type: 'listing.remove', accountId: 'ada', listingId: '1' };
  await expect(send(listing)).rejects.toThrow(/It miscounts\. Update to 99\.0\.0/);
  await send({ type: 'inventory.read', accountId: 'ada' });
  // Only the read is in the log, so the listing command was stopped before the engine and not
  // refused by it.
  expect(engine.asked.map(({ type }) => type)).toEqual(['inventory.read']);

  // Put on the updater itself, because the release handlers already hold that object.
  services.updater.install = vi.fn();
  const status = { packaged: false, update: { phase: 'disabled' }, policy: { retired: retire } };
  expect(await send({ type: 'release.check' })).toMatchObject(status);
  expect(await send({ type: 'release.install' })).toMatchObject(status);
  expect(services.updater.install).toHaveBeenCalledOnce();
});

test('the release notes are those of the version that waits to be installed', async () => {
  // The ready phase makes the link take this version instead of the running one. Encoding leaves
  // dots and hyphens as they are, so the address ends in app-0.3.0-rc.1.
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
  // The setting still has its initial value, so the refusal came before anything was written here.
  expect(services.settings.current().csfloat.protection).toBe(true);
  expect(engine.asked).toEqual([]);
  // This type has no refusal, which shows that a remote engine is still asked for the rest.
  await send({ type: 'accounts.list' });
  expect(engine.asked).toHaveLength(1);
});

test('double-listing protection is kept here and told to the engine', async () => {
  await send({ type: 'csfloat.protection', enabled: false });
  expect(services.settings.current().csfloat.protection).toBe(false);
  expect(engine.asked).toEqual([{ type: 'csfloat.protection', enabled: false }]);
});

test('double-listing protection of which the engine did not hear stays as it was', async () => {
  // The command fails at the engine. If the setting were changed all the same, this desktop would
  // show a protection that differs from what the engine applies.
  engine.invoke = () => Promise.reject(new Error('The trading engine has stopped.'));
  await expect(send({ type: 'csfloat.protection', enabled: false })).rejects.toThrow('has stopped');
  expect(services.settings.current().csfloat.protection).toBe(true);
});

test('settings answer as they now are, and a theme shows at once', async () => {
  const appearance = { theme: 'amber' };
  const written = await send({ type: 'settings.write', appearance });
  // A write answers with the settings as a whole, and the read at the end must give the same.
  expect(written).toMatchObject({ appearance });
  expect(services.applyTheme).toHaveBeenCalledWith(appearance);
  expect(await send({ type: 'settings.read' })).toEqual(written);
});

test('the base currency is pinned once, from the first listed account with a wallet', async () => {
  // Ada has no wallet currency and is passed over, although she comes first in both lists.
  engine.answers['portfolio.read'] = [
    { accountId: 'ada', currency: null },
    { accountId: 'bob', currency: 3 },
    { accountId: 'eve', currency: 21 },
  ];
  // Eve stands before bob here but after him in the holdings. The expected AUD belongs to eve's
  // 21, so it is the order of this list that decides.
  engine.answers['accounts.list'] = [{ id: 'ada' }, { id: 'eve' }, { id: 'bob' }];
  const read = { type: 'portfolio.read', accountIds: ['ada', 'bob', 'eve'] };
  expect(await send(read)).toBe(engine.answers['portfolio.read']);
  expect(services.settings.current().currency).toMatchObject({
    base: 'AUD',
    baseSource: 'first-account',
  });
  await send(read);
  // The first read left a base currency in the settings, so the second does not ask for the
  // accounts again.
  expect(engine.asked.filter(({ type }) => type === 'accounts.list')).toHaveLength(1);
});

test('holdings are shown even when no base currency can be chosen from them', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  engine.answers['portfolio.read'] = [{ accountId: 'ada', currency: 3 }];
  // With undefined in place of a list, the search for the first account throws. The handler must
  // catch that and still return the holdings.
  engine.answers['accounts.list'] = undefined;
  const read = { type: 'portfolio.read', accountIds: ['ada'] };
  expect(await send(read)).toBe(engine.answers['portfolio.read']);
});

// The last value says whether the account's settings and notifications survive. Only a removal
// that succeeded drops them; one that was answered with a failure, one that threw and a reset all
// keep them.
test.each<[string, PurgeResult | Error, boolean]>([
  ['accounts.remove', { ok: true, accountId: 'ada', mode: 'remove', rows: 7 }, false],
  ['accounts.remove', { ok: false, accountId: 'ada', mode: 'remove', error: 'busy' }, true],
  ['accounts.remove', new Error('Stop its transfer first.'), true],
  ['accounts.reset', { ok: true, accountId: 'ada', mode: 'reset', rows: 7 }, true],
])(
  '%s that ends with %o keeps what the desk knew of the account: %s',
  async (type, result, kept) => {
    // Both stores get an entry for the account first, so that a missing entry afterwards means it
    // was forgotten.
    await send({ type: 'settings.launch', accountId: 'ada', launch });
    await send({ type: 'notifications.seen', accountId: 'ada', watermark: null });
    engine.purge = result;
    const answer = send({ type, accountId: 'ada' });
    // Asks for the very same error, so the router may not wrap it in another.
    if (result instanceof Error) await expect(answer).rejects.toBe(result);
    else expect(await answer).toEqual(result);

    expect('ada' in services.settings.current().accounts).toBe(kept);
    expect(await send({ type: 'notifications.state' })).toEqual({
      version: 1,
      accounts: kept ? { ada: { watermark: null } } : {},
    });
  },
);

// The last value lists the expected calls that forget a picture. When bo shows avatar:b, nobody
// else needs avatar:a and it goes; when bo shows avatar:a too, it is kept.
test.each([
  ['its own', 'avatar:b', [['avatar:a']]],
  ['one that another account shows too', 'avatar:a', []],
])(
  'a removal takes the value history, and deals rightly with a picture that is %s',
  async (_, other, deleted) => {
    engine.answers['accounts.list'] = [
      { id: 'ada', avatarRef: 'avatar:a' },
      { id: 'bo', avatarRef: other },
    ];
    const { store } = market.host;
    const figure = {
      namesPriced: 1,
      namesUnpriced: 0,
      unitsUnpriced: 0,
      namesUnread: 0,
      fxAsOf: null,
    };
    // Both accounts get a snapshot, so that a removal which cleared the whole store would be
    // noticed.
    for (const accountId of ['ada', 'bo']) {
      store.putValuationSnapshot({ ...figure, accountId, day: '2026-01-01', basis: 'mid' }, [
        { currency: 'USD', cents: 100 },
      ]);
    }
    engine.purge = { ok: true, accountId: 'ada', mode: 'remove', rows: 7 };
    await send(remove);
    // Matching an array also compares its length, so ada's snapshot must be gone and not merely
    // come after bo's.
    expect(store.valuationSnapshots(['ada', 'bo'])).toMatchObject([{ accountId: 'bo' }]);
    expect(vi.mocked(services.images.forget).mock.calls).toEqual(deleted);
  },
);

test('a removed account stays removed when its settings cannot be tidied up', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  await send({ type: 'notifications.seen', accountId: 'ada', watermark: null });
  // One step of the tidying fails after the purge has succeeded. The answer must remain the
  // success, the failure is only warned of, and the notifications are forgotten regardless.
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
  // An empty scope means that no account is on screen and is noted as null. Both commands still go
  // on to the engine.
  expect(vi.mocked(services.onScope).mock.calls).toEqual([['ada'], [null]]);
  expect(engine.asked).toHaveLength(2);
});

test('a command that nobody answers says so', async () => {
  // Calls the route directly, since send would put this made-up type through the parser first.
  await expect(createRouter(services)({ type: 'no.such' } as never)).rejects.toThrow(
    'The desk has no handler for "no.such"',
  );
  expect(engine.asked).toEqual([]);
});

describe('names', () => {
  const accountIds = ['ada'];
  // A row as the engine gives it, with a match key but no name. The catalogue has to supply what
  // stands in named below.
  const redline = { accountId: 'ada', localId: 'r', matchKey: '7:282:4:', paintWear: 0.2 };
  const named = { name: 'AK-47 | Redline (Field-Tested)', imageUrl: expect.any(String) };
  const blade = { kind: 'sticker-slot', slot: 0, kitId: 37, wrappedKitId: null, highlight: null };

  test.each(['inventory.page', 'listings.page'])(
    '%s is searched by name and answered with names, pictures and stickers',
    async (type) => {
      engine.answers[type] = { kind: 'page', rows: [redline], hasNext: false };
      engine.answers['inventory.accessories'] = [{ localId: 'r', accessories: [blade] }];
      // The chip is turned into match keys and cut down to those already in the filter. The key x
      // belongs to no Redline and drops out, and Redline keys that the filter did not list are not
      // added, which leaves 7:282:4: alone.
      const filter = { chips: [{ kind: 'item', text: 'redline' }], matchKeys: ['7:282:4:', 'x'] };
      const answer = await send({ type, accountIds, filter });
      // The page comes first, because the second command asks for the accessories of the rows
      // found on it, by their localId.
      const [asked, about] = engine.asked.slice(-2);
      expect(asked).toEqual({ type, accountIds, filter: { matchKeys: ['7:282:4:'] } });
      expect(about).toMatchObject({ accountId: 'ada', localIds: ['r'] });
      const accessory = { kitId: 37, name: 'Sticker | Crown (Foil)', referencePrice: null };
      // Without a known price for the sticker, the applied value is null and not zero.
      const row = { ...redline, ...named, accessories: [accessory], appliedValue: null };
      expect(answer).toMatchObject({ kind: 'page', hasNext: false, rows: [row] });
      expect(services.lookUpMisses).toHaveBeenCalledOnce();
    },
  );

  test('listings of which only the market name is known are named and found by it', async () => {
    const hashName = 'AK-47 | Redline (Field-Tested)';
    // These rows have neither a localId nor a match key, so the market name is all there is to
    // find them by.
    const rows = [hashName, 'AWP | Dragon Lore (Factory New)'].map((name) => ({
      accountId: 'ada',
      localId: null,
      matchKey: '',
      hashName: name,
    }));
    engine.answers['listings.page'] = { kind: 'page', rows, hasNext: false };
    const filter = { chips: [{ kind: 'item', text: 'redline' }], matchKeys: ['7:282:4:'] };
    const answer = await send({ type: 'listings.page', accountIds, filter });
    // The market name is sent beside the match key, so that the engine can also find listings that
    // have no key.
    expect(engine.asked.at(-1)).toMatchObject({ filter: { matchKeys: ['7:282:4:', hashName] } });
    // The first row gains its match key from the name. The empty object matches whatever the
    // second holds and only requires that it is there.
    expect(answer).toMatchObject({ rows: [{ ...named, matchKey: '7:282:4:' }, {}] });
  });

  test('listings are put in order of price by the latest rates, or by rough ones', async () => {
    const rates = { USD: 1, JPY: 222 };
    const byPrice = { type: 'listings.page', accountIds, sort: 'price' } as const;
    engine.answers['listings.page'] = { kind: 'page', rows: [], hasNext: false };
    // No rates are stored yet, so each Steam currency must come with some rough number.
    await send(byPrice);
    const known = Object.fromEntries(
      STEAM_CURRENCIES.map(({ code }) => [code, expect.any(Number)]),
    );
    expect(engine.asked[0]).toEqual({ ...byPrice, rates: known });
    market.host.store.putFx({ base: 'USD', asOf: '2026-01-01', stale: false, rates }, '2026-01-02');
    await send(byPrice);
    // Stored rates take precedence and rough ones fill the gaps: JPY keeps the stored 222, while
    // EUR, which was not stored, gets 0.87.
    expect(engine.asked[1]).toMatchObject({ ...byPrice, rates: { ...rates, EUR: 0.87 } });
  });

  test('an engine that tells with its items what is applied to them is not asked for it', async () => {
    const accessories = [{ localId: 'r', accessories: [blade] }];
    // The accessories come beside the rows and are joined to them by localId. The answer then
    // carries them inside the rows only.
    engine.answers['inventory.page'] = { kind: 'page', rows: [redline], accessories };
    const answer = await send({ type: 'inventory.page', accountIds });
    const row = {
      ...redline,
      ...named,
      accessories: [{ kitId: 37, name: 'Sticker | Crown (Foil)' }],
    };
    expect(answer).toMatchObject({ kind: 'page', rows: [row] });
    expect(answer).not.toHaveProperty('accessories');
    expect(engine.asked).toHaveLength(1);
  });

  // Each case gives the filter as asked and as sent. A search that fits nothing becomes an empty
  // list of keys, which is not the same as sending no filter. A category becomes the keys of its
  // items, while listed passes through beside them, and empty chips are dropped.
  test.each([
    ['inventory.groups', { filter: { search: 'nothing like it' } }, { filter: { matchKeys: [] } }],
    ['inventory.groups', { filter: { search: '' } }, {}],
    [
      'inventory.positions',
      { filter: { category: 'Rifle', listed: true } },
      {
        filter: {
          listed: true,
          matchKeys: ['7:282:4:', '7:282:9:', '7:282:12:', '9:344:4:', '9:344:12:'],
        },
      },
    ],
    ['selection.matching', { filter: { search: '' } }, { filter: {} }],
    ['listings.summary', { filter: { search: ['12'], chips: [] } }, { filter: { search: ['12'] } }],
  ])('%s of %o is sent with %o', async (type, asked, sent) => {
    await send({ type, accountIds, ...asked });
    // This comparison treats a field that is undefined as missing, so a filter sent as undefined
    // would also fit the case that expects none.
    expect(engine.asked).toEqual([{ type, accountIds, ...sent }]);
  });

  test('an answer without rows passes as it came', async () => {
    const stale = { kind: 'stale-page', reason: 'moved' };
    engine.answers['inventory.page'] = stale;
    engine.answers['inventory.groups'] = { kind: 'needs-filter', groups: 5001, cap: 5000 };
    // Identity shows that the answer was handed on and not rebuilt. There are no rows in it to
    // name.
    expect(await send({ type: 'inventory.page', accountIds })).toBe(stale);
    expect(await send({ type: 'inventory.groups', accountIds })).toMatchObject({ groups: 5001 });
    // The engine has nothing prepared for this type, so naming must cope with undefined.
    expect(
      await send({ type: 'trades.entry', accountId: 'ada', entryKey: 'offer:1' }),
    ).toBeUndefined();
  });

  test('a view in the order of names keeps it from page to page', async () => {
    const lore = { ...redline, matchKey: '9:344:4:' };
    // The AWP comes first here, but by name the AK-47 goes before it, so the order of keys
    // expected below is the reverse of this one.
    engine.answers['inventory.groups'] = { kind: 'page', rows: [lore, redline], nextCursor: null };
    engine.answers['inventory.page'] = { kind: 'page', rows: [] };
    const page = { type: 'inventory.page', accountIds, sort: 'name' };
    await send(page);
    await send({ ...page, cursor: 'next' });
    await send({ ...page, cursor: 'next', filter: { listed: true } });
    await send({ ...page, cursor: 'next' });
    const ordered = { sort: 'keys', keyOrder: ['7:282:4:', '9:344:4:'] };
    // The first page reads the groups to work out the order, and the second, with the same filter,
    // reuses it. Another filter needs a new order, and going back to the first reads the groups
    // once more, so the earlier order was not kept beside the newer one.
    expect(engine.asked).toMatchObject([
      { type: 'inventory.groups' },
      { type: 'inventory.page', ...ordered },
      { type: 'inventory.page', ...ordered, cursor: 'next' },
      { type: 'inventory.groups', filter: { listed: true } },
      { type: 'inventory.page', ...ordered },
      { type: 'inventory.groups' },
      { type: 'inventory.page', ...ordered },
    ]);
  });

  test('an item that came before a notice told of it has its place in the order of names', async () => {
    const groups = (...rows: object[]) => ({ kind: 'page', rows, itemsRevisions: ['1'] });
    const page = { kind: 'page', rows: [] };
    const command = { type: 'inventory.page', accountIds, sort: 'name' };
    engine.answers['inventory.groups'] = groups({ matchKey: '9:344:4:' });
    engine.answers['inventory.page'] = { ...page, itemsRevisions: ['1'] };
    // Fills the holdings counts at revision 1. The first page can then take its order from them
    // without reading the groups itself.
    await services.holdingsCounts.get(accountIds);
    await send(command);
    // Taking everything out of the log both counts it and empties it, so the next count starts
    // from zero. The two are the groups read above and the page.
    expect(engine.asked.splice(0)).toHaveLength(2);

    engine.answers['inventory.groups'] = groups({ matchKey: '9:344:4:' }, redline);
    // The page now reports revision 2 while the order was made at revision 1, so an item may be
    // missing from it. That costs three commands: the page, the groups again, and the page with
    // the new order.
    engine.answers['inventory.page'] = { ...page, itemsRevisions: ['2'] };
    await send(command);
    expect(engine.asked.at(-1)).toMatchObject({ keyOrder: ['7:282:4:', '9:344:4:'] });
    expect(engine.asked.splice(0)).toHaveLength(3);

    // More of what has its place needs no second page.
    await services.holdingsCounts.get(accountIds);
    engine.asked.splice(0);
    engine.answers['inventory.page'] = { ...page, itemsRevisions: ['3'] };
    await send(command);
    // The revision moved on to 3, but the groups read again hold the same two keys. The order
    // still stands, and the first page is good enough to answer with.
    expect(engine.asked.map(({ type }) => type)).toEqual(['inventory.page', 'inventory.groups']);
  });

  test('buy orders are filtered here, and the engine is not told how', async () => {
    const order = { hashName: 'AK-47 | Redline (Field-Tested)', filters: [], editPending: null };
    const rows = [
      { ...order, buyOrderId: '1' },
      { ...order, buyOrderId: '2', hashName: 'Other' },
    ];
    engine.answers['buyOrders.read'] = { kind: 'book', rows };
    const filter = { chips: [{ kind: 'item', text: 'redline' }] };
    // Both orders stay in the answer. The filter only marks them through matches, and the name
    // that the catalogue does not know gets no picture.
    expect(await send({ type: 'buyOrders.read', accountIds, filter })).toMatchObject({
      kind: 'book',
      rows: [
        { matches: true, imageUrl: named.imageUrl },
        { matches: false, imageUrl: null },
      ],
    });
    expect(engine.asked).toEqual([{ type: 'buyOrders.read', accountIds }]);
  });

  test('work and trades are named too', async () => {
    const row = { ...redline, hashName: null, second: null };
    for (const type of ['work.open', 'waiting.open', 'trades.list', 'trades.items']) {
      engine.answers[type] = { kind: 'page', rows: [row] };
      // Only trades.items asks about one side of a single entry. For the other types this is
      // false, and the account list is sent instead.
      const entry = type === 'trades.items' && {
        accountId: 'ada',
        entryKey: 'offer:1',
        side: 'GIVE',
      };
      expect(await send({ type, ...(entry || { accountIds }) })).toMatchObject({ rows: [named] });
    }
    // The same row is used for the entry and for its group, so that names are checked at both
    // levels.
    engine.answers['trades.entry'] = { ...row, groups: [row], csfloat: [] };
    const entry = await send({ type: 'trades.entry', accountId: 'ada', entryKey: 'offer:1' });
    expect(entry).toMatchObject({ ...named, groups: [named] });
  });

  test('open work stays the same record until it or its names change', async () => {
    const { catalogue } = services.catalogue;
    const row = { ...redline, hashName: null };
    const open = async () => (await send({ type: 'work.open', accountIds })) as { rows: object[] };
    engine.answers['work.open'] = { rows: [row] };
    const first = await open();
    // Compares identity, not content: naming the same row again must give back the earlier record
    // and not an equal copy.
    expect(await open()).toBe(first);
    // Looking up what is still without a name goes on.
    expect(services.lookUpMisses).toHaveBeenCalledTimes(2);

    const revision = { revision: '2', fetchedAt: '', etag: null, collections: [] };
    // The names stay and only the category differs, while the engine's answer is untouched. Seeing
    // the new category therefore proves that a new catalogue revision replaces the kept record.
    const entries = catalogue.allEntries().map((entry) => ({ ...entry, category: 'Gun' }));
    catalogue.adopt({ ...revision, entries });
    expect((await open()).rows).toMatchObject([{ category: 'Gun' }]);
    // Now the catalogue stays as it is and the engine's answer changes, which must replace the
    // record too.
    engine.answers['work.open'] = { rows: [] };
    expect(await open()).toEqual({ rows: [] });
  });

  test('suggestions put first what the accounts hold', async () => {
    const lore = { matchKey: '9:344:4:', quantity: 2 };
    engine.answers['inventory.groups'] = { kind: 'page', rows: [lore], nextCursor: null };
    const suggest = { type: 'catalogue.suggest', text: 'a' };
    const first = (answer: unknown) => (answer as { items: { name: string }[] }).items[0]?.name;
    // Without accounts the AK-47 leads. Once ada's holdings count, the AWP that she holds moves
    // ahead of it for the same text.
    expect(first(await send(suggest))).toBe('AK-47 | Redline');
    expect(first(await send({ ...suggest, accountIds }))).toBe('AWP | Dragon Lore');
    expect(await send(suggest)).not.toHaveProperty('pending');
  });
});
