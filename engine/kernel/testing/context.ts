import { TradingDatabase } from '#engine/db/database.ts';
import type { EngineContext } from '../context.ts';
import { Governors } from '../governors.ts';
import { KeyedLocks } from '../locks.ts';
import type { EnginePorts } from '../ports.ts';
import { SignalBus } from '../signals.ts';
import { SureWrites } from '../sure-writes.ts';
import { ManualClock } from './clock.ts';

export interface TestContext extends EngineContext {
  clock: ManualClock;
}

/** What a service receives, over a record in memory and a clock the test moves. */
export function openTestContext(ports: Partial<EnginePorts> = {}): TestContext {
  const clock = new ManualClock();
  const database = new TradingDatabase(':memory:', clock.text);
  return {
    clock,
    database,
    ports: { ...ports, clock } as EnginePorts,
    governors: new Governors(clock),
    locks: new KeyedLocks(),
    signals: new SignalBus(),
    writes: new SureWrites(database, clock),
    now: clock.text,
  };
}
