import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { ManualClock } from '#engine/kernel/testing/clock.ts';
import { DAY_MS, HOUR_MS, MINUTE_MS } from '#market/clock.ts';
import { priceRoutes } from '#sandbox/prices/routes.ts';
import { startMarketIn } from '#sandbox/prices/shell.ts';
import { allWares } from '#sandbox/prices/wares.ts';
import { type HeardRequest, SimulatedWeb } from '#sandbox/web/simulated-web.ts';
import { newWorldState, SandboxWorld } from '#sandbox/world.ts';

// A day of the shell's market data with 2,000 held skins and the window shown, none of them taken
// from the snapshot: how often Steam and the maker are asked, and how long the shell is held.

const KINDS = 2000;
const LONGEST_HOLD_MS = 20;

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
const books = web.watch('order-book');
const curves = web.watch('float-curve');
const snapshots = web.watch('price-snapshot');

const holds = { snapshot: [] as number[], other: [] as number[] };
let isOver = false;
function endTurn(): void {
  const snapshotComesMs = (snapshots.at(-1)?.atMs ?? 0) + web.latencyMs;
  const kind = clock.now().getTime() === snapshotComesMs ? 'snapshot' : 'other';
  holds[kind].push(performance.now() - turnStart);
  turnStart = performance.now();
  if (!isOver) setImmediate(endTurn);
}

// The log would tell of the curves' hourly budget, which is used up as it should be.
console.warn = () => {};
const userData = mkdtempSync(join(tmpdir(), 'kestrova-bench-'));
const { host, stop } = startMarketIn({ web, clock, website: world.website }, { userData });
turnStart = performance.now();
setImmediate(endTurn);
// As an open portfolio does whenever something has changed.
for (let passedMs = 0; passedMs < DAY_MS; passedMs += 10 * MINUTE_MS) {
  host.hold(held, new Set());
  host.curves.hold(held.map(({ name }) => name));
  await clock.forward(10 * MINUTE_MS);
}
isOver = true;
const rows = host.usableSnapshot()?.count;
await Promise.all([stop(), clock.forward(1000)]);
rmSync(userData, { recursive: true });

function print(line: string, isAsItShould: boolean, should: string): void {
  console.log(isAsItShould ? line : `${line}  SHOULD ${should}`);
}

function busiestHour(requests: readonly HeardRequest[]): number {
  const inHourFrom = (fromMs: number) =>
    requests.filter(({ atMs }) => atMs >= fromMs && atMs < fromMs + HOUR_MS).length;
  return Math.max(...requests.map(({ atMs }) => inHourFrom(atMs)));
}

const nameIn = ({ url }: HeardRequest): string => JSON.parse(url.searchParams.get('qp') ?? '')[1];
const first = books.slice(0, KINDS);
const filledMinutes = ((first.at(-1)?.atMs ?? 0) - startMs) / MINUTE_MS;
print(
  `${new Set(first.map(nameIn)).size} books read in the first ${filledMinutes.toFixed(1)} minutes`,
  new Set(first.map(nameIn)).size === KINDS && filledMinutes <= 10,
  'read all within 10 minutes',
);

const later = books.filter(({ atMs }) => atMs >= startMs + HOUR_MS).map(nameIn);
const hourly = Math.round(later.length / 23);
print(`then ${hourly} an hour`, Math.abs(hourly - 900) <= 10, 'read some 900');
const [dear = 0, cheap = 0] = [held.slice(0, 100), held.slice(-100)].map((some) => {
  const names = new Set(some.map(({ name }) => name));
  return later.filter((name) => names.has(name)).length / names.size;
});
print(
  `the dearest ${dear.toFixed(1)} times each, the cheapest ${cheap.toFixed(1)} times`,
  dear > cheap && cheap >= 1,
  'prefer the dear ones and forget none',
);
const mostCurves = busiestHour(curves);
print(`${curves.length} curves, at most ${mostCurves} in an hour`, mostCurves <= 1500, 'ask 1,500');

const [longest = 0, ...next] = holds.other.sort((one, other) => other - one);
const tooLong = [longest, ...next].filter((ms) => ms > LONGEST_HOLD_MS).length;
print(
  `shell held for ${longest.toFixed(1)} ms at worst; ${tooLong} of ${holds.other.length} turns over ${LONGEST_HOLD_MS} ms`,
  tooLong === 0,
  'have none',
);
const ofSnapshots = holds.snapshot.sort((one, other) => other - one).slice(0, snapshots.length);
const usual = ofSnapshots[ofSnapshots.length >> 1] ?? 0;
console.log(
  `hourly snapshot of ${rows} rows: held for ${usual.toFixed(0)} ms, at worst ${ofSnapshots[0]?.toFixed(0)} ms`,
);
