/*
 * Starts the whole desk through startApp, with a played platform and window, an engine script that
 * runs from a temporary folder, and a network that answers 503 unless a test brings another. Tests
 * send commands through the page's own answers and learn what reached the engine by asking it for
 * "accounts.list". Calling quit on the platform ends a run; awaiting the run's promise afterwards
 * keeps the folder in place until the desk is done with it.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type {
  DesktopWindow,
  PageSource,
  Platform,
  WindowOptions,
  WindowState,
} from '#platform/platform.ts';
import { patiently } from '#shared/testing.ts';
import type { Send } from './fetches/fetches.ts';
import { MEMBER_REFRESH_TOKEN_KEY } from './member/session.ts';
import type { Installation } from './release/installation.ts';
import { startApp } from './start.ts';
import { CredentialsVault } from './vault/vault.ts';

/** An engine that remembers what it was asked, and answers "accounts.list" with all of it. */
const ENGINE = `
  const asked = [];
  process.on('message', ({ kind, id, command }) => {
    if (kind === 'shutdown') process.exit();
    if (kind !== 'request') return;
    if (command.type !== 'accounts.list') asked.push(JSON.parse(command.json));
    process.send({ kind: 'response', id, ok: true, text: JSON.stringify(asked) });
  });
  process.send({ kind: 'ready' });
`;

/**
 * Keeps the page it is given and the listener for its state, so that a test can send commands with
 * ask and play a change of focus with show.
 */
class PlayedWindow implements DesktopWindow {
  page: PageSource | undefined;
  show: (state: WindowState) => void = () => {};
  readonly setColours = vi.fn();
  readonly send = vi.fn();
  readonly openForeignPage = vi.fn();
  async load(page: PageSource) {
    this.page = page;
  }
  onState(listener: (state: WindowState) => void) {
    this.show = listener;
  }
  ask(command: { type: string; [field: string]: unknown }): Promise<unknown> {
    // There is no page before load was called, so a test must wait for window.page before it asks.
    return this.page!.answers['trading:command']!(command);
  }
}

class PlayedPlatform implements Platform {
  readonly window = new PlayedWindow();
  /**
   * Turns text into its bytes and back without hiding anything, so a test can read a stored value
   * straight from the file.
   */
  readonly encryption = {
    isAvailable: async () => true,
    hasKey: async () => true,
    encrypt: async (text: string) => Buffer.from(text),
    decrypt: async (bytes: Uint8Array) => Buffer.from(bytes).toString(),
  };
  readonly mayAskForKeyring = vi.fn();
  readonly openLink = vi.fn();
  readonly openPrivateWindow = vi.fn();
  readonly close = vi.fn(async () => {});
  opened: WindowOptions | undefined;
  /**
   * Both do nothing until the desk registers its listeners, which then take their place.
   */
  quit = () => {};
  wake = () => {};
  async openWindow(options: WindowOptions) {
    this.opened = options;
    return this.window;
  }
  onQuitRequest(listener: () => void) {
    this.quit = listener;
  }
  onResume(listener: () => void) {
    this.wake = listener;
  }
}

let folder: string;
let platform: PlayedPlatform;

// The same folder serves as user data and as the built output, so the bridge script and the engine
// are laid out beside the settings.
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'kestrova-start-'));
  mkdirSync(join(folder, 'bridge'));
  writeFileSync(join(folder, 'bridge', 'index.js'), '');
  writeFileSync(join(folder, 'engine.mjs'), ENGINE);
  platform = new PlayedPlatform();
  for (const method of ['info', 'warn', 'error'] as const) {
    vi.spyOn(console, method).mockImplementation(() => {});
  }
});

afterEach(() => {
  vi.restoreAllMocks();
  // The retries wait out a file that is still held for a moment after the desk has ended.
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
});

const nobody = async () => new Response(null, { status: 503 });

/**
 * The promise settles only when the desk has ended or could not start, so a test that has to act
 * on a running desk must not await it first.
 */
function run(packaged = false, send: Send = nobody, hasMaker = true): Promise<unknown> {
  return startApp({
    platform,
    userData: folder,
    built: folder,
    engineEntry: join(folder, 'engine.mjs'),
    send,
    hasMaker,
    installation: packaged ? ({} as Installation) : null,
  });
}

async function open(): Promise<{ window: PlayedWindow; ended: Promise<unknown> }> {
  const ended = run();
  const { window } = platform;
  await vi.waitFor(() => expect(window.page).toBeDefined(), patiently);
  return { window, ended };
}

test('the engine reads the account on screen more often, while a person looks', async () => {
  const { window, ended } = await open();
  const scopes = async () =>
    ((await window.ask({ type: 'accounts.list' })) as { type: string; accountIds?: string[] }[])
      .filter(({ type }) => type === 'refresh.scope' || type === 'refresh.resume')
      .map(({ type, accountIds }) => accountIds ?? type);

  await window.ask({ type: 'refresh.scope', accountIds: ['anna', 'bert'] });
  window.show({ focused: false, visible: true });
  window.show({ focused: true, visible: true });
  platform.wake();
  // In order: the page's own scope as it was sent, nothing while the window lacks focus, anna
  // alone once it has focus, then anna again and the resume, both from the wake. Only the first
  // account of the page's scope counts as the one on screen, so bert does not come back.
  expect(await scopes()).toEqual([['anna', 'bert'], [], ['anna'], ['anna'], 'refresh.resume']);

  platform.quit();
  await ended;
  expect(platform.close).toHaveBeenCalled();
});

test('the stored choices of the trader hold from the first moment', async () => {
  const settings = { version: 1, appearance: { theme: 'light' }, csfloat: { protection: false } };
  writeFileSync(join(folder, 'settings.json'), JSON.stringify(settings));
  const { window, ended } = await open();
  expect(platform.opened?.colours.scheme).toBe('light');
  // The engine is a process of its own and gets the stored value only once it runs, so the
  // question is repeated until the answer holds it.
  await vi.waitFor(
    async () =>
      expect(await window.ask({ type: 'accounts.list' })).toContainEqual({
        type: 'csfloat.protection',
        enabled: false,
      }),
    patiently,
  );

  await window.ask({ type: 'settings.write', appearance: { theme: 'system' } });
  await vi.waitFor(
    () =>
      expect(window.setColours).toHaveBeenCalledWith(expect.objectContaining({ scheme: 'system' })),
    patiently,
  );
  platform.quit();
  await ended;
});

test("a quit waits for the member's new token, since the website has voided the old one", async () => {
  // A vault of the test's own puts the old token into the file before the desk starts and reads
  // it.
  const vault = new CredentialsVault(join(folder, 'credentials.enc.json'), platform.encryption);
  await vault.set(MEMBER_REFRESH_TOKEN_KEY, 'old');
  // With an engine on another host there is nothing else to wait for.
  const engine = { kind: 'remote', url: 'https://engine.example', label: 'Attic' };
  writeFileSync(join(folder, 'settings.json'), JSON.stringify({ version: 1, engine }));
  // This network quits the desk while the token request is still open, and answers only after the
  // platform was told to close. The new token thus arrives in the middle of the shutdown, and the
  // run may not end before it is stored.
  await run(false, async (url) => {
    if (!url.endsWith('/token')) return nobody();
    await new Promise<void>((closed) => {
      // setImmediate lets the close return first, so the answer comes a turn later.
      platform.close.mockImplementation(async () => void setImmediate(closed));
      platform.quit();
    });
    const tokens = { access_token: 'a', refresh_token: 'new', token_type: 'bearer' };
    return Response.json({ ...tokens, expires_in: 3600 });
  });
  const kept = JSON.parse(readFileSync(join(folder, 'credentials.enc.json'), 'utf8'));
  // The played encryption leaves the plain bytes, which the file holds as base64.
  expect(atob(kept[MEMBER_REFRESH_TOKEN_KEY])).toBe('new');
});

test('a build without addresses for the maker offers none of his services', async () => {
  const ended = run(true, nobody, false);
  const { window } = platform;
  await vi.waitFor(() => expect(window.page).toBeDefined(), patiently);
  expect(await window.ask({ type: 'kestrova.signIn' })).toMatchObject({ state: 'absent' });
  expect(await window.ask({ type: 'release.status' })).toMatchObject({
    hasNotes: false,
    update: { phase: 'disabled', reason: 'Not available in this build' },
  });
  // A catalogue that was never asked for is not out of reach.
  expect(await window.ask({ type: 'catalogue.status' })).toMatchObject({ stale: false });
  platform.quit();
  await ended;
});

test('an installed desk offers no developer tools', async () => {
  const ended = run(true);
  // Nothing is awaited between run and these lines, so startApp has to open the window and
  // register its quit listener before it first yields. Otherwise opened would be undefined and the
  // quit would go unheard.
  expect(platform.opened?.developerTools).toBe(false);
  platform.quit();
  await ended;
});

test('a window that cannot open ends the desk with its reason', async () => {
  // Replaces the method on this one platform only; the next test gets a new one.
  platform.openWindow = async () => {
    throw new Error('No screen.');
  };
  await expect(run()).rejects.toThrow('No screen.');
});
