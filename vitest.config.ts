import { availableParallelism } from 'node:os';
import { defineConfig } from 'vitest/config';
import { patiently } from './shared/testing.ts';

/** Some tests run whole days of the engine or of a desk, on a machine that may be busy. */
const patience = { testTimeout: 900_000, hookTimeout: 900_000, expect: { poll: patiently } };

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: 'rules',
          include: ['**/*.test.{ts,tsx}'],
          exclude: ['**/node_modules/**', 'dist/**', '**/*.browser.test.{ts,tsx}'],
          ...patience,
        },
      },
      {
        // These drive a real browser or the whole desk, so they need a built tree.
        test: {
          name: 'browser',
          include: ['**/*.browser.test.{ts,tsx}'],
          exclude: ['**/node_modules/**', 'dist/**'],
          ...patience,
          globalSetup: 'apps/desktop/src/renderer/testing/for-all-files.ts',
          // A desk is two processes and a browser.
          maxWorkers: Math.ceil(availableParallelism() / 3),
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
});
