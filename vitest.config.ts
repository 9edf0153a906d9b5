import { availableParallelism } from 'node:os';
import { defineConfig } from 'vitest/config';

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: 'rules',
          include: ['**/*.test.{ts,tsx}'],
          exclude: ['**/node_modules/**', 'dist/**', '**/*.browser.test.{ts,tsx}'],
          // Many run the whole engine through simulated hours, on a machine that may be busy.
          testTimeout: 240_000,
          hookTimeout: 240_000,
        },
      },
      {
        // These drive a real browser or the whole desk, so they need time and a built tree.
        test: {
          name: 'browser',
          include: ['**/*.browser.test.{ts,tsx}'],
          exclude: ['**/node_modules/**', 'dist/**'],
          testTimeout: 120_000,
          hookTimeout: 120_000,
          // A desk is three processes and a browser.
          maxWorkers: Math.ceil(availableParallelism() / 3),
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
});
