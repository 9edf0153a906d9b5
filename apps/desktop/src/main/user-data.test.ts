/*
 * Tests where the desk keeps its data and who may read it, on real folders below a temporary home
 * that is made and removed for each test. Expectations about file modes apply only where the
 * system has them.
 */
import { chmodSync, mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { hasFileModes } from '#shared/testing.ts';
import { keepFromOthers, openUserData } from './user-data.ts';

let home: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'kestrova-home-'));
});
afterEach(() => rmSync(home, { recursive: true }));

test.each([
  ['the installed desk', true, undefined, 'Kestrova'],
  ['a development build', false, undefined, 'Kestrova Development'],
  ['a desk that is told where', true, 'elsewhere', 'elsewhere'],
])('%s keeps its data in a folder of its own', (_desk, packaged, named, folder) => {
  const explicit = named && join(home, named);
  expect(openUserData(packaged, explicit, home)).toBe(join(home, folder));
  if (hasFileModes) expect(statSync(join(home, folder)).mode & 0o777).toBe(0o700);
});

test('a folder that cannot be had is refused by name', () => {
  const file = join(home, 'file');
  writeFileSync(file, '');
  expect(() => openUserData(true, file, home)).toThrow(`cannot keep its data in ${file}. `);
  expect(() => openUserData(true, '', home)).toThrow('Name a folder');
});

test.runIf(hasFileModes)(
  'in a folder that others may read, only the files of the desk are closed',
  () => {
    // A temporary folder starts out closed to others, and `keepFromOthers` would then return
    // before it looked at a single file.
    chmodSync(home, 0o755);
    for (const name of ['trading.sqlite', 'letter.txt']) {
      writeFileSync(join(home, name), '', { mode: 0o644 });
    }
    // The umask belongs to the whole process, so it is put back before the rights are compared.
    const before = process.umask();
    keepFromOthers(home);
    writeFileSync(join(home, 'new'), '');
    process.umask(before);
    const rights = (name: string) => statSync(join(home, name)).mode & 0o777;
    // The desk's own file goes from 644 to 600, the stranger's letter keeps 644, and the new file
    // gets 600 from the umask alone.
    expect(['trading.sqlite', 'letter.txt', 'new'].map(rights)).toEqual([0o600, 0o644, 0o600]);
  },
);
