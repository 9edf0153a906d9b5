import { EventEmitter } from 'node:events';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { inflateSync } from 'node:zlib';
import { beforeEach, expect, test } from 'vitest';
import { type PageMessage, POST_TO_SHELL } from '#shared/page-port.ts';
import type { ProtocolSession } from './connection.ts';
import { PageChannel } from './page-channel.ts';

const ORIGIN = 'https://desk.localhost';

let channel: PageChannel;
let browser: EventEmitter;
let delivered: PageMessage[];
/** Ends each call that the shell was asked, in the order of asking. */
let open: ((value: unknown) => void)[];

beforeEach(() => {
  browser = new EventEmitter();
  delivered = [];
  open = [];
  const session = {
    on: browser.on.bind(browser),
    tell(_method: string, call: { arguments: [{ value: string }] }) {
      const [{ value }] = call.arguments;
      const text = value.startsWith('{') ? value : inflateSync(Buffer.from(value, 'base64'));
      delivered.push(JSON.parse(text.toString()));
    },
  };
  channel = new PageChannel(session as unknown as ProtocolSession, 'top', ORIGIN, {
    command: () => new Promise((resolve) => open.push(resolve)),
  });
});

function load(id: number, { frameId = 'top', origin = ORIGIN, isDefault = true } = {}): void {
  const context = { id, uniqueId: crypto.randomUUID(), origin, auxData: { frameId, isDefault } };
  browser.emit('Runtime.executionContextCreated', { context });
}

function call(executionContextId: number, known?: number): void {
  const payload = JSON.stringify({ id: 1, channel: 'command', known });
  browser.emit('Runtime.bindingCalled', { name: POST_TO_SHELL, payload, executionContextId });
}

test('a page that came back in a new process gets no answer meant for the one before', async () => {
  load(1);
  call(1);
  // The new process numbers its documents from the start, and the new page its calls.
  browser.emit('Runtime.executionContextsCleared');
  load(1);
  call(1);
  open[0]?.('listed');
  open[1]?.('not listed');
  await nextTurn();
  expect(delivered).toEqual([{ kind: 'answer', id: 1, value: 'not listed' }]);
});

test('a notice does not overtake the long answer that was read before it', async () => {
  load(1);
  call(1);
  const value = 'listed '.repeat(50_000);
  open[0]?.(value);
  await nextTurn();
  channel.send('changed', 'ada');
  await expect.poll(() => delivered).toHaveLength(2);
  expect(delivered).toEqual([
    { kind: 'answer', id: 1, value },
    { kind: 'notice', channel: 'changed', payload: 'ada' },
  ]);
});

test('the very same record is not sent again to a page that has it', async () => {
  load(1);
  const work = { rows: ['listed'] };
  const answered = async (value: unknown, known?: number) => {
    call(1, known);
    open.at(-1)?.(value);
    await nextTurn();
    return delivered.at(-1);
  };
  expect(await answered(work)).toEqual({ kind: 'answer', id: 1, value: work, number: 1 });
  expect(await answered(work, 1)).toEqual({ kind: 'unchanged', id: 1 });
  // A page that was loaded anew has nothing yet.
  expect(await answered(work)).toMatchObject({ value: work, number: 1 });
  expect(await answered({ ...work }, 1)).toMatchObject({ value: work, number: 2 });
  expect(await answered('a text', 2)).toEqual({ kind: 'answer', id: 1, value: 'a text' });
});

test.each([
  ['a frame within the page', { frameId: 'inner' }],
  ['a document of another origin', { origin: 'https://example.com' }],
  ['another script world', { isDefault: false }],
])('%s is not heard', (_who, stranger) => {
  load(1);
  load(2, stranger);
  call(2);
  expect(open).toEqual([]);
});
