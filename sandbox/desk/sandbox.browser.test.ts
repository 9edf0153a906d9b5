import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { SteamConnection } from '#shared/answers/accounts.ts';
import { type OpenDesk, openDesk } from './open-desk.ts';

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

async function openCard(page: Page, button: string): Promise<void> {
  await page.locator(`::-p-text(${button})`).click();
  await page.waitForSelector('[role=dialog] input:focus');
}

async function typePassword(page: Page, accountName: string): Promise<void> {
  await page.keyboard.type(accountName);
  await page.keyboard.press('Tab');
  await page.keyboard.type(`${accountName}-password`);
  await page.keyboard.press('Enter');
}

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
  const cardIsGone = () => page.waitForSelector('[role=dialog]', { hidden: true });

  await openCard(page, 'Add your first account');
  await typePassword(page, 'cora');
  await page.waitForSelector('.guard-code:focus');
  await page.keyboard.type('K3STR');
  await page.keyboard.press('Enter');
  await cardIsGone();

  await openCard(page, 'Add account');
  await typePassword(page, 'finn');
  // Finn sees the request on his phone.
  await cardIsGone();

  await openCard(page, 'Add account');
  await page.locator('::-p-aria(QR code)').click();
  await page.locator('::-p-aria(Show QR code)').click();
  await cardIsGone();
  await connected(page, ['cora', 'finn', 'quinn']);

  expect(await desk.close()).toBe(0);
  desk = await openDesk(folder, PROGRAM);
  page = desk.page;
  await connected(page, ['cora', 'finn', 'quinn']);

  // No token has left the vault.
  const record = readFileSync(join(folder, 'trading.sqlite'), 'latin1');
  expect(`${desk.log()}${record}`).not.toContain('eyJ');
  expect(record).not.toMatch(/-password|K3STR/);
}, 120_000);
