import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { gzipSync } from 'node:zlib';
import { expect, onTestFinished, test, vi } from 'vitest';
import { BrowserHost } from '../browser-host.ts';

// Tries every way out, and then posts its form.
const PAGE = `<form method="post" action="/decide"><input name="approved" value="1"></form><script type="module">
  open('/pop-up');
  for (const away of ['/outside', URL.createObjectURL(new Blob([])), 'other-program:run']) {
    const { signal } = await new Promise((begun) => {
      navigation.onnavigate = begun;
      location.assign(away);
    });
    await fetch('/shown').catch(() => {});
    if (away !== '/outside' && !signal.aborted) throw new Error('Led away');
  }
  document.forms[0].submit();
</script>`;

test('over a real network the window has its cookies, stays within its site and tells its posts', async () => {
  const heard: string[] = [];
  const server = createServer(async (request, response) => {
    const { url = '', headers } = request;
    if (!/favicon|shown/.test(url)) heard.push(`${url} ${headers.cookie} ${await text(request)}`);
    if (url === '/begin') response.writeHead(302, { Location: '/page' }).end();
    else {
      const sent = { 'Content-Type': 'text/html', 'Content-Encoding': 'gzip' };
      response.writeHead(200, sent).end(gzipSync(url === '/page' ? PAGE : ''));
    }
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const site = `http://localhost:${(server.address() as AddressInfo).port}`;
  const userData = mkdtempSync(join(tmpdir(), 'kestrova-private-'));
  const browserArgs = ['--disable-popup-blocking'];
  const host = await BrowserHost.start({
    userData,
    headless: true,
    openLink: vi.fn(),
    browserArgs,
  });
  if (!host) throw new Error('The folder is taken.');
  onTestFinished(async () => {
    await host.close();
    server.close();
    rmSync(userData, { recursive: true, force: true, maxRetries: 10 });
  });
  const size = { width: 940, height: 800 };
  const colours = { scheme: 'dark', background: { dark: '#000000', light: '#ffffff' } } as const;
  await host.openWindow({ ...size, minWidth: 1, minHeight: 1, colours, developerTools: false });
  const [onQuit, onPost, onPostAnswered, onEnd] = [vi.fn(), vi.fn(), vi.fn(), vi.fn()];
  host.onQuitRequest(onQuit);
  const open = (url: string) =>
    host.openPrivateWindow({
      ...size,
      url,
      title: 'Checkout',
      cookies: [{ url: site, name: 'login', value: 'anna' }],
      mayVisit: (visited) => !visited.endsWith('/outside'),
      onPost,
      onPostAnswered,
    });

  const window = await open(`${site}/begin`);
  void window.ended.then(onEnd);
  await expect.poll(() => onPostAnswered.mock.calls).toEqual([[`${site}/decide`]]);
  expect(onPost.mock.calls).toEqual([[`${site}/decide`, 'approved=1']]);
  expect(heard).toEqual([
    '/begin login=anna ',
    '/page login=anna ',
    '/decide login=anna approved=1',
  ]);
  expect(onEnd).not.toHaveBeenCalled();
  await window.close();
  await window.ended;

  const unreachable = await open('http://localhost:1/');
  await unreachable.ended;
  await unreachable.close();
  expect(onQuit).not.toHaveBeenCalled();
});
