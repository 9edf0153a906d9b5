import { afterEach, expect, test, vi } from 'vitest';
import { holding } from '../../inventory/testing.ts';
import { createStore } from '../../lib/store.ts';
import { listing } from '../../testing/listings.ts';
import { Outbox } from '../../work/outbox.ts';
import { stageListing, type WorkspaceEntry } from './entry.ts';
import { NO_STRATEGY_VIEW } from './hand-over.ts';
import { LIST_INTENT, type ListingIntent, REPRICE_INTENT } from './intents.ts';
import { planOf } from './plan.ts';
import { list } from './send.ts';
import { isShown } from './staged-row.ts';
import { entry, staged, WALLETS } from './testing.ts';
import { operationsOn } from './use-workspace.ts';

afterEach(() => vi.unstubAllGlobals());

/** A workspace whose rows all have the buyer pay 23.00, over a shell that answers when it is told to. */
function desk(intent: ListingIntent, entries: WorkspaceEntry[]) {
  const asked: {
    command: Record<string, unknown>;
    end: (refusal?: string, answer?: object) => Promise<void>;
  }[] = [];
  const invoke = (command: Record<string, unknown>) =>
    new Promise((resolve, reject) => {
      asked.push({
        command,
        end(refusal, answer = {}) {
          if (refusal) reject(new Error(refusal));
          else resolve(answer);
          return new Promise((done) => setTimeout(done));
        },
      });
    });
  vi.stubGlobal('window', { trading: { invoke } });
  const store = createStore(staged(entries, { kind: 'spread', price: '23', basis: 'buyer' }));
  const handed = vi.fn();
  const workspace = { intent, ...operationsOn(store, () => WALLETS, handed) };
  const outbox = new Outbox(async () => {});
  const planned = () =>
    store
      .read()
      .rows.filter(isShown)
      .map((row) => planOf(row, WALLETS, NO_STRATEGY_VIEW));
  const press = () =>
    list(planned(), { workspace, outbox, view: NO_STRATEGY_VIEW, strategies: undefined });
  return { asked, store, handed, workspace, outbox, planned, press };
}

const onCsfloat = (key: string) => entry(key, {}, ['csfloat']);

test('one press lists on both venues with two commands, the second after the first has answered', async () => {
  const stored = entry('c', { location: 'CASKET', quantity: 2 });
  const { asked, store, handed, press } = desk(LIST_INTENT, [
    onCsfloat('d'),
    entry('a'),
    entry('b'),
    stored,
    onCsfloat('e'),
  ]);
  press();
  press();
  expect(handed.mock.calls).toEqual([[[...'dabce']]]);
  expect(asked).toHaveLength(1);
  await asked[0]?.end();
  await asked[1]?.end();
  const steam = { accountId: 'anna', quantity: 1, priceReceiveCents: 2000, currency: 1 };
  expect(asked.map(({ command }) => command)).toEqual([
    {
      type: 'command.submit',
      commandId: expect.any(String),
      kind: 'LIST',
      members: [
        { ...steam, localId: 'a' },
        { ...steam, localId: 'b' },
        { ...steam, localId: 'c', quantity: 2, sourceCasketId: 'casket' },
      ],
      oneByOne: true,
    },
    {
      type: 'csfloat.list',
      commandId: expect.any(String),
      members: [...'de'].map((localId) => ({ accountId: 'anna', localId, priceCents: 2300 })),
    },
  ]);
  expect(asked[0]?.command.commandId).not.toBe(asked[1]?.command.commandId);
  expect(store.read().rows).toEqual([]);
});

test('Steam listings are repriced together and those on CSFloat one by one, none by force', async () => {
  const listed = (localId: string, changes = {}) =>
    stageListing(listing(changes, holding({ localId })));
  const { asked, press } = desk(REPRICE_INTENT, [
    listed('x', { venue: 'CSFLOAT' }),
    listed('a'),
    listed('same', { receiveCents: 2000 }),
    listed('y', { venue: 'CSFLOAT' }),
  ]);
  press();
  for (const { end } of asked) await end();
  const accountId = 'anna';
  expect(asked.map(({ command: { commandId: _, ...rest } }) => rest)).toEqual([
    {
      type: 'command.submit',
      kind: 'REPRICE',
      members: [{ accountId, localId: 'a', priceReceiveCents: 2000, currency: 1 }],
      oneByOne: true,
    },
    { type: 'csfloat.reprice', accountId, listingId: 'listing-x', priceCents: 2300 },
    { type: 'csfloat.reprice', accountId, listingId: 'listing-y', priceCents: 2300 },
  ]);
});

test('refused rows come back with their figures, and go again under a new id', async () => {
  const { asked, store, workspace, outbox, press } = desk(LIST_INTENT, [entry('a'), entry('b')]);
  press();
  workspace.dispatch({ kind: 'fold' });
  await asked[0]?.end('The wallet is full.');
  // The error names one reason, so each row's own is asked for.
  const { commandId } = asked[0]?.command ?? {};
  expect(asked[1]?.command).toEqual({ type: 'command.read', commandId });
  const refused = [{ accountId: 'anna', localId: 'b', reason: 'It is being stored.' }];
  await asked[1]?.end(undefined, { state: 'REJECTED', refused });
  const back = { state: 'refused', detail: 'The wallet is full.', price: '23' };
  expect(store.read()).toMatchObject({
    open: true,
    rows: [back, { ...back, detail: 'It is being stored.' }],
  });
  expect(outbox.snapshot()).toEqual([]);
  press();
  expect(store.read().rows[0]).toMatchObject({ state: 'handed', detail: null });
  expect(asked[2]?.command.commandId).not.toBe(commandId);
  await asked[2]?.end('Item b is missing');
  await asked[3]?.end('No such command');
  expect(store.read().rows[0]?.detail).toBe(
    'AK-47 | Redline (Field-Tested) with float 0.20000 is missing',
  );
});

test('of a command that is taken, only the rows that were not free come back', async () => {
  const { asked, store, press } = desk(LIST_INTENT, [entry('a'), entry('b'), entry('c')]);
  press();
  const refused = [{ accountId: 'anna', localId: 'b', reason: 'It is being stored.' }];
  await asked[0]?.end(undefined, { refused });
  const back = { key: 'b', state: 'refused', detail: 'It is being stored.', price: '23' };
  expect(store.read().rows).toEqual([expect.objectContaining(back)]);
});

test('what CSFloat has no room for comes back, while the rest of its request goes on', async () => {
  const { asked, store, press } = desk(LIST_INTENT, [onCsfloat('a'), onCsfloat('b')]);
  press();
  const hop = { accountId: 'anna', state: 'QUEUED' };
  const refused = { accountId: 'anna', localId: 'b', reason: 'Main inventory is full.' };
  await asked[0]?.end(undefined, [
    { ...hop, id: 'a' },
    { ...hop, id: 'b', state: 'FAILED', refused },
  ]);
  const back = { key: 'b', state: 'refused', detail: 'Main inventory is full.', price: '23' };
  expect(store.read().rows).toEqual([expect.objectContaining(back)]);
});

test('a refusal brings its row back also to a closed workspace, and stays in the outbox without one', async () => {
  const { asked, store, workspace, outbox, press } = desk(LIST_INTENT, [entry('a')]);
  press();
  workspace.dispatch({ kind: 'close' });
  await asked[0]?.end('No.');
  expect(store.read()).toMatchObject({ open: true, rows: [{ state: 'refused', price: '23' }] });
  expect(outbox.snapshot()).toEqual([]);
  press();
  workspace.dispatch({ kind: 'drop', key: 'a' });
  await asked[1]?.end('No.');
  expect(store.read().rows).toEqual([]);
  expect(outbox.snapshot()).toMatchObject([
    { state: 'REFUSED', reason: 'No.', items: [{ key: 'a', receiveCents: 2000, currency: 1 }] },
  ]);
});

test('a row that ends up in no command stays in sight', () => {
  const intent: ListingIntent = {
    ...LIST_INTENT,
    batches: (rows) => LIST_INTENT.batches(rows.slice(1)),
  };
  const { store, press } = desk(intent, [entry('a'), entry('b')]);
  press();
  expect(store.read().rows.map(({ state }) => state)).toEqual(['ready', 'handed']);
});

test('no command has more members than its venue takes', async () => {
  const many = (count: number, make: (key: string) => WorkspaceEntry) =>
    desk(
      LIST_INTENT,
      Array.from({ length: count }, (_, index) => make(String(index))),
    );
  async function sent(count: number, make: (key: string) => WorkspaceEntry) {
    const { asked, press } = many(count, make);
    press();
    for (const { end } of asked) await end();
    return asked.map(({ command }) => (command.members as unknown[]).length);
  }
  expect(await sent(1001, entry)).toEqual([1000, 1]);
  expect(await sent(148, onCsfloat)).toEqual([100, 48]);
});
