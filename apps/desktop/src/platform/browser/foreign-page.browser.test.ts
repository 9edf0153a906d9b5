import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { POST_TO_SHELL } from '#shared/page-port.ts';
import { patiently } from '#shared/testing.ts';
import { BrowserHost } from '../browser-host.ts';
import type { DesktopWindow, PageRequest, PageResponse } from '../platform.ts';

// No browser driver looks on here: it would hold every new frame back until it is ready itself.

const WINDOW = 'https://window.localhost/';
const BOUNDS = { x: 0, y: 0, width: 300, height: 300 };
const BRIDGE = `const say = (payload) => ${POST_TO_SHELL}(JSON.stringify({ id: 1, channel: 'say', payload }));`;

const folder = mkdtempSync(join(tmpdir(), 'kestrova-foreign-'));
let browser: BrowserHost | undefined;
let window: DesktopWindow;

const html = (text: string): PageResponse => ({
  status: 200,
  headers: { 'content-type': 'text/html', 'x-frame-options': 'DENY' },
  body: Buffer.from(text),
});

beforeAll(async () => {
  browser = await BrowserHost.start({ userData: folder, headless: true, openLink: async () => {} });
  window = await browser!.openWindow({
    width: 600,
    height: 600,
    minWidth: 1,
    minHeight: 1,
    colours: { scheme: 'dark', background: { dark: '#000000', light: '#000000' } },
    developerTools: false,
  });
  const loaded = vi.fn();
  await window.load({
    url: WINDOW,
    bridge: BRIDGE,
    serves: { [WINDOW]: async () => html('<body onload="say()">') },
    answers: { say: loaded },
  });
  await vi.waitFor(() => expect(loaded).toHaveBeenCalled(), patiently);
});

afterAll(async () => {
  await browser?.close();
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
});

/** Shows the page at home; `hears` waits until it has said just these things. */
function open(home: string, fetch: (request: PageRequest) => PageResponse) {
  const said: unknown[] = [];
  const page = window.openForeignPage({
    home,
    bridge: BRIDGE,
    serves: {},
    fetch: async (request) => fetch(request),
    answers: { say: async (payload) => said.push(payload) },
    onLoadFailure: (url, reason) => said.push(`${url} ${reason}`),
  });
  page.load(home);
  page.place(BOUNDS);
  const hears = (...all: unknown[]) => vi.waitFor(() => expect(said).toEqual(all), patiently);
  return { page, hears };
}

test("a page's first script finds its bridge, and the storage of its own host alone", async () => {
  const counting = html(
    '<script>say(localStorage.visits = +(localStorage.visits ?? 0) + 1)</script>',
  );
  for (const [home, visits] of [
    ['http://attic/a/', 1],
    ['http://attic/b/', 1],
    ['http://attic/a/', 2],
    ['http://attic/a/', 3],
  ] as const) {
    await open(home, () => counting).hears(visits);
  }
});

test('a page cannot take the keyboard', async () => {
  const grabbing = html(`<input><script>
    onload = () => {
      focus();
      document.querySelector('input').focus();
      say([document.hasFocus(), document.activeElement.tagName]);
    };
  </script>`);
  await open('http://attic/', () => grabbing).hears([false, 'BODY']);
});

test('a page has no dialogs, by which it could ask for a password over the desk', async () => {
  const asking = html(`<script>say([prompt('Your Steam password?'), confirm('Sure?')])</script>`);
  await open('http://attic/', () => asking).hears([null, false]);
});

test('what a page sends arrives whole and from its real origin, and any status comes back', async () => {
  const sent: PageRequest[] = [];
  const { hears } = open('http://attic:81/', (request) => {
    if (sent.push(request) > 1) return { status: 599, headers: {}, body: null };
    return html(`<script>
      const body = new Blob([new Uint8Array([0, 255]), 'x'.repeat(200000)]);
      fetch('/save', { method: 'POST', body }).then(({ status }) => say(status));
    </script>`);
  });
  await hears(599);
  const { url, method, headers, body } = sent[1]!;
  expect([url, method, headers.Origin]).toEqual([
    'http://attic:81/save',
    'POST',
    'http://attic:81',
  ]);
  expect([body?.[0], body?.[1], body?.length]).toEqual([0, 255, 200_002]);
});

test('a page follows links at home, stays when led away, and tells when it cannot load', async () => {
  let isLedAway = false;
  const { page, hears } = open('http://attic/desk/', ({ url }) => {
    if (url.endsWith('/down')) throw new Error('no route');
    if (url.endsWith('/led-away')) return { ...html(''), status: isLedAway ? 200 : 404 };
    if (url.endsWith('/away')) {
      isLedAway = true;
      return { status: 302, headers: { location: 'https://example.com/' }, body: null };
    }
    return url.endsWith('/second')
      ? html(`<script>
          onload = async () => {
            say('second');
            location = 'away';
            while (!(await fetch('led-away')).ok);
            say('still here');
          };
        </script>`)
      : html(`<a href="http://attic/desk/second"></a><script>document.links[0].click()</script>`);
  });
  await hears('second', 'still here');
  page.load('http://attic/desk/down');
  await hears('second', 'still here', 'http://attic/desk/down no route');
});
