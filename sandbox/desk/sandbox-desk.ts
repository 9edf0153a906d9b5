import { join } from 'node:path';
import { parseArgs } from 'node:util';
import { launchDesk } from '#main/launch.ts';
import { makerHost } from '../maker/host.ts';
import { SCANS_CODES, threeAccounts } from '../steam/cast.ts';
import { sendThroughDoor } from './door.ts';

const built = join(import.meta.dirname, '..');

for (const { accountName, password, guard, guardCode } of threeAccounts()) {
  const then = guard.includes('device-code') ? `code ${guardCode}` : 'the phone approves by itself';
  console.info(`Sign in as ${accountName} with the password ${password}; ${then}.`);
}
console.info(`A QR code is scanned by ${SCANS_CODES} a moment after it appears.`);

const { values } = parseArgs({ options: { 'user-data-dir': { type: 'string' } }, strict: false });
const userData = values['user-data-dir'];
if (typeof userData !== 'string')
  throw new Error('The sandbox needs a --user-data-dir of its own.');

const catalogue = makerHost(join(built, '../packages/catalogue/maker/items/items.tsv'));
const isOfCatalogue = (url: string) => new URL(url).pathname.startsWith('/free/v1/catalogue/');
const web = sendThroughDoor(userData);

// The desk as it ships, over an engine whose Steam is simulated. Tests can drive its window.
await launchDesk({
  built,
  engineEntry: join(built, 'sandbox', 'sandbox-engine.js'),
  send: (url, options) => (isOfCatalogue(url) ? catalogue : web)(url, options),
  browserArgs: ['--remote-debugging-port=0'],
  // Its sign-ins open nothing, and a real keyring would ask for its password.
  keyring: async () => ({
    getSecret: async () => Buffer.alloc(32, 'sandbox'),
    setSecret: async () => {},
  }),
});
