import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';

/**
 * Times the next press or key until the page is painted with what it asked for: `arrived` matches,
 * after it has not for a while. What does not come within a minute is an error.
 */
export async function waitOf(
  page: Page,
  arrived: string,
  act: () => Promise<void>,
): Promise<number> {
  const watch = await page.evaluateHandle((selector) => {
    const wait = new Promise<number>((resolve, reject) => {
      setTimeout(() => reject(new Error(`The page never came to match ${selector}`)), 60_000);
      let began = 0;
      let asked = false;
      for (const type of ['pointerup', 'keydown']) {
        addEventListener(type, ({ timeStamp }) => (began ||= timeStamp), { once: true });
      }
      const observer = new MutationObserver(() => {
        const isThere = document.querySelector(selector) !== null;
        asked ||= !isThere;
        if (!isThere || !asked) return;
        observer.disconnect();
        // A timer that is set within a frame fires once that frame is painted.
        requestAnimationFrame(() => setTimeout(() => resolve(performance.now() - began)));
      });
      observer.observe(document.body, { subtree: true, childList: true, attributes: true });
    });
    return { wait };
  }, arrived);
  await act();
  const waitMs = await watch.evaluate(({ wait }) => wait);
  await pause(200);
  return waitMs;
}
