import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import puppeteer, { type Page } from 'puppeteer-core';
import { build, preview } from 'vite';
// biome-ignore lint/style/noRestrictedImports: this runs beside the page, in a process of its own.
import { findBrowser, NOTHING_AHEAD } from '#platform/browsers.ts';
import type { ChangeNotification } from '#shared/notices.ts';
import { patiently } from '#shared/testing.ts';
import type { ThemeId } from '#shared/themes/theme.ts';
import { StandIn } from './stand-in.ts';

const RENDERER = resolve('apps/desktop/src/renderer');

const TESTS_EXTENSION = {
  find: /^.*\/extensions\/supplied\.ts$/,
  replacement: join(RENDERER, 'testing/extension.tsx'),
};

/** The shipped window in a real browser, over a shell that the caller plays. */
export interface WindowBrowser {
  /**
   * Opens the window; its commands reach `shell` in the caller's own process. `before` runs in the
   * page, ahead of the window's own scripts.
   */
  openWindow(shell: StandIn, options?: { before?: () => void }): Promise<Page>;
  /** Opens one part of the window by itself, from `testing/scenes`. */
  openScene(name: string, shell?: StandIn, theme?: ThemeId): Promise<Page>;
  /** Closes every page that was opened. */
  clear(): Promise<void>;
  close(): Promise<void>;
}

/** Builds the window and serves it on loopback; `extended`, with the tests' extension in it. */
export async function serveWindow({ extended = false } = {}) {
  const outDir = join(tmpdir(), `kestrova-stage-${process.pid}-${Date.now()}`);
  await buildWindow(outDir, extended);
  const server = await preview({
    configFile: false,
    root: RENDERER,
    logLevel: 'error',
    build: { outDir },
    preview: { host: '127.0.0.1', port: 0 },
  });
  return {
    urlOf: (path: string) => new URL(path, server.resolvedUrls?.local[0]).href,
    async close() {
      await server.close();
      await rm(outDir, { recursive: true, force: true });
    },
  };
}

export async function openBrowser(): Promise<WindowBrowser> {
  const server = await serveWindow();
  const browser = await puppeteer.launch({
    timeout: patiently.timeout,
    executablePath: findBrowser(),
    args: [NOTHING_AHEAD, ...(process.getuid?.() === 0 ? ['--no-sandbox'] : [])],
    defaultViewport: { width: 1240, height: 820 },
  });

  async function open(path: string, shell: StandIn, before?: () => void): Promise<Page> {
    const context = await browser.createBrowserContext();
    const page = await context.newPage();
    page.setDefaultTimeout(patiently.timeout);
    await connect(page, shell);
    if (before) await page.evaluateOnNewDocument(before);
    await page.goto(server.urlOf(path));
    return page;
  }

  return {
    openWindow: (shell, { before } = {}) => open('index.html', shell, before),
    openScene: (name, shell = new StandIn(), theme = 'dark') =>
      open(`testing/scene.html?scene=${name}&theme=${theme}`, shell),
    async clear() {
      const [, ...contexts] = browser.browserContexts();
      await Promise.all(contexts.map((context) => context.close()));
    },
    async close() {
      await browser.close();
      await server.close();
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

/** Gives the page a `trading` object whose other end is the test's own shell. */
async function connect(page: Page, shell: StandIn): Promise<void> {
  await page.exposeFunction('standInInvoke', (command: { type: string }) => shell.invoke(command));
  await page.evaluateOnNewDocument(() => {
    const listeners = new Set<(notice: unknown) => void>();
    Object.assign(window, {
      trading: {
        invoke: (command: unknown) =>
          (window as unknown as { standInInvoke(command: unknown): unknown }).standInInvoke(
            command,
          ),
        subscribe(listener: (notice: unknown) => void) {
          listeners.add(listener);
          return () => listeners.delete(listener);
        },
      },
      standInNotify(notice: unknown) {
        for (const listener of [...listeners]) listener(notice);
      },
    });
  });
  const stop = shell.subscribe((notice) => {
    page
      .evaluate((sent: ChangeNotification) => {
        (window as unknown as { standInNotify(notice: unknown): void }).standInNotify(sent);
      }, notice)
      .catch(() => {
        // The page has closed or is loading anew; a real window would miss it too.
      });
  });
  page.once('close', stop);
}
