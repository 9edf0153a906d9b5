/*
 * Runs both bridges over a real ParentChannel whose parent is played by an event emitter: what a
 * bridge posts lands in `posted`, and a message emitted on `shell` arrives as an answer.
 */
import { EventEmitter } from 'node:events';
import { beforeEach, expect, test } from 'vitest';
import { CheckoutBridge, VaultBridge } from './bridges.ts';
import { type ChildProcess, ParentChannel } from './parent-channel.ts';

let shell: EventEmitter;
let posted: unknown[];
let channel: ParentChannel;

beforeEach(() => {
  shell = new EventEmitter();
  posted = [];
  const send = (message: unknown) => posted.push(message);
  // `on` is bound so that the channel listens on the emitter. Without `connected: true` it would
  // take the shell for gone and hand itself a shutdown.
  const self = { on: shell.on.bind(shell), send, connected: true };
  channel = new ParentChannel(self as unknown as ChildProcess);
});

const purchase = { accountId: 'anna', txnId: '5', url: 'https://a', cookies: [], timeoutMs: 1 };

test('an answer finds its question by kind and number, in any order', async () => {
  const vault = new VaultBridge(channel);
  const answers = Promise.allSettled([
    vault.get('kept'),
    vault.get('other'),
    vault.set('kept', 'new'),
    new CheckoutBridge(channel).approve(purchase),
  ]);
  // All four are posted before the calls return. Each bridge counts from 1 for itself, so number 1
  // occurs twice and only the kind tells the answers apart.
  expect(posted).toMatchObject([{ id: 1 }, { id: 2 }, { id: 3, value: 'new' }, { id: 1 }]);
  for (const answer of [
    { kind: 'vault-response', id: 99, ok: true, value: 'for nobody' },
    { kind: 'checkout-response', id: 1, ok: true, outcome: { kind: 'declined' } },
    { kind: 'vault-response', id: 3, ok: false, error: 'The keyring is locked.' },
    { kind: 'vault-response', id: 2, ok: true, value: null },
    { kind: 'vault-response', id: 1, ok: true, value: 'secret' },
  ]) {
    shell.emit('message', answer);
  }
  expect(await answers).toEqual([
    { status: 'fulfilled', value: 'secret' },
    { status: 'fulfilled', value: null },
    { status: 'rejected', reason: new Error('The keyring is locked.') },
    { status: 'fulfilled', value: { kind: 'declined' } },
  ]);
});

test.each([
  [{ ok: true }, 'checkout failed'],
  [{ ok: true, outcome: { kind: 'approved' } }, 'checkout failed'],
  [{ ok: false, error: 'No window.' }, 'No window.'],
])('a checkout answered with %o is not approved', async (answer, sentence) => {
  // Asked before the answer is emitted: an answer to a number that is not waiting is dropped, and
  // the promise would never settle.
  const approval = new CheckoutBridge(channel).approve(purchase);
  shell.emit('message', { kind: 'checkout-response', id: 1, ...answer });
  await expect(approval).rejects.toThrow(sentence);
});
