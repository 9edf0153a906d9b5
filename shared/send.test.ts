import { once } from 'node:events';
import { type AddressInfo, createServer, type Socket } from 'node:net';
import { expect, test } from 'vitest';
import { send } from './send.ts';

test('no host is offered to have all requests on one line', async () => {
  const server = createServer().listen(0, '127.0.0.1');
  await once(server, 'listening');
  const sent = send(`https://127.0.0.1:${(server.address() as AddressInfo).port}`);
  const [line] = (await once(server, 'connection')) as [Socket];
  // The first bytes name the protocols, not yet sealed.
  const [hello] = (await once(line, 'data')) as [Buffer];
  line.destroy();
  server.close();
  await expect(sent).rejects.toThrow('fetch failed');
  expect(hello.includes('\x08http/1.1')).toBe(true);
  expect(hello.includes('\x02h2')).toBe(false);
});
