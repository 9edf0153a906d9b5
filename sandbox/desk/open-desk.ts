import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import puppeteer, { type Browser, type Page } from 'puppeteer-core';
import { profileFolder } from '#platform/browser/profile.ts';
import { BROWSER_MISSING, findBrowser } from '#platform/browsers.ts';
import { lookAtChanges } from '#renderer/testing/looks.ts';
import { DEFAULT_SETTINGS } from '#shared/answers/settings.ts';
import { lockFile } from '#shared/file-lock.ts';
import { runtimeLockPath } from '#shared/runtime-lock.ts';
import { patiently } from '#shared/testing.ts';

/** A running desk whose window a test can read and use. */
export interface OpenDesk {
  process: ChildProcess;
  page: Page;
  /** All that the desk has written to its console. */
  log(): string;
  /** Ends as the process does, with its exit code. */
  ended: Promise<number | null>;
  /** Closes the window as a person would, and waits for the desk to end. */
  close(): Promise<number | null>;
}

/** Asks the desk as its window does. */
export function invoke<Answer>(
  page: Page,
  command: { type: string; [field: string]: unknown },
): Promise<Answer> {
  return page.evaluate((sent) => window.trading?.invoke?.(sent), command) as Promise<Answer>;
}

/** Whether an engine has the trading record of this folder. */
export function isRecordOwned(userData: string): boolean {
  const lock = lockFile(runtimeLockPath(join(userData, 'trading.sqlite')));
  lock?.close();
  return lock === undefined;
}

/** A plain wait would sleep through a change of the words alone. */
export async function shows(page: Page, selector: string): Promise<void> {
  await page.waitForSelector(selector, { visible: true });
}

const PROGRAM = resolve('dist/sandbox/quiet-desk.js');

interface SandboxOptions {
  /** Others than the test act in it too. */
  alive?: boolean;
  /** Without the maker's services the desk is as it ships until they have an address. */
  maker?: boolean;
}

/** Starts a desk on a user-data folder. */
export function spawnDesk(
  userData: string,
  program: string,
  { alive = false, maker = true }: SandboxOptions = {},
): Omit<OpenDesk, 'page' | 'close'> {
  const desk = spawn(process.execPath, [program, '--headless', `--user-data-dir=${userData}`], {
    env: {
      ...process.env,
      ...(!alive && { KESTROVA_SANDBOX: 'quiet' }),
      ...(!maker && { KESTROVA_SANDBOX_MAKER: 'none' }),
    },
    stdio: ['ignore', 'pipe', 'pipe'],
  });
  let log = '';
  for (const stream of [desk.stdout, desk.stderr]) {
    stream.on('data', (text) => {
      log += text;
    });
  }
  const ended = once(desk, 'close').then(([code]) => code as number | null);
  return { process: desk, log: () => log, ended };
}

/** At a first start the member's prompt would cover the window. Settings that are there stay. */
function hidePrompt(userData: string): void {
  const file = join(userData, 'settings.json');
  if (existsSync(file)) return;
  mkdirSync(userData, { recursive: true });
  writeFileSync(
    file,
    JSON.stringify({ ...DEFAULT_SETTINGS, prompts: { kestrovaSignIn: 'hidden' } }),
  );
}

/** Starts the built desk on a user-data folder and finds its window. */
export async function openDesk(
  userData: string,
  program = PROGRAM,
  { prompt = false, ...sandbox }: SandboxOptions & { prompt?: boolean } = {},
): Promise<OpenDesk> {
  if (!prompt) hidePrompt(userData);
  // The browser of a desk that was killed may still answer there for a moment.
  rmSync(portFile(userData), { force: true });
  const desk = spawnDesk(userData, program, sandbox);
  let hasEnded = false;
  const failed = desk.ended.then((code) => {
    hasEnded = true;
    throw new Error(`The desk ended at its start with code ${code}: ${desk.log()}`);
  });
  const page = await Promise.race([findWindow(userData, () => hasEnded), failed]);
  return {
    ...desk,
    page,
    async close() {
      await page.close();
      return desk.ended;
    },
  };
}

/** Where the browser writes down how it can be driven. */
function portFile(userData: string): string {
  const program = findBrowser();
  if (!program) throw new Error(BROWSER_MISSING);
  return join(profileFolder(program, userData), 'DevToolsActivePort');
}

/** The window of a desk that is being started on this folder. */
export async function findWindow(userData: string, hasEnded = () => false): Promise<Page> {
  const file = portFile(userData);
  const latestMs = performance.now() + patiently.timeout;
  let browser: Browser | undefined;
  while (!hasEnded() && performance.now() < latestMs) {
    // The file may be left from the last run, whose browser is gone or about to go.
    if (!browser?.connected) browser = await driverAt(file);
    const window = browser?.targets().find((target) => /^https?:/.test(target.url()));
    const page = await window
      ?.page()
      .then((found) => found && lookAtChanges(found))
      .catch(() => {});
    if (page) {
      page.setDefaultTimeout(patiently.timeout);
      return page;
    }
    await sleep(20);
  }
  throw new Error('The desk shows no window.');
}

async function driverAt(file: string): Promise<Browser | undefined> {
  const [port, path] = (await readFile(file, 'utf8').catch(() => '')).split('\n');
  if (!port || !path) return undefined;
  // By its path too: the port may be another desk's by now.
  const browserWSEndpoint = `ws://127.0.0.1:${port}${path}`;
  return puppeteer.connect({ browserWSEndpoint, defaultViewport: null }).catch(() => undefined);
}
