import { faultsOfHardWeek } from '#sandbox/steam/hard-week.ts';

// Runs the whole engine through weeks in which the line to Steam drops fifty times each, and looks
// whether an account stayed away or an item got lost. Arguments: how many weeks, and the seed.

const [weeks = 5, firstSeed = Date.now() % 1_000_000] = process.argv.slice(2).map(Number);
for (let seed = firstSeed; seed < firstSeed + weeks; seed += 1) {
  const faults = await faultsOfHardWeek(seed);
  if (faults.length === 0) continue;
  console.error(`In the week with seed ${seed}:`, faults);
  process.exit(1);
}
console.log(`${weeks} weeks with 50 drops of the line each: everyone came back, nothing was lost.`);
