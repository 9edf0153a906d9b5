import { join } from 'node:path';
import { openHost } from './open-host.ts';

// `npm run sandbox -- --host` runs this beside the desk. Each run has a new world and a new token.
const { host, close } = await openHost(join(import.meta.dirname, 'sandbox-engine.js'), [
  'finn',
  'quinn',
]);
console.info(`An engine host is at ${host.url} with the token ${host.token}`);
console.info('  Connect to it under Settings › Engine host.');
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
  process.on(signal, () => void close().finally(() => process.exit(0)));
}
