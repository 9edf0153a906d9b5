import type { TradingDatabase } from '#engine/db/database.ts';
import type { EngineContext } from './context.ts';
import { Governors } from './governors.ts';
import { KeyedLocks } from './locks.ts';
import type { EnginePorts } from './ports.ts';
import { SignalBus } from './signals.ts';

/** Builds every service once, tells each whom it works with, and stops them in order. */
export class TradingEngine {
  readonly context: EngineContext;

  constructor(database: TradingDatabase, ports: EnginePorts) {
    this.context = {
      database,
      ports,
      governors: new Governors(ports.clock),
      locks: new KeyedLocks(),
      signals: new SignalBus(),
      now: () => ports.clock.now().toISOString(),
    };
  }

  shutdown(): void {
    this.context.signals.clear();
  }
}
