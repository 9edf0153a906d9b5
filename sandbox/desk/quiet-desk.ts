import { join } from 'node:path';
import { launchDesk } from '#main/launch.ts';

const built = join(import.meta.dirname, '..');

// The desk as it ships, but cut off from the network and open to a test's browser driver.
await launchDesk({
  built,
  engineEntry: join(built, 'engine-runtime.js'),
  send: async (url) => {
    throw new Error(`no network here: ${url}`);
  },
  openLink: () => Promise.reject(new Error('no browser here')),
  browserArgs: ['--remote-debugging-port=0'],
});
