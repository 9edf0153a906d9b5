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
import { afterEach, beforeEach, expect, test } from 'vitest';
import { processSuffix, replaceFile, replaceFileSync, uniqueSuffix } from './files.ts';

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

test('a private text is never written into a sibling that others may read', () => {
  const leftover = file + processSuffix();
  writeFileSync(leftover, 'from a crash');
  chmodSync(leftover, 0o666);
  replaceFileSync(file, 'private', { suffix: processSuffix(), ownerOnly: true });
  expect(statSync(file).mode & 0o777).toBe(0o600);
  expect(readFileSync(file, 'utf8')).toBe('private');
});

test('a write that fails says so and leaves no sibling', async () => {
  mkdirSync(join(file, 'in the way'), { recursive: true });
  expect(() => replaceFileSync(file, 'text', { suffix: '.tmp' })).toThrow();
  await expect(replaceFile(file, 'text', { suffix: '.tmp' })).rejects.toThrow();
  expect(readdirSync(folder)).toEqual(['document.json']);
});
