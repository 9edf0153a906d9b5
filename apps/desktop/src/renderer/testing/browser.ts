import { existsSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import puppeteer, { type Page } from 'puppeteer-core';
// biome-ignore lint/style/noRestrictedImports: this runs beside the page, in a process of its own.
import { findBrowser, NOTHING_AHEAD } from '#platform/browsers.ts';
import type { ChangeNotification } from '#shared/notices.ts';
import { patiently } from '#shared/testing.ts';
import type { ThemeId } from '#shared/themes/theme.ts';
import { lookAtChanges } from './looks.ts';
import { StandIn } from './stand-in.ts';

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

/** Shows the window that is served at `address`; without one, it is built and served for this browser. */
export async function openBrowser(address?: string): Promise<WindowBrowser> {
  const served = address ? undefined : await serveWindow();
  const browser = await puppeteer.launch({
    timeout: patiently.timeout,
    // Without its other end the browser goes by itself, whatever ended the process.
    pipe: true,
    // A bench measures the browser that shows the desk.
    ...(address ? browserWithoutWindows() : { executablePath: findBrowser() }),
    args: [NOTHING_AHEAD, ...(process.getuid?.() === 0 ? ['--no-sandbox'] : [])],
    defaultViewport: { width: 1240, height: 820 },
  });

  async function open(path: string, shell: StandIn, before?: () => void): Promise<Page> {
    const context = await browser.createBrowserContext();
    const page = await context.newPage();
    page.setDefaultTimeout(patiently.timeout);
    await lookAtChanges(page);
    await connect(page, shell);
    if (before) await page.evaluateOnNewDocument(before);
    await page.goto(new URL(path, address ?? served?.address).href);
    // A page counts as loaded before its scripts have drawn anything.
    await page.waitForSelector('#root > *');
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
      await served?.close();
    },
  };
}

/**
 * Debian has Chromium also as a program that only draws pages. Without a window around each of them a
 * test takes a fifth less. Elsewhere the desk's own browser does as well.
 */
function browserWithoutWindows() {
  const executablePath = (process.env.PATH ?? '')
    .split(delimiter)
    .map((folder) => join(folder, 'chromium-headless-shell'))
    .find((program) => existsSync(program));
  return executablePath
    ? { executablePath, headless: 'shell' as const }
    : { executablePath: findBrowser() };
}

/** The builder is loaded only where it is needed, since that takes as long as many a test. */
async function serveWindow() {
  const { serveWindow } = await import('./served-window.ts');
  return serveWindow();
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
