import { execFileSync } from 'node:child_process';
import { join } from 'node:path';
import { expect, test } from 'vitest';

const root = join(import.meta.dirname, '..');

test('a record survives being killed in the middle of its work', { timeout: 60_000 }, () => {
  const soak = ['scripts/run.js', 'bench/record-crashes.soak.ts', '8', '1'];
  const output = execFileSync(process.execPath, soak, { cwd: root, encoding: 'utf8' });
  expect(output).toMatch(/^8 kills during \d+ pieces of work: nothing lost, nothing torn\.$/m);
});
