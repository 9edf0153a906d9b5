import { parseArgs } from 'node:util';
import { AREAS, type AreaName } from './soak/areas.ts';
import { soak } from './soak/soak.ts';

// Traders work the real engine over the sandbox while venues fail and the engine is killed. Fails
// when the record ends other than the sandbox's truth. `--areas=storage,transfers` plays some only,
// and before `--past=6` the accounts were traded with by hand for six weeks.

const MOST_SHOWN = 20;

const text = (fallback: string | number) =>
  ({ type: 'string', default: String(fallback) }) as const;
const { values } = parseArgs({
  options: {
    areas: text(Object.keys(AREAS).join()),
    accounts: text(3),
    moves: text(5000),
    days: text(30),
    kills: text(200),
    past: text(0),
    seed: text(Date.now() % 1_000_000),
  },
});

const plan = {
  areas: values.areas.split(',') as AreaName[],
  accounts: Number(values.accounts),
  moves: Number(values.moves),
  hours: Number(values.days) * 24,
  kills: Number(values.kills),
  pastWeeks: Number(values.past),
  seed: Number(values.seed),
};
console.log(plan);
const { faults, ...counts } = await soak(plan, console.log);
console.log(counts);
if (faults.length > 0) {
  console.error(`${faults.length} faults, the first of them:`, faults.slice(0, MOST_SHOWN));
  process.exit(1);
}
console.log('The record equals what the venues know.');
