import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { openBrowser } from '#renderer/testing/browser.ts';
import { tradersDesk } from '#renderer/testing/fixtures.ts';
import { engineHolding } from '#renderer/testing/holdings.ts';
import { itemMarket, sales } from '#renderer/testing/items.ts';
import { StandIn } from '#renderer/testing/stand-in.ts';
import { percentile, print } from './figures.ts';

// The charts of an item with five years of hourly sales, and five wears of 500 listings each: how
// soon all the years are painted, and whether the frames keep up with pointer and wheel.

const history = sales(43_800, 3600);
const RUNS = 9;
const MOVES = 300;
const LIMIT_MS = 17;
const MOST_TIMES_BARE = 2;

const span = (id: string) => `[aria-label=Span] ::-p-text(${id})`;

/** From a press on the element until the frame that shows its effect is painted. */
async function paintMs(
  page: Page,
  selector: string,
  undo: () => Promise<unknown>,
): Promise<number> {
  const times: number[] = [];
  for (let run = 0; run < RUNS; run += 1) {
    await undo();
    await pause(500);
    const time = await page.$eval(selector, async (button) => {
      await new Promise(requestAnimationFrame);
      const began = performance.now();
      (button as HTMLElement).click();
      await new Promise(requestAnimationFrame);
      // A timer that is set within a frame fires once that frame is painted.
      await new Promise((resolve) => setTimeout(resolve));
      return performance.now() - began;
    });
    times.push(time);
    await pause(500);
  }
  return times.sort((one, other) => one - other)[RUNS >> 1] ?? Number.NaN;
}

/** The same line and nothing else, on a page without the window. */
async function barePaintMs(page: Page): Promise<number> {
  await page.goto('about:blank');
  await page.setContent(
    '<button></button><svg width="640" height="260"><polyline fill="none" stroke="black"/></svg>',
  );
  await page.evaluate((points) => {
    document.querySelector('button')?.addEventListener('click', () => {
      const places = points.map(({ medianCents }, at) => {
        const [x, y] = [(at * 560) / points.length, 234 - (medianCents - 1500) / 10];
        return `${x.toFixed(1)},${y.toFixed(1)}`;
      });
      document.querySelector('polyline')?.setAttribute('points', places.join(' '));
    });
  }, history);
  return paintMs(page, 'button', () =>
    page.$eval('polyline', (line) => line.removeAttribute('points')),
  );
}

/** Moves the pointer to and fro over a chart, doing something more at each step, and times the frames. */
async function sweep(
  page: Page,
  what: string,
  chart: string,
  atStep?: (step: number) => Promise<void>,
) {
  const { x, y, width, height } = await page.$eval(chart, (element) => {
    element.scrollIntoView({ block: 'center' });
    return element.getBoundingClientRect().toJSON();
  });
  const frames = await page.evaluateHandle(() => {
    const record = { stamps: [] as number[], isOver: false };
    const note = (now: number) =>
      record.isOver || (record.stamps.push(now) && requestAnimationFrame(note));
    requestAnimationFrame(note);
    return record;
  });
  for (let step = 0; step < MOVES; step += 1) {
    await page.mouse.move(x + width * (0.45 + 0.35 * Math.sin(step / 25)), y + height / 2);
    await atStep?.(step);
  }
  const stamps = await frames.evaluate((record) => Object.assign(record, { isOver: true }).stamps);
  const times = stamps.slice(1).map((now, at) => now - (stamps[at] ?? now));
  const frameMs = percentile(times, 0.95);
  print(
    `${what}: 95 of 100 frames within ${frameMs.toFixed(1)} ms`,
    frameMs > LIMIT_MS && `take at most ${LIMIT_MS} ms`,
  );
}

const browser = await openBrowser();
const page = await browser.openWindow(
  new StandIn({ ...tradersDesk(), ...engineHolding([], []), ...itemMarket(history, 500) }),
  { before: () => localStorage.setItem('kestrova.sidebar.pinned', '1') },
);
for (const press of ['.nav-item[title^=Items]', '.collection-tile', 'button.skin-tile']) {
  // The window takes presses that follow at once in the same place for one double press.
  await pause(500);
  await page.locator(press).click();
}
await page.waitForSelector('.price-chart');
await page.waitForFunction(() => document.querySelectorAll('.trace').length === 10);

const oursMs = await paintMs(page, span('all'), () => page.click(span('7d')));
await sweep(page, 'The pointer over all the years', '.price-chart');
await sweep(page, 'The pointer over the float chart', '.curve-chart');
await page.click('[aria-label="Zoom in"]');
await sweep(page, 'Dragging the float chart', '.curve-chart', async (step) => {
  if (step === 0) await page.mouse.down();
});
await page.mouse.up();
await page.keyboard.down('Control');
await sweep(page, 'The wheel on the float chart', '.curve-chart', (step) =>
  page.mouse.wheel({ deltaY: step % 12 < 6 ? -100 : 100 }),
);
await page.keyboard.up('Control');

const times = oursMs / (await barePaintMs(page));
print(
  `All the years are painted in ${oursMs.toFixed(0)} ms, ${times.toFixed(2)} times a bare page`,
  times > MOST_TIMES_BARE && `take at most ${MOST_TIMES_BARE} times as long`,
);
await browser.close();
