import type { Page } from 'puppeteer-core';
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

/** After three minutes Steam has given up an attempt, and its card forgets what was typed. */
const IN_TIME = { timeout: 150_000 };

/** Signs an account of the sandbox in as a person does; who needs no code has the phone approve. */
export async function signIn(page: Page, accountName: string, code?: string): Promise<void> {
  await addAccount(page);
  await page.waitForSelector('[role=dialog] input:focus');
  await page.keyboard.type(accountName);
  await page.keyboard.press('Tab');
  await page.keyboard.type(`${accountName}-password`);
  await page.keyboard.press('Enter');
  try {
    if (code) {
      await page.waitForSelector('.guard-code:focus', IN_TIME);
      await page.keyboard.type(code);
      await page.keyboard.press('Enter');
    }
    await page.waitForSelector('[role=dialog]', { hidden: true, ...IN_TIME });
  } catch (cause) {
    const told = page.$eval('[role=dialog]', (dialog) => {
      const typed = [...dialog.querySelectorAll('input')].map(({ value }) => value);
      return `typed ${typed.join(', ')}; the desk says: ${dialog.textContent}`;
    });
    const card = await told.catch(() => 'the card is gone');
    throw new Error(`${accountName} was not signed in; ${card}`, { cause });
  }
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
