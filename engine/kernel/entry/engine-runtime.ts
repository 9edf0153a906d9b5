import { SavedSignIns } from '#engine/steam/saved-sign-ins.ts';
import { SystemClock } from '../clock.ts';
import type { EnginePorts } from '../ports.ts';
import { runEngine } from './entry.ts';

// The venues' clients join here as they are built. No service that asks for one comes before it.
await runEngine((vault) => ({
  ports: { clock: new SystemClock(), auth: new SavedSignIns(vault) } as unknown as EnginePorts,
  close: async () => {},
}));
