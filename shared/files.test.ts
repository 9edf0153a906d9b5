import {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  processSuffix,
  remove,
  removeSync,
  replaceFile,
  replaceFileSync,
  uniqueSuffix,
} from './files.ts';
import { hasFileModes } from './testing.ts';

/** Refuses the next moves and removals, as a virus scanner does that holds the file. */
const scanner = vi.hoisted(() => ({
  refusals: 0,
  before<Given extends unknown[], Result>(change: (...given: Given) => Result) {
    return (...given: Given) => {
      if (this.refusals === 0) return change(...given);
      this.refusals -= 1;
      throw Object.assign(new Error('operation not permitted'), { code: 'EPERM' });
    };
  },
}));
vi.mock('node:fs', async (load) => {
  const fs = await load<typeof import('node:fs')>();
  return { ...fs, renameSync: scanner.before(fs.renameSync), rmSync: scanner.before(fs.rmSync) };
});
vi.mock('node:fs/promises', async (load) => {
  const fs = await load<typeof import('node:fs/promises')>();
  return { ...fs, rename: scanner.before(fs.rename), rm: scanner.before(fs.rm) };
});

let folder: string;
let file: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'kestrova-files-'));
  file = join(folder, 'document.json');
});
afterEach(() => rmSync(folder, { recursive: true }));

test('writers at the same moment leave one whole text and nothing else', async () => {
  const texts = ['a', 'b', 'c', 'd'].map((letter) => letter.repeat(1_000_000));
  await Promise.all(texts.map((text) => replaceFile(file, text, { suffix: uniqueSuffix(1) })));
  expect(texts).toContain(readFileSync(file, 'utf8'));
  expect(readdirSync(folder)).toEqual(['document.json']);
});

test.runIf(hasFileModes)(
  'a private text is never written into a sibling that others may read',
  () => {
    const leftover = file + processSuffix();
    writeFileSync(leftover, 'from a crash');
    chmodSync(leftover, 0o666);
    replaceFileSync(file, 'private', { suffix: processSuffix(), ownerOnly: true });
    expect(statSync(file).mode & 0o777).toBe(0o600);
    expect(readFileSync(file, 'utf8')).toBe('private');
  },
);

test('a write that fails says so and leaves no sibling', async () => {
  mkdirSync(join(file, 'in the way'), { recursive: true });
  expect(() => replaceFileSync(file, 'text', { suffix: '.tmp' })).toThrow();
  await expect(replaceFile(file, 'text', { suffix: '.tmp' })).rejects.toThrow();
  expect(readdirSync(folder)).toEqual(['document.json']);
});

test.each([replaceFile, replaceFileSync])('a file that is held is tried again', async (replace) => {
  scanner.refusals = 2;
  await replace(file, 'text', { suffix: '.tmp' });
  expect(readFileSync(file, 'utf8')).toBe('text');
});

test.each([remove, removeSync])(
  'a folder of which something is held goes in the end',
  async (go) => {
    mkdirSync(join(file, 'within'), { recursive: true });
    scanner.refusals = 2;
    await go(file);
    expect(readdirSync(folder)).toEqual([]);
    await go(file);
  },
);
