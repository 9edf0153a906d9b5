import { EngineRig } from '#sandbox/engine-rig.ts';
import { collectGarbage } from './measure.ts';
import { tenTraders } from './ten-traders.ts';

// Leaves the engine alone with ten accounts for a week, and looks each midnight at what it keeps in
// memory. The simulated venues live in the same process; nobody deals there, so they keep nothing new.

const DAYS = 7;
const DAY_MS = 86_400_000;
const MIB = 2 ** 20;
/** From the first day's end to the last: what the engine may gather on its way. */
const MOST_GROWTH_MIB = 1;

function keptMib(): number {
  collectGarbage();
  return process.memoryUsage().heapUsed / MIB;
}

const rig = new EngineRig(tenTraders(new Date()));
await rig.connect();
for (const accountId of rig.accountIds) {
  const { apiKey } = rig.world.csfloat.account(accountId);
  await rig.ask({ type: 'marketplace.connect', accountId, venue: 'csfloat', apiKey });
}
await rig.ask({ type: 'refresh.now', accountIds: rig.accountIds });

const kept: number[] = [];
for (let day = 1; day <= DAYS; day += 1) {
  await rig.clock.forward(DAY_MS);
  kept.push(keptMib());
  console.log(`after day ${day} the engine keeps ${kept.at(-1)?.toFixed(2)} MiB`);
}
rig.close();

const growth = (kept.at(-1) ?? 0) - (kept[0] ?? 0);
console.log(
  `${growth.toFixed(2)} MiB more than after the first day, of ${MOST_GROWTH_MIB} allowed`,
);
if (growth > MOST_GROWTH_MIB) process.exit(1);
