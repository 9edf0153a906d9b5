import { setTimeout as sleep } from 'node:timers/promises';
import axe from 'axe-core';
import type { ElementHandle, KeyInput, Page } from 'puppeteer-core';
import { afterEach, beforeAll, inject } from 'vitest';
import { patiently } from '#shared/testing.ts';
import { openBrowser, type WindowBrowser } from './browser.ts';

/** The test files that follow each other in one process share it. It ends with the process. */
let browser: WindowBrowser | undefined;

/** A stage for one test file: a browser that every test finds empty. */
export function setStage(): Pick<WindowBrowser, 'openWindow' | 'openScene'> {
  const opened = () => {
    if (!browser) throw new Error('The stage is set when the tests begin.');
    return browser;
  };
  beforeAll(async () => {
    browser ??= await openBrowser(inject('windowAddress'));
  });
  afterEach(() => browser?.clear());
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

/** Tries again until it has worked. Benches press as well, and there no test runner could wait. */
async function until(hasWorked: () => Promise<unknown>, trouble: string): Promise<void> {
  const endsAt = performance.now() + patiently.timeout;
  while (!(await hasWorked())) {
    if (performance.now() > endsAt) throw new Error(trouble);
    await sleep(patiently.interval);
  }
}

/**
 * Presses as a mouse does. Under a busy window the pointer may come too late for what has moved on: such a
 * press is kept from whatever lies there instead, and made anew.
 */
export async function click(page: Page, selector: string): Promise<void> {
  const isPressed = async () => {
    const control = await page.waitForSelector(selector, { visible: true });
    const press = await control?.evaluateHandle(watchPress);
    await page.locator(selector).click();
    // The press itself may have led the page away.
    return press?.evaluate((watched) => watched.end()).catch(() => true);
  };
  await until(isPressed, `No press met ${selector}`);
}

/** Runs in the page: lets the next press through only if it meets this control, which has to take it. */
function watchPress(control: Element): { end(): boolean } {
  const wholeOf = (part: Element) =>
    part.closest('label') ??
    part.closest('button:not(.row-press), a, summary, [role=tab], [role=option]') ??
    // Over all of such a row lies its button.
    part.closest(':has(> .row-press)') ??
    part;
  const isMetBy = ({ target }: Event) =>
    target instanceof Element &&
    (control.contains(target) || wholeOf(control) === wholeOf(target)) &&
    !control.closest('[aria-disabled=true]');
  let isMet = false;
  let isTaken = false;
  const steps = ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click'];
  const hear = (event: Event) => {
    if (!event.isTrusted) return;
    if (event.type === 'pointerdown') isMet = isMetBy(event);
    if (event.type === 'click') isMet &&= isMetBy(event);
    if (isMet) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  // The window itself keeps a press from what has only just come under the pointer.
  const take = () => {
    isTaken = true;
  };
  for (const step of steps) window.addEventListener(step, hear, true);
  document.documentElement.addEventListener('click', take, true);
  return {
    end() {
      for (const step of steps) window.removeEventListener(step, hear, true);
      document.documentElement.removeEventListener('click', take, true);
      return isMet && isTaken;
    },
  };
}

/**
 * Gives an element the focus, anew should the window draw another in its place meanwhile. What is `toPress`
 * has to take presses by then.
 */
export async function focusOn(
  page: Page,
  selector: string,
  { toPress = false } = {},
): Promise<ElementHandle | null> {
  let element: ElementHandle | null = null;
  const isFocused = async () => {
    element = await page.waitForSelector(selector, { visible: true });
    return element?.evaluate((found, toPress) => {
      (found as HTMLElement).focus();
      const isReady = !toPress || !found.matches('[aria-disabled=true]');
      return isReady && found === document.activeElement;
    }, toPress);
  };
  await until(isFocused, `${selector} did not keep the focus`);
  return element;
}

/** Presses a control as the keyboard does, once it takes presses. */
export async function pressKey(
  page: Page,
  selector: string,
  key: KeyInput = 'Enter',
): Promise<void> {
  await focusOn(page, selector, { toPress: true });
  await page.keyboard.press(key);
}

export const pressButton = (page: Page, name: string) =>
  click(page, `::-p-aria([name="${name}"][role="button"])`);

/**
 * Types over what a field holds. The library's own way empties the field behind the window's back, and
 * a busy window may put the old text back before the new one is typed.
 */
export async function typeOver(page: Page, selector: string, text: string): Promise<void> {
  const field = await focusOn(page, selector);
  await field?.evaluate((input) => (input as HTMLInputElement).select());
  await page.keyboard.type(text);
}

/** Chooses from a list, once the choice is there. */
export async function selectOption(page: Page, selector: string, value: string): Promise<void> {
  await page.waitForFunction(
    (list, wanted) => {
      const options = document.querySelector<HTMLSelectElement>(`${list}:enabled`)?.options;
      return [...(options ?? [])].some((option) => option.value === wanted);
    },
    {},
    selector,
    value,
  );
  await page.select(selector, value);
}

/** What an accessibility checker finds on the page that would keep a person from using it. */
export async function seriousFaults(page: Page): Promise<string[]> {
  if (!(await page.evaluate(() => 'axe' in window))) await page.evaluate(axe.source);
  return page.evaluate(async () => {
    // What is still fading in, or begins to meanwhile, would count as too faint to read.
    const atOnce = new CSSStyleSheet();
    atOnce.replaceSync('* { animation-duration: 0s !important; transition: none !important }');
    document.adoptedStyleSheets.push(atOnce);
    const ending = document
      .getAnimations()
      .filter(({ effect }) => effect?.getTiming().iterations !== Number.POSITIVE_INFINITY);
    await Promise.allSettled(ending.map(({ finished }) => finished));
    const { violations } = await (window as unknown as { axe: typeof axe }).axe.run({
      resultTypes: ['violations'],
    });
    document.adoptedStyleSheets.pop();
    return violations
      .filter(({ impact }) => impact === 'serious' || impact === 'critical')
      .flatMap(({ id, help, nodes }) => nodes.map((node) => `${id}: ${help}: ${node.html}`));
  });
}
