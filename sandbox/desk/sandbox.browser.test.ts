import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { click } from '#renderer/testing/stage.ts';
import type { SteamConnection } from '#shared/answers/accounts.ts';
import { type OpenDesk, openDesk } from './open-desk.ts';
import { addAccount, signIn } from './sign-in.ts';

const PROGRAM = resolve('dist/sandbox/sandbox-desk.js');

let folder: string;
let desk: OpenDesk | undefined;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'kestrova-sandbox-'));
});

afterEach(async () => {
  desk?.process.kill('SIGTERM');
  await desk?.ended;
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
});

/** Waits until every account has reached the game, as the desk itself sees it. */
async function connected(page: Page, accountIds: string[]): Promise<void> {
  await page.waitForFunction(
    async (ids) => {
      const command = { type: 'session.status', accountIds: ids };
      const answer = await window.trading?.invoke?.(command);
      return (answer as SteamConnection[]).every(({ phase }) => phase === 'CONNECTED');
    },
    { polling: 250 },
    accountIds,
  );
}

test('three accounts sign in, each in its own way, and come back by themselves', async () => {
  desk = await openDesk(folder, PROGRAM);
  let { page } = desk;

  await signIn(page, 'cora', 'K3STR');
  // Finn sees the request on his phone.
  await signIn(page, 'finn');
  await addAccount(page);
  await click(page, '::-p-aria(QR code)');
  await click(page, '::-p-aria(Show QR code)');
  await page.waitForSelector('[role=dialog]', { hidden: true });
  await connected(page, ['cora', 'finn', 'quinn']);

  expect(await desk.close()).toBe(0);
  desk = await openDesk(folder, PROGRAM);
  page = desk.page;
  await connected(page, ['cora', 'finn', 'quinn']);

  // No token has left the vault.
  const record = readFileSync(join(folder, 'trading.sqlite'), 'latin1');
  expect(`${desk.log()}${record}`).not.toContain('eyJ');
  expect(record).not.toMatch(/-password|K3STR/);
});
