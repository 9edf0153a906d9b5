/*
 * Builds the window and the scene page into a temporary folder and serves them until the caller
 * closes the server, which also deletes the folder.
 */
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { build, preview } from 'vite';

/**
 * Resolved against the working directory, so the process has to start at the root of the
 * repository.
 */
const RENDERER = resolve('apps/desktop/src/renderer');

/**
 * An alias replaces only what its pattern matches, so the pattern spans the whole import path.
 */
const TESTS_EXTENSION = {
  find: /^.*\/extensions\/supplied\.ts$/,
  replacement: join(RENDERER, 'testing/extension.tsx'),
};

/** Builds the window and serves it on loopback; `extended`, with the tests' extension in it. */
export async function serveWindow({ extended = false } = {}) {
  // Process id and time keep the folders of parallel or repeated runs apart.
  const outDir = join(tmpdir(), `kestrova-stage-${process.pid}-${Date.now()}`);
  await buildWindow(outDir, extended);
  // Port 0 lets the system pick a free one, so the address is known only afterwards.
  const server = await preview({
    configFile: false,
    root: RENDERER,
    logLevel: 'error',
    build: { outDir },
    preview: { host: '127.0.0.1', port: 0 },
  });
  return {
    address: server.resolvedUrls?.local[0] ?? '',
    async close() {
      await server.close();
      await rm(outDir, { recursive: true, force: true });
    },
  };
}

async function buildWindow(outDir: string, extended: boolean): Promise<void> {
  const nodeEnv = process.env.NODE_ENV;
  // The test runner's own value would build the slow development form of React.
  process.env.NODE_ENV = 'production';
  try {
    await build({
      configFile: false,
      root: RENDERER,
      base: './',
      resolve: { alias: extended ? [TESTS_EXTENSION] : [] },
      logLevel: 'error',
      build: {
        outDir,
        target: 'chrome125',
        rolldownOptions: {
          input: [join(RENDERER, 'index.html'), join(RENDERER, 'testing/scene.html')],
        },
      },
    });
  } finally {
    process.env.NODE_ENV = nodeEnv;
  }
}
