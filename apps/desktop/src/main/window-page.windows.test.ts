import { expect, test, vi } from 'vitest';
import { WINDOW_ORIGIN, windowFiles } from './window-page.ts';

vi.mock('node:path', async (load) => (await load<typeof import('node:path')>()).win32);
vi.mock('node:fs/promises', () => ({ readFile: async (path: string) => path }));

test.each([
  '//..%2f..%2fpackage.json',
  '/%5c..%5c..%5cpackage.json',
  '/x%5c..%5c..%5cpackage.json',
])('with the paths of Windows, %s stays in the folder', async (path) => {
  const { body } = await windowFiles('C:\\desk\\dist\\window')(`${WINDOW_ORIGIN}${path}`);
  expect(body).toBe('C:\\desk\\dist\\window\\package.json');
});
