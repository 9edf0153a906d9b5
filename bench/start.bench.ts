import { spawn } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { startApp } from '#main/start.ts';
import { BrowserHost } from '#platform/browser-host.ts';
import { findBrowser, NOTHING_AHEAD } from '#platform/browsers.ts';
import type { DesktopWindow, Platform } from '#platform/platform.ts';
import { POST_TO_SHELL } from '#shared/page-port.ts';
import { percentile, print } from './figures.ts';

/** How long the desk takes from its process's first moment until its window reads "Ready". */

const ROUNDS = 9;
const MOST_TIMES_BLANK = 1.3;
const built = join(import.meta.dirname, '..');
const SHOWN = 'shown';

/** Tells the shell over the bridge's own wire, as soon as the page shows the word. */
const READY_WATCH = `{
  const post = globalThis.${POST_TO_SHELL};
  new MutationObserver((_, observer) => {
    if (document.querySelector('.status-line')?.textContent !== 'Ready') return;
    observer.disconnect();
    post(JSON.stringify({ id: 0, channel: '${SHOWN}' }));
  }).observe(document, { subtree: true, childList: true, characterData: true });
}`;

async function showDesk(userData: string): Promise<void> {
  const host = await BrowserHost.start({ userData, headless: true, openLink: async () => {} });
  if (!host) throw new Error('Another desk runs on this folder.');
  let quit = () => {};
  const platform: Platform = {
    mayAskForKeyring: () => host.mayAskForKeyring(),
    encryption: host.encryption,
    openLink: host.openLink,
    openPrivateWindow: (options) => host.openPrivateWindow(options),
    onResume: () => {},
    close: () => host.close(),
    onQuitRequest: (listener) => {
      quit = listener;
    },
    async openWindow(options): Promise<DesktopWindow> {
      const window = await host.openWindow(options);
      return {
        send: (channel, payload) => window.send(channel, payload),
        openForeignPage: (source) => window.openForeignPage(source),
        setColours: (colours) => window.setColours(colours),
        onState: (listener) => window.onState(listener),
        load: (page) =>
          window.load({
            ...page,
            bridge: `${READY_WATCH}${page.bridge}`,
            answers: {
              ...page.answers,
              [SHOWN]: async () => {
                process.send?.(SHOWN);
                quit();
              },
            },
          }),
      };
    },
  };
  await startApp({
    platform,
    userData,
    built,
    engineEntry: join(built, 'engine-runtime.js'),
    send: async () => new Response(null, { status: 503 }),
    hasMaker: true,
    installation: null,
  });
}

async function showBlankPage(userDataDir: string): Promise<void> {
  // Loaded here, since the desk does without it.
  const { default: puppeteer } = await import('puppeteer-core');
  const browser = await puppeteer.launch({
    executablePath: findBrowser(),
    pipe: true,
    headless: true,
    userDataDir,
    args: [NOTHING_AHEAD, ...(process.getuid?.() === 0 ? ['--no-sandbox'] : [])],
  });
  const [page] = await browser.pages();
  await page?.goto('data:text/html,');
  process.send?.(SHOWN);
  await browser.close();
}

/** Milliseconds from the start of a process of its own until it has shown its page. */
async function measure(what: string): Promise<number> {
  const folder = mkdtempSync(join(tmpdir(), 'kestrova-bench-'));
  const start = performance.now();
  const child = spawn(process.execPath, [import.meta.filename, what, folder], {
    stdio: ['ignore', 'ignore', 'pipe', 'ipc'],
  });
  let complaints = '';
  child.stderr?.on('data', (text) => {
    complaints += text;
  });
  const shown = new Promise<number>((resolve, reject) => {
    child.once('message', () => resolve(performance.now() - start));
    child.once('exit', () => reject(new Error(`The ${what} was never shown. ${complaints}`)));
  });
  const ended = new Promise((resolve) => child.once('close', resolve));
  const duration = await shown;
  await ended;
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
  return duration;
}

const [what, folder = ''] = process.argv.slice(2);
if (what === 'desk') {
  await showDesk(folder);
  process.exit();
} else if (what === 'blank page') {
  await showBlankPage(folder);
  process.exit();
} else {
  const desk: number[] = [];
  const blank: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    blank.push(await measure('blank page'));
    desk.push(await measure('desk'));
  }
  const [ready, bare] = [percentile(desk, 0.5), percentile(blank, 0.5)];
  print(
    `start to "Ready": ${(ready / bare).toFixed(2)} times a blank page (${ready.toFixed(0)} ms to ${bare.toFixed(0)} ms)`,
    ready > MOST_TIMES_BLANK * bare && `take at most ${MOST_TIMES_BLANK} times as long`,
  );
}
