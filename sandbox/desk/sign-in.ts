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

const FAILURE = '[role=dialog] [role=alert]';
/**
 * Steam gives an attempt up after three minutes, and the desk a step of it after one. By the tests' faster clock
 * that is so soon that a crowded computer may miss it, once.
 */
const TOO_LATE = /The sign-in expired|did not complete within|timed out/;

/** Waits for a state of the sign-in. Answers what the desk says instead, if it has failed. */
async function failureBefore(page: Page, selector: string): Promise<string | null> {
  const found = await page.waitForSelector(`${selector}, ${FAILURE}`);
  return (
    found?.evaluate((it, failure) => (it.matches(failure) ? it.textContent : null), FAILURE) ?? null
  );
}

/** Signs an account of the sandbox in as a person does; who needs no code has the phone approve. */
export async function signIn(
  page: Page,
  accountName: string,
  code?: string,
  isAgain = false,
): Promise<void> {
  await addAccount(page);
  await page.waitForSelector('[role=dialog] input:focus');
  await page.keyboard.type(accountName);
  await page.keyboard.press('Tab');
  await page.keyboard.type(`${accountName}-password`);
  await page.keyboard.press('Enter');
  let failure = code ? await failureBefore(page, '.guard-code:focus') : null;
  if (code && failure === null) {
    await page.keyboard.type(code);
    await page.keyboard.press('Enter');
  }
  failure ??= await failureBefore(page, 'body:not(:has([role=dialog]))');
  if (failure === null) return;
  if (isAgain || !TOO_LATE.test(failure)) {
    throw new Error(`${accountName} was not signed in: ${failure}`);
  }
  await pressButton(page, 'Back to the accounts');
  await page.waitForSelector('[role=dialog]', { hidden: true });
  await signIn(page, accountName, code, true);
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
