import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { gzipSync } from 'node:zlib';
import { expect, onTestFinished, test } from 'vitest';
import { ManualClock } from './testing/clock.ts';
import { networkWire, openWeb, type WebRequest } from './web.ts';

const clock = new ManualClock();
const send = (url: string, rest: Partial<WebRequest> = {}, wire = networkWire) =>
  openWeb(
    wire,
    clock,
  )({ method: 'GET', url, headers: {}, timeoutMs: 30_000, redirect: 'manual', ...rest });

/** A server on loopback, and all that it was asked. */
async function serve(answer: (response: ServerResponse, request: IncomingMessage) => void) {
  const heard: string[] = [];
  const server = createServer(async (request, response) => {
    const { method, url, headers } = request;
    heard.push([method, url, headers.cookie, await text(request)].filter(Boolean).join(' '));
    answer(response, request);
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  onTestFinished(() => {
    server.close().closeAllConnections();
  });
  return { url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, heard };
}

test('a packed body arrives unpacked, with every cookie and whatever its status', async () => {
  const { url } = await serve((response) => {
    const headers = { 'Content-Encoding': 'gzip', 'Set-Cookie': ['a=1; Path=/', 'b=2'] };
    response.writeHead(429, headers).end(gzipSync('StatTrak™'));
  });
  const { status, body, headers } = await send(url);
  expect([status, body, headers.getSetCookie()]).toEqual([
    429,
    'StatTrak™',
    ['a=1; Path=/', 'b=2'],
  ]);
});

test('an answer that stalls half-way runs into the time-out, and the line is let go', async () => {
  let stalled: ServerResponse | undefined;
  const { url } = await serve((response) => {
    response.writeHead(200).write('{"succ');
    stalled = response;
  });
  const failure = send(`${url}/?access_token=secret`).catch((error) => error);
  await expect.poll(() => stalled).toBeDefined();
  const closed = once(stalled!, 'close');
  await clock.forward(30_000);
  expect(await failure).toMatchObject({ name: 'TransportFailure', cause: 'timeout' });
  expect((await failure).message).not.toContain('secret');
  await closed;
});

test('a line cut in mid-answer is no answer', async () => {
  const { url } = await serve((response) => {
    response.writeHead(200, { 'Content-Length': 100 }).write('{"succ', () => response.destroy());
  });
  await expect(send(url)).rejects.toMatchObject({ name: 'TransportFailure', cause: 'transport' });
});

test('a certificate that is not trusted is told with who may be behind it', async () => {
  const cause = Object.assign(new Error(), { code: 'SELF_SIGNED_CERT_IN_CHAIN' });
  const failure = send('https://127.0.0.1', {}, async () => {
    throw new TypeError('fetch failed', { cause });
  });
  await expect(failure).rejects.toThrow('A virus scanner');
});

test('a header that cannot be sent is not quoted in the failure', async () => {
  const failure = await send('http://127.0.0.1:9', {
    headers: { Authorization: 'se\ncret' },
  }).catch((error) => error);
  expect(failure.message).toBe('The line to 127.0.0.1:9 failed');
});

test.each([
  ['manual', 302, []],
  ['error', 'transport', []],
  ['follow', 200, ['GET /there']],
] as const)('a post that is redirected under the rule "%s"', async (redirect, outcome, asked) => {
  const target = await serve((response) => response.end());
  const { url, heard } = await serve((response) =>
    response.writeHead(302, { Location: `${target.url}/there` }).end(),
  );
  const post = { method: 'POST', headers: { Cookie: 'a=1' }, body: 'price=5', redirect } as const;
  const ended = await send(url, post).then(
    ({ status }) => status,
    ({ cause }) => cause,
  );
  expect([ended, heard, target.heard]).toEqual([outcome, ['POST / a=1 price=5'], asked]);
});
