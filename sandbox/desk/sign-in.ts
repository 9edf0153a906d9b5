import type { Page } from 'puppeteer-core';
import { pressButton } from '#renderer/testing/stage.ts';
import { invoke } from './open-desk.ts';

/**
 * Opens the sign-in. The button moves on while the bar learns more of the last account, so it is
 * pressed through itself: a pointer may come too late for it.
 */
export async function addAccount(page: Page): Promise<void> {
  const button = await page.waitForSelector(
    '::-p-text(Add your first account), .account-add:enabled',
  );
  await button?.evaluate((it) => (it as HTMLElement).click());
}

/**
 * Steam gives an attempt up after three minutes. By the tests' faster clock that is so soon that on a crowded
 * computer the first one may not be answered by then, while the engine loads Steam's libraries.
 */
const EXPIRED = '[role=dialog] ::-p-text(The sign-in expired)';

async function comesInTime(page: Page, selector: string): Promise<boolean> {
  const found = await page.waitForSelector(`${selector}, ${EXPIRED}`);
  return found?.evaluate((it, wanted) => it.matches(wanted), selector) ?? false;
}

/** Signs an account of the sandbox in as a person does; who needs no code has the phone approve. */
export async function signIn(page: Page, accountName: string, code?: string): Promise<void> {
  await addAccount(page);
  await page.waitForSelector('[role=dialog] input:focus');
  await page.keyboard.type(accountName);
  await page.keyboard.press('Tab');
  await page.keyboard.type(`${accountName}-password`);
  await page.keyboard.press('Enter');
  if (code && (await comesInTime(page, '.guard-code:focus'))) {
    await page.keyboard.type(code);
    await page.keyboard.press('Enter');
  }
  if (await comesInTime(page, 'body:not(:has([role=dialog]))')) return;
  await pressButton(page, 'Back to the accounts');
  await page.waitForSelector('[role=dialog]', { hidden: true });
  await signIn(page, accountName, code);
}

/** Signs the member in, who opens the price snapshot and the curves, without a look at the window. */
export async function signInMember(page: Page): Promise<void> {
  await invoke(page, { type: 'kestrova.signIn' });
  await page.waitForFunction(
    async () => {
      const status = await window.trading?.invoke?.({ type: 'kestrova.status' });
      return (status as { state: string }).state === 'signedIn';
    },
    { polling: 100 },
  );
}
