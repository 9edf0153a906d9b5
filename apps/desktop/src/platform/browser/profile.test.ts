import { once } from 'node:events';
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readlinkSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { createServer } from 'node:net';
import { homedir, hostname, tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test } from 'vitest';
import { prepareProfile, profileFolder } from './profile.ts';

let profile: string;
let lock: string;
beforeEach(() => {
  profile = mkdtempSync(join(tmpdir(), 'kestrova-profile-'));
  lock = join(profile, 'SingletonLock');
});
afterEach(() => rmSync(profile, { recursive: true }));

// Windows lets go of a profile by itself.
const hasLock = process.platform !== 'win32';

test.runIf(hasLock)('a profile is free although the computer has a new name', async () => {
  symlinkSync('old-name-1', lock);
  await prepareProfile(profile);
  expect(readdirSync(profile)).toEqual(['Default']);
});

test.runIf(hasLock)('a browser that still ends is waited for', async () => {
  symlinkSync(`${hostname()}-${process.pid}`, lock);
  let isGone = false;
  setTimeout(() => {
    isGone = true;
    rmSync(lock);
  }, 150);
  await prepareProfile(profile);
  expect(isGone).toBe(true);
});

test.runIf(hasLock)("a dead browser's lock is the next one's to judge", async () => {
  symlinkSync(`${hostname()}-4194304999`, lock);
  await prepareProfile(profile);
  expect(readlinkSync(lock)).toContain('4194304999');
});

test.runIf(hasLock)(
  'a lock whose number belongs to another program since a power cut is taken away',
  async () => {
    const socket = join(profile, 'SingletonSocket');
    const lastBrowser = createServer().listen(socket);
    onTestFinished(() => void lastBrowser.close());
    await once(lastBrowser, 'listening');
    symlinkSync(`${hostname()}-${process.pid}`, lock);
    await prepareProfile(profile);
    expect(readdirSync(profile)).toContain('SingletonLock');

    rmSync(socket);
    symlinkSync('/tmp/gone-with-the-power/SingletonSocket', socket);
    await prepareProfile(profile);
    expect(readdirSync(profile)).not.toContain('SingletonLock');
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
