import { bulkRun } from './bulk-run.ts';

// Two thousand items on three accounts are stored, retrieved and listed: once in peace, against the
// least time that the venues' limits allow, and once with the engine killed a hundred times.

const ITEMS = 2000;
const MOST_TIMES_THE_LEAST = 1.2;
const seed = Number(process.argv[2]) || Date.now() % 1_000_000;

const calm = await bulkRun({ items: ITEMS, kills: 0, seed });
const ratio = calm.seconds / calm.leastSeconds;
console.log(
  `${ITEMS} items in ${calm.seconds.toFixed(0)} s, ${ratio.toFixed(2)} times the least of ${calm.leastSeconds.toFixed(0)} s`,
);
const rough = await bulkRun({ items: ITEMS, kills: 100, seed });
console.log(`With ${rough.kills} kills (seed ${seed}) in ${rough.seconds.toFixed(0)} s`);

const faults = [...calm.faults, ...rough.faults];
if (ratio > MOST_TIMES_THE_LEAST)
  faults.push(`Slower than ${MOST_TIMES_THE_LEAST} times the least`);
if (faults.length > 0) {
  console.error(faults.slice(0, 20));
  process.exit(1);
}
console.log('Every item ended in its place, and none was listed twice.');
