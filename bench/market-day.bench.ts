import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { ManualClock } from '#engine/kernel/testing/clock.ts';
import { DAY_MS, HOUR_MS, MINUTE_MS } from '#market/clock.ts';
import { priceRoutes } from '#sandbox/prices/routes.ts';
import { startMarketIn } from '#sandbox/prices/shell.ts';
import { allWares } from '#sandbox/prices/wares.ts';
import { page, SimulatedWeb } from '#sandbox/web/simulated-web.ts';
import { newWorldState, SandboxWorld } from '#sandbox/world.ts';
import { print } from './figures.ts';
import { collectGarbage } from './measure.ts';

// A day of the shell's market data with 2,000 held skins and the window shown, none of them taken
// from the snapshot: how often Steam and the maker are asked, and how long the shell is held.

const SECOND_MS = 1000;
const KINDS = 2000;
const LONGEST_TURN_MS = 25;
/** Steam lets so few books be read until an hour has passed without a refusal. */
const MOST_FILL_MINUTES = 60;

const skins = [...allWares().values()].filter(({ floats }) => floats);
const held = Array.from({ length: KINDS }, (_, n) => skins[Math.floor((n * skins.length) / KINDS)])
  .flatMap((skin) => (skin ? { name: skin.name, weightCents: Math.round(skin.usualCents) } : []))
  .sort((one, other) => other.weightCents - one.weightCents);

const clock = new ManualClock();
const startMs = clock.now().getTime();
const world = new SandboxWorld(clock, newWorldState([]));

// The world answers on the same thread, and its time is not the shell's.
let turnStart = 0;
const web = new SimulatedWeb(clock, () => true);
for (const route of priceRoutes(world.prices, world.market, world.website)) {
  const answer: typeof route.answer = (request) => {
    const from = performance.now();
    const response = route.answer(request);
    turnStart += performance.now() - from;
    return response;
  };
  web.mount({ ...route, answer });
}
// Nothing new: here it would come in one piece, which no network brings. It has a bench of its own.
web.arrange('price-snapshot', page('', 304), 24);

// Whatever is kept here is cleared away in the shell's turns: whole requests, or the length of each of
// millions of turns, would hold it for longer than all it does.
const books: { name: string; atMs: number }[] = [];
const curvesMs: number[] = [];
web.listeners.add(({ route, url, atMs }) => {
  if (route === 'order-book') {
    books.push({ name: JSON.parse(url.searchParams.get('qp') ?? '')[1], atMs });
  }
  if (route === 'float-curve') curvesMs.push(atMs);
});

let longestMs = 0;
let isOver = false;
function endTurn(): void {
  longestMs = Math.max(longestMs, performance.now() - turnStart);
  turnStart = performance.now();
  if (!isOver) setImmediate(endTurn);
}

// The log would tell of the curves' hourly budget, which is used up as it should be.
console.warn = () => {};
const userData = mkdtempSync(join(tmpdir(), 'kestrova-bench-'));
collectGarbage();
const { host, stop } = startMarketIn(
  { web, clock, website: world.website },
  { userData, priceThread: resolve('dist/price-thread.js') },
);
turnStart = performance.now();
setImmediate(endTurn);
for (let passedMs = 0; passedMs < DAY_MS; passedMs += SECOND_MS) {
  // As an open portfolio does whenever something has changed.
  if (passedMs % (10 * MINUTE_MS) === 0) {
    await host.hold(held, new Set());
    await nextTurn();
    host.curves.hold(held.map(({ name }) => name));
  }
  await clock.forward(SECOND_MS);
  // The thread that writes has a time of its own, and would fall hours behind. It does this last.
  await host.store.write('forgetValuations', 'nobody');
}
isOver = true;
await Promise.all([stop(), clock.forward(1000)]);
rmSync(userData, { recursive: true });

function busiestHour(timesMs: readonly number[]): number {
  const inHourFrom = (fromMs: number) =>
    timesMs.filter((atMs) => atMs >= fromMs && atMs < fromMs + HOUR_MS).length;
  return Math.max(...timesMs.map(inHourFrom));
}

const first = books.slice(0, KINDS);
const filledMinutes = ((first.at(-1)?.atMs ?? 0) - startMs) / MINUTE_MS;
const filled = new Set(first.map(({ name }) => name)).size;
print(
  `${filled} books read in the first ${filledMinutes.toFixed(1)} minutes`,
  (filled < KINDS || filledMinutes > MOST_FILL_MINUTES) &&
    `read all within ${MOST_FILL_MINUTES} minutes`,
);

const later = books.filter(({ atMs }) => atMs >= startMs + HOUR_MS);
const hourly = Math.round(later.length / 23);
print(`then ${hourly} an hour`, Math.abs(hourly - 900) > 10 && 'read some 900');
const [dear = 0, cheap = 0] = [held.slice(0, 100), held.slice(-100)].map((some) => {
  const names = new Set(some.map(({ name }) => name));
  return later.filter(({ name }) => names.has(name)).length / names.size;
});
print(
  `the dearest ${dear.toFixed(1)} times each, the cheapest ${cheap.toFixed(1)} times`,
  (dear <= cheap || cheap < 1) && 'prefer the dear ones and forget none',
);
const mostCurves = busiestHour(curvesMs);
print(
  `${curvesMs.length} curves, at most ${mostCurves} in an hour`,
  mostCurves > 1500 && 'ask for at most 1,500',
);

print(
  `shell held for ${longestMs.toFixed(1)} ms at worst`,
  longestMs > LONGEST_TURN_MS && `hold the shell for at most ${LONGEST_TURN_MS} ms`,
);
