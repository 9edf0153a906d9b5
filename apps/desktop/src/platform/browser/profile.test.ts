import { spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  copyFileSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readlinkSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { homedir, hostname, tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { prepareProfile, profileFolder } from './profile.ts';

let profile: string;
let lock: string;
beforeEach(() => {
  profile = mkdtempSync(join(tmpdir(), 'kestrova-Jörg-'));
  lock = join(profile, 'SingletonLock');
});
afterEach(() => rmSync(profile, { recursive: true }));

const prepare = () => prepareProfile(profile, new AbortController().signal);

// Windows has a file in its place.
const hasLock = process.platform !== 'win32';

test.runIf(hasLock)('a profile is free although the computer has a new name', async () => {
  symlinkSync('old-name-4194304999', lock);
  await prepare();
  expect(readdirSync(profile)).toEqual(['Default']);
});

test.runIf(hasLock)('a browser that still ends is waited for', async () => {
  symlinkSync(`${hostname()}-${process.pid}`, lock);
  let isGone = false;
  setTimeout(() => {
    isGone = true;
    rmSync(lock);
  }, 150);
  await prepare();
  expect(isGone).toBe(true);
});

test.runIf(hasLock)("a dead browser's lock is the next one's to judge", async () => {
  symlinkSync(`${hostname()}-4194304999`, lock);
  await prepare();
  expect(readlinkSync(lock)).toContain('4194304999');
});

test.runIf(hasLock)(
  'a lock whose number belongs to another program since a power cut is taken away',
  async () => {
    symlinkSync(`${hostname()}-${process.pid}`, lock);
    symlinkSync('/tmp/gone-with-the-power/SingletonSocket', join(profile, 'SingletonSocket'));
    expect(await prepare()).toBe(true);
    expect(readdirSync(profile)).not.toContain('SingletonLock');
  },
);

/** A deaf browser of that profile, to which the lock of ours leads. */
async function startBrowser(usedProfile: string, computer = hostname()) {
  const listens = `process.on('SIGTERM', () => {}); net.createServer().listen('SingletonSocket', () => console.log())`;
  const args = ['-e', listens, '--', `--user-data-dir=${usedProfile}`];
  const browser = spawn(process.execPath, args, { cwd: profile });
  onTestFinished(() => void browser.kill('SIGKILL'));
  await once(browser.stdout, 'data');
  symlinkSync(`${computer}-${browser.pid}`, lock);
  return browser;
}

test.runIf(hasLock).each([
  ['this computer', hostname()],
  ['a computer with another name by now', 'old-name'],
])(
  'a browser that has outlived its desk on %s is ended, even a deaf one',
  async (_on, computer) => {
    // A desk that no terminal started may have no language, and then sees no "ö".
    vi.stubEnv('LC_ALL', 'C');
    onTestFinished(() => void vi.unstubAllEnvs());
    const lastBrowser = await startBrowser(profile, computer);
    const ended = once(lastBrowser, 'exit');
    expect(await prepare()).toBe(true);
    expect(await ended).toEqual([null, 'SIGKILL']);
  },
);

test.runIf(hasLock)('a copy of a desk at work leaves the browser of that desk alone', async () => {
  const othersBrowser = await startBrowser('/somewhere/else');
  expect(await prepare()).toBe(false);
  expect(othersBrowser.signalCode).toBeNull();
});

test.runIf(process.platform === 'linux')(
  'on Windows a browser is waited for while it holds its file, and not after a power cut',
  async () => {
    const platform = vi.spyOn(process, 'platform', 'get').mockReturnValue('win32');
    onTestFinished(() => platform.mockRestore());
    const file = join(profile, 'lockfile');
    // Linux lets nobody write to a program that runs.
    copyFileSync('/bin/sleep', file);
    await once(spawn(file, ['0.3']), 'spawn');
    expect(await prepare()).toBe(true);
    expect(prepare()).toBeUndefined();
  },
);

test('each browser has a profile of its own, and a snap has it where it may write', () => {
  const programs = mkdtempSync(join(tmpdir(), 'kestrova-programs-'));
  onTestFinished(() => rmSync(programs, { recursive: true }));
  const folderOf = (name: string, text = '') => {
    const program = join(programs, name);
    mkdirSync(dirname(program), { recursive: true });
    writeFileSync(program, text);
    return profileFolder(program, '/home/anna/.config/Kestrova');
  };
  const names = [
    'Microsoft/Edge/Application/msedge.exe',
    'microsoft-edge',
    'Google/Chrome/Application/chrome.exe',
    'google-chrome-stable',
    'Chromium/Application/chrome.exe',
    'bin/chromium',
  ];
  expect(names.map((name) => basename(folderOf(name)))).toEqual([
    'browser-edge',
    'browser-edge',
    'browser-chrome',
    'browser-chrome',
    'browser',
    'browser',
  ]);
  const ofSnap = join(homedir(), 'snap', 'chromium', 'common');
  const script = '#!/bin/sh\nexec /snap/bin/chromium "$@"\n';
  expect(dirname(folderOf('chromium-browser', script))).toBe(ofSnap);
  expect(dirname(folderOf('snap'))).toBe(ofSnap);
});
