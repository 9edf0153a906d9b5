import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { vi } from 'vitest';
import { type OpenDesk, openDesk } from '../desk/open-desk.ts';
import { type OpenHost, openHost } from './open-host.ts';

export interface DeskAndHost {
  desk: OpenDesk;
  remote: OpenHost;
  close(): Promise<void>;
}

/** A desk and a host for it, with the same traders in two worlds in which only the test acts. */
export async function openDeskAndHost(): Promise<DeskAndHost> {
  vi.stubEnv('KESTROVA_SANDBOX', 'quiet');
  const folder = mkdtempSync(join(tmpdir(), 'kestrova-remote-'));
  const [desk, remote] = await Promise.all([
    openDesk(folder, resolve('dist/sandbox/sandbox-desk.js')),
    openHost(resolve('dist/sandbox/sandbox-engine.js'), ['finn', 'quinn']),
  ]);
  return {
    desk,
    remote,
    async close() {
      desk.process.kill('SIGTERM');
      await Promise.all([desk.ended, remote.close()]);
      rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
    },
  };
}
