import { mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { hasFileModes } from '#shared/testing.ts';
import { openUserData } from './user-data.ts';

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
