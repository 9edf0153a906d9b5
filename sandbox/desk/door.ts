import { randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { json } from 'node:stream/consumers';
import { setTimeout as sleep } from 'node:timers/promises';
import type { WireRequest } from '#engine/kernel/web.ts';
import type { Send } from '#main/fetches/fetches.ts';
import { errorText } from '#shared/errors.ts';
import { replaceFileSync } from '#shared/files.ts';
import { actsOf } from '../acts.ts';
import type { SandboxWorld } from '../world.ts';
import type { DeskClock } from './clock.ts';

// The world lives in the engine's process. The shell and the tests reach it over loopback, at an
// address that stands in the user-data folder.

const ADDRESS_FILE = 'sandbox-door';
const KNOCKS = 100;
const FIRST_KNOCKS = 1200;
const KNOCK_EVERY_MS = 100;

function callsOf(world: SandboxWorld, clock: DeskClock) {
  return {
    ...actsOf(world),
    /** For the engine and the venues. The shell and the window go on by the clock on the wall. */
    goForward: (ms: number) => clock.goForward(ms),
    async request(request: WireRequest) {
      const { status, headers, body } = await world.web.wire(request, new AbortController().signal);
      return { status, headers: [...headers], body };
    },
  };
}

type Calls = ReturnType<typeof callsOf>;

export function openDoor(userData: string, world: SandboxWorld, clock: DeskClock): void {
  const calls: Record<string, (...args: never[]) => unknown> = callsOf(world, clock);
  const path = `/${randomUUID()}`;
  const server = createServer(async (request, response) => {
    if (request.url !== path) return void response.writeHead(404).end();
    try {
      const { name, args } = (await json(request)) as { name: string; args: never[] };
      const value = await calls[name]?.(...args);
      if (name !== 'request') world.web.onChange();
      response.end(JSON.stringify({ value }));
    } catch (error) {
      response.end(JSON.stringify({ error: errorText(error) }));
    }
  });
  server.unref().listen(0, '127.0.0.1', () => {
    const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}${path}`;
    replaceFileSync(join(userData, ADDRESS_FILE), address, { suffix: '.new' });
  });
}

/** Does something in the world of the sandbox desk that runs on this folder. */
export function act<Name extends Exclude<keyof Calls, 'request'>>(
  userData: string,
  name: Name,
  ...args: Parameters<Calls[Name]>
): Promise<Awaited<ReturnType<Calls[Name]>>> {
  // The window may be there long before the engine.
  return untilOpen(userData).then(() => call(userData, name, args));
}

/** The shell's way to the same web that the engine sees. */
export function sendThroughDoor(userData: string): Send {
  let isOpen = false;
  return async (url, options) => {
    // On a crowded machine the first opening, and a document of 11 MB, take longer than a request has
    // patience for, and the desk would ask for its prices again only after an hour.
    const isPatient = !isOpen || new URL(url).pathname.endsWith('/prices.json');
    const signal = isPatient ? undefined : options?.signal;
    if (!isOpen) await untilOpen(userData);
    isOpen = true;
    const sent = new Request(url, { ...options, signal });
    const request = {
      method: sent.method,
      url,
      headers: Object.fromEntries(sent.headers),
      body: await sent.text(),
    };
    type Answer = Awaited<ReturnType<Calls['request']>>;
    const { body, ...rest } = await call<Answer>(userData, 'request', [request], signal);
    return new Response(body || null, rest);
  };
}

async function untilOpen(userData: string): Promise<void> {
  for (let knocks = 1; knocks <= FIRST_KNOCKS; knocks += 1) {
    try {
      await fetch(new URL('/', await readFile(join(userData, ADDRESS_FILE), 'utf8')));
      return;
    } catch {
      await sleep(KNOCK_EVERY_MS);
    }
  }
}

async function call<Value>(
  userData: string,
  name: keyof Calls,
  args: unknown[],
  signal?: AbortSignal | null,
): Promise<Value> {
  const body = JSON.stringify({ name, args });
  for (let knocks = 1; ; knocks += 1) {
    let response: Response;
    try {
      const address = await readFile(join(userData, ADDRESS_FILE), 'utf8');
      response = await fetch(address, { method: 'POST', body, signal });
    } catch (error) {
      // The engine may still be starting, or starting again.
      if (signal?.aborted || knocks === KNOCKS) throw error;
      await sleep(KNOCK_EVERY_MS);
      continue;
    }
    const { value, error } = await response.json();
    if (error !== undefined) throw new Error(error);
    return value;
  }
}
