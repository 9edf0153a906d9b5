/*
 * Moves the focus with real Tab presses to an enabled button or input whose words contain the
 * given text, then presses Enter there.
 */
import type { Page } from 'puppeteer-core';

const MOST_STEPS = 60;

/** Tabs on until the control with these words has the focus, and presses it. */
export async function pressByKeys(page: Page, words: string): Promise<void> {
  // Runs inside the page, so it can use its arguments but nothing from this module.
  const look = (wanted: string, where: string) =>
    [...document.querySelectorAll<HTMLElement>(where)].some((control) =>
      `${control.ariaLabel ?? ''} ${control.closest('label')?.textContent ?? control.textContent}`.includes(
        wanted,
      ),
    );
  await page.waitForFunction(look, {}, words, ':is(button, input):enabled');
  for (let step = 0; !(await page.evaluate(look, words, ':is(button, input):focus')); step += 1) {
    // Steps 0 to 60 may press, so it gives up after 61 presses.
    if (step > MOST_STEPS) throw new Error(`The Tab key never reaches "${words}".`);
    await page.keyboard.press('Tab');
  }
  await page.keyboard.press('Enter');
}
