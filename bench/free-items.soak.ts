import { parseArgs } from 'node:util';
import { courseOfFreeItems } from './soak/free-items.ts';

// Plays many short courses of a few items. Fails when an item that is free in the end cannot be
// listed. `--courses=1 --seed=7` plays one again.

const { values } = parseArgs({
  options: {
    courses: { type: 'string', default: '100' },
    seed: { type: 'string', default: String(Date.now() % 1_000_000) },
  },
});

const first = Number(values.seed);
let failed = 0;
for (let seed = first; seed < first + Number(values.courses); seed += 1) {
  const held = await courseOfFreeItems(seed);
  if (held.length === 0) continue;
  failed += 1;
  console.error(`Course ${seed}:`, held);
}
console.log(
  `${values.courses} courses from ${first} on, ${failed} of them with an item still held.`,
);
process.exit(failed === 0 ? 0 : 1);
