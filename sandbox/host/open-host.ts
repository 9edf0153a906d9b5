/*
 * Starts an engine in a temporary folder and puts a SandboxHost before it: commands go from the
 * host to the engine, and notices come back the other way. The accounts are added and connected
 * before the host listens, so the first request already finds them.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { LocalEngine } from '#main/engine-host/local-engine.ts';
import { threeAccounts } from '../steam/cast.ts';
import { signedInVault } from '../steam/testing.ts';
import { SandboxHost } from './server.ts';

export interface OpenHost {
  host: SandboxHost;
  /** Where a test finds the door to its world. */
  folder: string;
  close(): Promise<void>;
}

/** A host over the sandbox's engine, in a world of its own, with these accounts signed in. */
export async function openHost(engineEntry: string, accountNames: string[]): Promise<OpenHost> {
  const userData = mkdtempSync(join(tmpdir(), 'kestrova-host-'));
  const accounts = threeAccounts().filter(({ accountName }) => accountNames.includes(accountName));
  // The closure names an engine that is made just below. That works because no command can arrive
  // before host.start().
  const host = new SandboxHost((command) => engine.invoke(command));
  const engine: LocalEngine = new LocalEngine({
    userData,
    entry: engineEntry,
    vault: signedInVault(accounts, new Date()),
    checkout: () => Promise.reject(new Error('This host shows no checkout.')),
    onNotice: (notice) => host.notify(notice),
    onReady: () => {},
    onStatus: () => {},
    isQuitting: () => false,
  });
  await engine.start();
  for (const { accountName: accountId, steamId64 } of accounts) {
    // An account has to be on file before it can be connected.
    await engine.invoke({ type: 'accounts.add', accountId, steamId64, accountName: accountId });
    await engine.invoke({ type: 'session.connect', accountId });
  }
  await host.start();
  return {
    host,
    folder: userData,
    async close() {
      // Both must have stopped before the folder goes, as the engine keeps its data there.
      await Promise.all([host.stop(), engine.stop()]);
      rmSync(userData, { recursive: true, force: true, maxRetries: 10 });
    },
  };
}
