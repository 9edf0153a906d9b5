import { afterEach, expect, test, vi } from 'vitest';
import { workRow } from '../testing/work.ts';
import { Outbox, type OutboxRequest, outboxWork } from './outbox.ts';
import { ScopedRead } from './scoped-read.ts';
import { acknowledgeSeen, readSeenFailures, SEEN_LIMIT, unseenFailures } from './seen.ts';

afterEach(() => vi.unstubAllGlobals());

/** An operation whose every call ends when the test says so. */
function slow<Answer = void>() {
  const calls: { resolve(answer: Answer): void; reject(error: Error): void }[] = [];
  const run = () => new Promise<Answer>((resolve, reject) => calls.push({ resolve, reject }));
  return { calls, run };
}

const settled = () => new Promise((resolve) => setTimeout(resolve));
const statesOf = (outbox: Outbox) => outbox.snapshot().map(({ state }) => state);

function request(send: OutboxRequest['send'], onSettled?: OutboxRequest['onSettled']) {
  const item = { localId: 'one', name: 'AK-47', imageUrl: null, receiveCents: 5, currency: 1 };
  return { kind: 'LIST', items: [{ ...item, key: 'one', accountId: 'a' }], send, onSettled };
}

test('a send waits for the answer to the one before it, but not for its hand-over', async () => {
  const [send, handOver] = [slow(), slow()];
  const outbox = new Outbox(handOver.run);
  const first = outbox.enqueue(request(send.run));
  outbox.enqueue(request(send.run));
  outbox.dismiss(first, ['a']);
  expect(statesOf(outbox)).toEqual(['SUBMITTING', 'UNSUBMITTED']);
  expect(outboxWork(outbox.snapshot(), ['a'])).toHaveLength(2);
  expect(outboxWork(outbox.snapshot(), ['b'])).toEqual([]);

  send.calls[0]?.resolve();
  await settled();
  expect(send.calls).toHaveLength(2);
  expect(statesOf(outbox)).toEqual(['SUBMITTING', 'SUBMITTING']);

  handOver.calls[0]?.reject(new Error('The engine did not answer.'));
  await settled();
  expect(outbox.snapshot().map(({ id }) => id === first)).toEqual([false]);
});

test.each([
  ['takes it back', () => true, []],
  ['does not', () => false, ['No.']],
  [
    'throws',
    () => {
      throw new Error('a mistake');
    },
    ['No.'],
  ],
])('a refusal whose caller %s holds nothing up', async (_caller, onSettled, reasons) => {
  const outbox = new Outbox(async () => {});
  const refused = outbox.enqueue(request(() => Promise.reject(new Error('No.')), onSettled));
  outbox.enqueue(request(async () => {}));
  await settled();
  expect(outbox.snapshot().map(({ reason }) => reason)).toEqual(reasons);
  outbox.dismiss(refused, ['b']);
  expect(outbox.snapshot().map(({ reason }) => reason)).toEqual(reasons);
  outbox.dismiss(refused, ['a']);
  expect(outbox.snapshot()).toEqual([]);
});

test('an older answer never replaces a newer one, the same one is no news, and a failure leaves what was answered', async () => {
  const ask = slow<string>();
  const reader = new ScopedRead(ask.run);
  reader.show(['a']);
  ask.calls[0]?.reject(new Error('Not yet.'));
  await settled();
  expect(reader.store.read().reading).toMatchObject({ kind: 'failed', sentence: 'Not yet.' });

  const reads = [reader.read(), reader.read(), reader.read()];
  ask.calls[2]?.resolve('newer');
  ask.calls[1]?.resolve('older');
  ask.calls[3]?.reject(new Error('Gone.'));
  await Promise.all(reads);
  expect(reader.store.read()).toMatchObject({ answer: 'newer', reading: { kind: 'answered' } });

  const heard = vi.fn();
  reader.store.subscribe(heard);
  const again = reader.read();
  ask.calls[4]?.resolve('newer');
  await again;
  expect(heard).not.toHaveBeenCalled();
});

test('a read that a change of scope made useless ends only with the read of the new scope', async () => {
  const ask = slow<string>();
  const reader = new ScopedRead(ask.run);
  reader.show(['a']);
  const ended = vi.fn();
  void reader.read().then(ended);
  reader.show(['a', 'b']);
  ask.calls[1]?.resolve('of a');
  await settled();
  expect(reader.store.read()).toMatchObject({ answer: null, reading: { kind: 'loading' } });
  expect(ended).not.toHaveBeenCalled();
  ask.calls[2]?.resolve('of both');
  await settled();
  expect(ended).toHaveBeenCalled();
});

test('what needs its trader for another reason than he has seen is news', () => {
  const blocked = (reason: string) => [workRow('one', { memberState: 'BLOCKED', reason })];
  const seen = acknowledgeSeen(new Set(), blocked('Send the item'));
  expect(unseenFailures(blocked('Send the item'), seen)).toEqual([]);
  expect(unseenFailures(blocked('Cancel the held trade'), seen)).toHaveLength(1);
});

test('an item that was left out for a reason that its trader has seen is no news', () => {
  const leftOut = (name: string, reason: string) => [
    workRow(name, { memberState: 'REJECTED', reason }),
  ];
  const seen = acknowledgeSeen(new Set(), leftOut('one', 'No room is left'));
  expect(unseenFailures(leftOut('another', 'No room is left'), seen)).toEqual([]);
  expect(unseenFailures(leftOut('another', 'It is listed'), seen)).toHaveLength(1);
});

test('the oldest seen failures are forgotten, but never one that is on screen', () => {
  const failures = Array.from({ length: SEEN_LIMIT + 1 }, (_, at) =>
    workRow(`item ${at}`, { memberState: 'FAILED' }),
  );
  const seen = acknowledgeSeen(new Set(['command-1:item 0', 'old:one']), failures);
  expect(unseenFailures(failures, seen)).toEqual([]);
  expect(seen.has('old:one')).toBe(false);
  expect(acknowledgeSeen(seen, failures)).toBe(seen);
});

test.each([
  ['{}', []],
  ['not json', []],
  ['[1, "no colon", "a:b"]', ['a:b']],
])('stored %s reads as the seen failures %j', (stored, keys) => {
  vi.stubGlobal('localStorage', { getItem: () => stored });
  expect([...readSeenFailures()]).toEqual(keys);
});
