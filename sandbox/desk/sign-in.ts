import type { Page } from 'puppeteer-core';
import { invoke } from './open-desk.ts';

/** Signs an account of the sandbox in as a person does; who needs no code has the phone approve. */
export async function signIn(page: Page, accountName: string, code?: string): Promise<void> {
  await page.locator('::-p-text(Add your first account), .account-add').click();
  await page.waitForSelector('[role=dialog] input:focus');
  await page.keyboard.type(accountName);
  await page.keyboard.press('Tab');
  await page.keyboard.type(`${accountName}-password`);
  await page.keyboard.press('Enter');
  if (code) {
    await page.waitForSelector('.guard-code:focus');
    await page.keyboard.type(code);
    await page.keyboard.press('Enter');
  }
  await page.waitForSelector('[role=dialog]', { hidden: true });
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
