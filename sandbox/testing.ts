import { onTestFinished } from 'vitest';
import { EngineRig } from './engine-rig.ts';
import type { SteamAccount } from './steam/accounts.ts';

/** A rig that is put away when the test ends. */
export function openRig(...accounts: SteamAccount[]): EngineRig {
  const rig = new EngineRig(accounts);
  onTestFinished(() => rig.close());
  return rig;
}
