import type { Page } from 'puppeteer-core';
import { openBrowser } from '#renderer/testing/browser.ts';
import { openSection } from '#renderer/testing/open-section.ts';
import { percentile, print } from './figures.ts';

// Scrolls the inventory with 100,000 tiles, and with 100,000 groups, from end to end. A display shows
// sixty frames a second, so 95 of 100 should come within 17 ms; and what was scrolled past must not
// stay in memory.

const ROWS = 100_000;
const FRAMES = 600;
const LIMIT_MS = 17;

/** How long each frame took on the way from the first row to the last. */
function scrollThrough(window: Page): Promise<number[]> {
  return window.$eval(
    '.list .scroll',
    async (viewport, frames) => {
      const times: number[] = [];
      let last = await new Promise<number>(requestAnimationFrame);
      for (let frame = 1; frame <= frames; frame += 1) {
        viewport.scrollTop = (viewport.scrollHeight * frame) / frames;
        const now = await new Promise<number>(requestAnimationFrame);
        times.push(now - last);
        last = now;
      }
      return times;
    },
    FRAMES,
  );
}

async function megabytes(window: Page): Promise<number> {
  const session = await window.createCDPSession();
  await session.send('HeapProfiler.collectGarbage');
  const { usedSize } = await session.send('Runtime.getHeapUsage');
  await session.detach();
  return usedSize / 1_000_000;
}

const browser = await openBrowser();
const window = await browser.openScene(`desk&rows=${ROWS}`);
await openSection(window, 'Inventory');
for (const [view, row] of [
  ['Grouped', '.group-row'],
  ['Tiles', '.tile'],
]) {
  await window.locator(`::-p-text(${view})`).click();
  await window.waitForSelector(`${row}`, { timeout: 120_000 });
  await scrollThrough(window);
  const before = await megabytes(window);
  const times = await scrollThrough(window);
  const grown = (await megabytes(window)) - before;
  const frameMs = percentile(times, 0.95);
  print(
    `${view}: 95 of 100 frames within ${frameMs.toFixed(1)} ms; ${grown.toFixed(1)} MB more in use afterwards`,
    frameMs > LIMIT_MS && `take at most ${LIMIT_MS} ms`,
  );
}
await browser.close();
