import { type DayReport, liveThroughDay } from './busy-day/day.ts';

// Lives through whole days with ten busy accounts, prints how often each surface was read in each
// hour, and fails when a venue was asked too often, a loop span, or a change went out twice without
// proof that the first did not apply. Arguments: how many days, and the seed.

const HOUR_MS = 60 * 60_000;
const HOURS = 24;
const MOST_SHOWN = 20;

const column = (count: number) => String(count).padStart(5);

/** The requests of all accounts: a line for each surface, a column for each hour. */
function table({ requests, startedMs }: DayReport): string {
  const hours = Array.from({ length: HOURS }, (_, hour) => hour);
  const counts = new Map<string, number[]>();
  for (const { surface, atMs } of requests) {
    const hour = Math.floor((atMs - startedMs) / HOUR_MS);
    const ofSurface = counts.get(surface) ?? hours.map(() => 0);
    counts.set(surface, ofSurface);
    if (hour < HOURS) ofSurface[hour] = (ofSurface[hour] ?? 0) + 1;
  }
  const lines = [...counts].sort().map(([surface, ofSurface]) => {
    return surface.padEnd(24) + ofSurface.map(column).join('');
  });
  return ['Requests in hour'.padEnd(24) + hours.map(column).join(''), ...lines].join('\n');
}

const [days = 1, firstSeed = Date.now() % 1_000_000] = process.argv.slice(2).map(Number);
for (let seed = firstSeed; seed < firstSeed + days; seed += 1) {
  const plan = { hours: HOURS, accounts: 10, unitsEach: 12, kills: 4, seed };
  const report = await liveThroughDay(plan);
  const { faults, sent, resent, cutOff } = report;
  console.log(`\nThe day with seed ${seed}\n${table(report)}`);
  console.log(`${sent} changes were sent, ${resent} of them again, ${cutOff} when a kill came.`);
  if (faults.length === 0) continue;
  console.error(`${faults.length} faults, the first of them:`, faults.slice(0, MOST_SHOWN));
  process.exit(1);
}
