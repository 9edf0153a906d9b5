/*
 * Runs SettingsStore against real files in a temporary folder that is made anew for each test. The
 * cases load absent, damaged and unreadable documents and make writes that are refused or fail,
 * then compare the settings in force with what lies on disk. The clock is fixed, so the name of a
 * file moved aside can be spelled out in full.
 */
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { DEFAULT_SETTINGS, launchFor } from '#shared/answers/settings.ts';
import { hasFileModes, hasLinks } from '#shared/testing.ts';
import { SettingsStore } from './store.ts';

let folder: string;
let file: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'kestrova-settings-'));
  file = join(folder, 'settings.json');
});

afterEach(() => {
  rmSync(folder, { recursive: true });
  vi.restoreAllMocks();
});

/**
 * Each call gives a store that has loaded nothing yet, as at a new start of the desk.
 */
const openStore = () => new SettingsStore(file, () => new Date('2026-03-01T10:20:30.456Z'));

function loadFrom(document: unknown) {
  writeFileSync(file, JSON.stringify(document));
  const store = openStore();
  expect(store.load()).toBe('loaded');
  return store.current();
}

test('without a file the defaults apply, and only a write makes one', () => {
  const store = openStore();
  expect(store.load()).toBe('absent');
  expect(store.current()).toEqual(DEFAULT_SETTINGS);
  store.pinBaseCurrency('EUR');
  // No account has an entry, so this returns the current settings without a write; the file comes
  // from the pin above.
  store.forgetAccount('nobody');
  expect(readdirSync(folder)).toEqual(['settings.json']);
  if (hasFileModes) expect(statSync(file).mode & 0o777).toBe(0o600);

  const next = openStore();
  next.load();
  expect(next.current()).toEqual(store.current());
});

test('a damaged document loses only what is damaged, and stays as it is on disk', () => {
  const document = {
    version: 2,
    appearance: { theme: 'blue' },
    accounts: { trader: { signIn: false, colour: 'red' }, '': {}, broken: 7 },
    currency: { base: 'eur', baseSource: 'chosen', showAccountPagesInBase: true },
    csfloat: { protection: false },
    engine: { kind: 'remote', url: 'ftp://host', label: 'Attic' },
    prompts: 'none',
    time: { zone: 'Mars/Base' },
    appliedValue: { sameStickerPercent: 150, mixedStickerPercent: 12.5, charmPercent: 0 },
  };
  // Sections read field by field lose single fields: 150 percent falls back to 20 while 12.5 and 0
  // stay, and 'eur' becomes null while its neighbours are kept. The engine and the zone fall back
  // whole. Of the accounts, the empty key and the number 7 are dropped, and trader gets the
  // default for its missing cs2.
  expect(loadFrom(document)).toEqual({
    version: 1,
    appearance: { theme: 'dark' },
    accounts: { trader: { signIn: false, cs2: true } },
    currency: { base: null, baseSource: 'chosen', showAccountPagesInBase: true },
    csfloat: { protection: false },
    engine: { kind: 'local' },
    prompts: { kestrovaSignIn: 'show' },
    time: { zone: null },
    appliedValue: { sameStickerPercent: 20, mixedStickerPercent: 12.5, charmPercent: 0 },
  });
  expect(readFileSync(file, 'utf8')).toBe(JSON.stringify(document));
});

test('a remote engine or a zone is taken whole or not at all', () => {
  const engine = { kind: 'remote', url: 'HTTPS://attic:7411', label: '' };
  const time = { zone: 'Europe/Berlin' };
  expect(loadFrom({ version: 1, engine, time })).toMatchObject({ engine, time });
  // One unknown field is enough to lose the whole: token costs the engine its address, and dst
  // costs the time its zone.
  expect(
    loadFrom({ version: 1, engine: { ...engine, token: 'x' }, time: { ...time, dst: true } }),
  ).toMatchObject({ engine: { kind: 'local' }, time: { zone: null } });
});

// The first two parse as JSON but are no settings document, for want of an object or of a numeric
// version; the third does not parse. All three read as null, which is what makes load quarantine
// them.
test.each([
  ['a list', '[]'],
  ['a version in words', '{"version":"1"}'],
  ['half a document', '{"version":1,'],
])('%s is moved aside and nothing of it is lost', (_name, text) => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  writeFileSync(file, text);
  const store = openStore();
  expect(store.load()).toBe('quarantined');
  expect(store.current()).toEqual(DEFAULT_SETTINGS);
  const aside = `${file}.corrupt-2026-03-01T10-20-30-456Z`;
  expect(readFileSync(aside, 'utf8')).toBe(text);
  expect(warn).toHaveBeenCalledWith(
    `settings.json was not readable; moved to ${aside} and the defaults apply`,
  );
});

test.runIf(hasLinks)(
  'a file that could not be read is moved aside before another takes its place',
  () => {
    vi.spyOn(console, 'warn').mockReturnValue();
    // As when the superuser once opened the desk, but a test may run as the superuser itself.
    symlinkSync(file, file);
    // The link points to itself, so reading fails with a code other than ENOENT. load still
    // answers 'absent', but notes that a file is there whose content it has not seen.
    const store = openStore();
    expect(store.load()).toBe('absent');
    expect(readdirSync(folder)).toEqual(['settings.json']);
    store.writeTime({ zone: 'Asia/Tokyo' });
    // The first write has cleared that note, so the second replaces the file without moving
    // another one aside.
    store.writeTime({ zone: null });
    expect(readdirSync(folder)).toEqual([
      'settings.json',
      'settings.json.corrupt-2026-03-01T10-20-30-456Z',
    ]);
  },
);

test.runIf(hasLinks)(
  'a file that could not be read is moved aside also after a write that failed',
  () => {
    vi.spyOn(console, 'warn').mockReturnValue();
    symlinkSync(file, file);
    const store = openStore();
    store.load();
    // With the folder gone, neither the move aside nor the save can succeed. The note of an unread
    // file is cleared only after a successful save, so the next write tries the move again.
    const away = `${folder}-away`;
    renameSync(folder, away);
    expect(() => store.writeTime({ zone: 'Asia/Tokyo' })).toThrow('could not be saved');
    renameSync(away, folder);
    store.writeTime({ zone: 'Asia/Tokyo' });
    expect(readdirSync(folder)).toHaveLength(2);
  },
);

test('a refused write changes neither the file nor the settings in force', () => {
  const store = openStore();
  store.writeTime({ zone: 'Asia/Tokyo' });
  const before = readFileSync(file, 'utf8');
  // The schema check comes first in write, before the file is touched.
  expect(() => store.writeTime({ zone: 'Mars/Base' })).toThrow('Not a time zone this build knows');
  expect(store.current().time.zone).toBe('Asia/Tokyo');
  expect(readFileSync(file, 'utf8')).toBe(before);
});

test('a file that cannot be replaced is told in a sentence, and the settings stay', () => {
  const store = openStore();
  // A folder with something in it now stands where the file belongs, and a file cannot replace it.
  mkdirSync(join(file, 'held'), { recursive: true });
  expect(() => store.writeTime({ zone: 'Asia/Tokyo' })).toThrow(
    'settings.json could not be saved, so nothing was changed.',
  );
  expect(store.current().time.zone).toBeNull();
});

test('a base currency, once set, is pinned no more', () => {
  const store = openStore();
  store.pinBaseCurrency('GBP');
  store.pinBaseCurrency('EUR');
  expect(store.current().currency).toMatchObject({ base: 'GBP', baseSource: 'first-account' });
});

test('an account is launched by its own entry only', () => {
  const store = openStore();
  store.writeLaunch('trader', { signIn: false, cs2: false });
  expect(launchFor(store.current(), 'trader')).toEqual({ signIn: false, cs2: false });
  // Plain objects inherit a property of this name, so a lookup that ignored ownership would find a
  // function instead of falling back to the defaults.
  expect(launchFor(store.current(), 'constructor')).toEqual({ signIn: true, cs2: true });
  expect(store.forgetAccount('trader').accounts).toEqual({});
});
