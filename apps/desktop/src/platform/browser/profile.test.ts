import { mkdtempSync, readdirSync, readlinkSync, rmSync, symlinkSync } from 'node:fs';
import { hostname, tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { prepareProfile } from './profile.ts';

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
