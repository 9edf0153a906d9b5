import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import puppeteer, { type Browser, type Page } from 'puppeteer-core';
import { build, type PreviewServer, preview } from 'vite';
import { afterAll, afterEach, beforeAll } from 'vitest';
import type { ChangeNotification } from '#shared/notices.ts';
import type { ThemeId } from '#shared/themes/theme.ts';
import { StandIn } from './stand-in.ts';

const RENDERER = join(import.meta.dirname, '..');

/** A stage for one test file: the shipped window in a real browser, over a shell that tests play. */
export interface Stage {
  /** Opens the window; its commands reach `shell` in the test's own process. */
  openWindow(shell: StandIn): Promise<Page>;
  /** Opens one part of the window by itself, from `testing/scenes`. */
  openScene(name: string, shell?: StandIn, theme?: ThemeId): Promise<Page>;
}

export function setStage(): Stage {
  const outDir = join(tmpdir(), `kestrova-stage-${process.pid}-${Date.now()}`);
  let server: PreviewServer;
  let browser: Browser;

  beforeAll(async () => {
    await buildWindow(outDir);
    server = await preview({
      configFile: false,
      root: RENDERER,
      logLevel: 'error',
      build: { outDir },
      preview: { host: '127.0.0.1', port: 0 },
    });
    browser = await puppeteer.launch({
      executablePath: process.env.KESTROVA_BROWSER ?? '/usr/bin/chromium',
      args: process.getuid?.() === 0 ? ['--no-sandbox'] : [],
      defaultViewport: { width: 1240, height: 820 },
    });
  });

  afterEach(async () => {
    const [blank, ...pages] = await browser.pages();
    await Promise.all(pages.map((page) => page.close()));
    await blank?.goto('about:blank');
  });

  afterAll(async () => {
    await browser?.close();
    await server?.close();
    await rm(outDir, { recursive: true, force: true });
  });

  async function open(path: string, shell: StandIn): Promise<Page> {
    const page = await browser.newPage();
    await connect(page, shell);
    await page.goto(new URL(path, server.resolvedUrls?.local[0]).href);
    return page;
  }

  return {
    openWindow: (shell) => open('index.html', shell),
    openScene: (name, shell = new StandIn(), theme = 'dark') =>
      open(`testing/scene.html?scene=${name}&theme=${theme}`, shell),
  };
}

async function buildWindow(outDir: string): Promise<void> {
  const nodeEnv = process.env.NODE_ENV;
  // The test runner's own value would build the slow development form of React.
  process.env.NODE_ENV = 'production';
  try {
    await build({
      configFile: false,
      root: RENDERER,
      base: './',
      logLevel: 'error',
      build: {
        outDir,
        target: 'chrome120',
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
