import axe from 'axe-core';
import type { Page } from 'puppeteer-core';
import { afterAll, afterEach, beforeAll } from 'vitest';
import { openBrowser, type WindowBrowser } from './browser.ts';

/** A stage for one test file: a browser that every test finds empty. */
export function setStage(): Pick<WindowBrowser, 'openWindow' | 'openScene'> {
  let browser: WindowBrowser | undefined;
  const opened = () => {
    if (!browser) throw new Error('The stage is set when the tests begin.');
    return browser;
  };
  beforeAll(async () => {
    browser = await openBrowser();
  });
  afterEach(() => browser?.clear());
  afterAll(() => browser?.close());
  return {
    openWindow: (...what) =>
      opened()
        .openWindow(...what)
        .then(keepLooking),
    openScene: (...what) =>
      opened()
        .openScene(...what)
        .then(keepLooking),
  };
}

/**
 * A wait for `::-p-text(…)` looks again only when an element or an attribute changes. Without this
 * beat it would sleep through a change of the words alone, or of the focus.
 */
async function keepLooking(page: Page): Promise<Page> {
  const beat = () => {
    setInterval(() => document.head?.toggleAttribute('data-beat'), 100);
  };
  await page.evaluateOnNewDocument(beat);
  await page.evaluate(beat);
  return page;
}

export function textsOf(page: Page, selector: string): Promise<string[]> {
  return page.$$eval(selector, (found) => found.map(({ textContent }) => textContent));
}

/**
 * Types over what a field holds. The library's own way empties the field behind the window's back, and
 * a busy window may put the old text back before the new one is typed.
 */
export async function typeOver(page: Page, selector: string, text: string): Promise<void> {
  const field = await page.waitForSelector(selector, { visible: true });
  await field?.evaluate((input) => {
    (input as HTMLInputElement).focus();
    (input as HTMLInputElement).select();
  });
  await page.keyboard.type(text);
}

/** What an accessibility checker finds on the page that would keep a person from using it. */
export async function seriousFaults(page: Page): Promise<string[]> {
  await page.evaluate(axe.source);
  return page.evaluate(async () => {
    // What is still fading in would count as too faint to read.
    const ending = document
      .getAnimations()
      .filter(({ effect }) => effect?.getTiming().iterations !== Number.POSITIVE_INFINITY);
    await Promise.allSettled(ending.map(({ finished }) => finished));
    const { violations } = await (window as unknown as { axe: typeof axe }).axe.run();
    return violations
      .filter(({ impact }) => impact === 'serious' || impact === 'critical')
      .flatMap(({ id, help, nodes }) => nodes.map((node) => `${id}: ${help}: ${node.html}`));
  });
}
