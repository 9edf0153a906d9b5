import { execFileSync } from 'node:child_process';
import { join } from 'node:path';
import { build } from 'vite';
import { expect, test } from 'vitest';

const root = join(import.meta.dirname, '..');

test('a record survives being killed in the middle of its work', async () => {
  // This one program alone: building the desk anew would take it away from under other tests.
  const outDir = join(root, 'dist/record-crashes');
  await build({
    root,
    configFile: false,
    publicDir: false,
    logLevel: 'warn',
    build: { ssr: 'bench/record-crashes.soak.ts', outDir },
  });
  const soak = [join(outDir, 'record-crashes.soak.js'), '8', '1'];
  const output = execFileSync(process.execPath, soak, { encoding: 'utf8' });
  expect(output).toMatch(/^8 kills during [1-9]\d* pieces of work: nothing lost, nothing torn\.$/m);
});
