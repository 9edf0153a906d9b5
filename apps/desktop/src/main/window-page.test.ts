import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { WINDOW_ORIGIN, windowFiles } from './window-page.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'kestrova-page-'));
  mkdirSync(join(folder, 'window'));
  writeFileSync(join(folder, 'window', 'index.html'), '<title>Desk</title>');
  writeFileSync(join(folder, 'settings.json'), '{}');
});
afterEach(() => rmSync(folder, { recursive: true }));

test('the page comes with a policy that lets it open and embed nothing', async () => {
  const { status, headers, body } = await windowFiles(join(folder, 'window'))(
    `${WINDOW_ORIGIN}/index.html?any#where`,
  );
  expect([status, String(body)]).toEqual([200, '<title>Desk</title>']);
  expect(headers['content-security-policy']).toMatch(/object-src 'none'.*sandbox/);
  expect(headers['content-security-policy']).not.toContain('allow-popups');
});

test.each([
  '/missing.js',
  '/../settings.json',
  '/%2e%2e/settings.json',
  '/..%2fsettings.json',
  '/x/..%5c..%5c..%2fsettings.json',
  '/%00.html',
])('%s finds nothing outside the folder', async (path) => {
  const { status } = await windowFiles(join(folder, 'window'))(`${WINDOW_ORIGIN}${path}`);
  expect(status).toBe(404);
});
