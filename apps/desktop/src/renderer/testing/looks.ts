import type { Page } from 'puppeteer-core';
import { UTILITY_WORLD_NAME } from 'puppeteer-core/internal/common/util.js';

/**
 * A wait for what is visible, or no longer is, looks through the whole page for every frame, which keeps
 * half a processor busy. From now on it looks when something on the page has changed, and five times
 * a second for what leaves no trace there: focus, and what styles do in time.
 */
export async function lookAtChanges(page: Page): Promise<Page> {
  const session = await page.createCDPSession();
  await session.send('Page.enable');
  await session.send('Page.addScriptToEvaluateOnNewDocument', {
    source: `(${waitForChanges})()`,
    // The library's own, in which only its waits ask for frames.
    worldName: UTILITY_WORLD_NAME,
    runImmediately: true,
  });
  return page;
}

function waitForChanges(): void {
  const everything = { subtree: true, childList: true, attributes: true, characterData: true };
  const nextFrame = window.requestAnimationFrame.bind(window);
  window.requestAnimationFrame = (look) => {
    const changes = new MutationObserver(() => lookSoon());
    const beat = setTimeout(() => lookSoon(), 200);
    const lookSoon = () => {
      changes.disconnect();
      clearTimeout(beat);
      nextFrame(look);
    };
    changes.observe(document, everything);
    return 0;
  };
}
