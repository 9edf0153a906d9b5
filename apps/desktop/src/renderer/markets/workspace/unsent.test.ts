import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Wallets } from './pricing.ts';
import type { StagingAction } from './staging.ts';
import { entry, prices, staged as stagedRows, WALLETS } from './testing.ts';

/** What the engine says when it is asked for a command. */
let readCommand: () => object;

/** What the browser keeps from one window to the next. */
let kept: Map<string, string>;

beforeEach(() => {
  kept = new Map();
  const cache = {
    put: async (path: string, response: Response) => kept.set(path, await response.text()),
    delete: async (path: string) => kept.delete(path),
  };
  vi.stubGlobal('caches', {
    open: async () => cache,
    match: async (path: string) => (kept.has(path) ? new Response(kept.get(path)) : undefined),
  });
  readCommand = () => {
    throw new Error('Unknown command first');
  };
  const invoke = async ({ type }: { type: string }) =>
    type === 'work.open' ? { rows: [] } : readCommand();
  vi.stubGlobal('window', { trading: { invoke } });
});
afterEach(() => vi.unstubAllGlobals());

const SEND: StagingAction[] = [
  { kind: 'price', key: 'a', price: '75', basis: 'receive' },
  { kind: 'hand', keys: ['a'], commandIds: new Map([['a', 'first']]) },
];

/** A window of its own, which knows only what the browser has kept. */
async function openWindow() {
  vi.resetModules();
  const { staged } = await import('./staged.ts');
  const { reduceStaging } = await import('./staging.ts');
  const unsent = await import('./unsent.ts');
  const play = (...actions: StagingAction[]) => {
    for (const action of actions) {
      staged.listing.publish(reduceStaging(staged.listing.read(), action, WALLETS));
    }
  };
  const comeBack = async (wallets: Wallets = WALLETS) => {
    await unsent.returnUnsent(() => wallets);
    return prices(staged.listing.read());
  };
  return { ...unsent, staged, play, comeBack };
}

const ofEva = () => entry('a', { accountId: 'eva' });

/** Closes with a price of Eva's on its way. */
async function leaveOne(): Promise<void> {
  const { play } = await openWindow();
  play({ kind: 'stage', entries: [ofEva()] }, ...SEND);
  await vi.waitFor(() => expect([...kept.values()].join()).toContain('"75"'));
}

test.each([
  ['the same', 3, ['75']],
  ['another', 1, ['']],
])(
  'into %s currency of its wallet, %i, a price comes back as %j',
  async (_which, currency, back) => {
    await leaveOne();
    const { comeBack } = await openWindow();
    expect(await comeBack([{ accountId: 'eva', currency }])).toEqual(back);
  },
);

test('a price comes back also from a window of the version before', async () => {
  await leaveOne();
  for (const [path, rows] of kept) kept.set(path, `{"listing":${rows},"reprice":[]}`);
  const { comeBack } = await openWindow();
  expect(await comeBack()).toEqual(['75']);
});

test('what is refused after another engine was chosen does not come back there', async () => {
  const { play, forgetHanded } = await openWindow();
  play({ kind: 'stage', entries: [ofEva()] }, ...SEND);
  await forgetHanded();
  play({ kind: 'refuse', keys: ['a'], reason: 'The engine has gone.' });
  const next = await openWindow();
  expect(await next.comeBack()).toEqual([]);
});

test('a price that was taken at once leaves no earlier one to come back', async () => {
  await leaveOne();
  const { play, comeBack } = await openWindow();
  play({ kind: 'stage', entries: [ofEva()] }, ...SEND, { kind: 'accept', keys: ['a'] });
  expect(await comeBack()).toEqual([]);
});

test('a price that was sent is kept also once the rest of the workspace is dropped', async () => {
  const { play } = await openWindow();
  play({ kind: 'stage', entries: [entry('a'), entry('b')] }, ...SEND, { kind: 'close' });
  const { comeBack } = await openWindow();
  expect(await comeBack()).toEqual(['75']);
});

test('what comes back unfolds no dock over the one that is typed in', async () => {
  await leaveOne();
  const { staged, play, comeBack } = await openWindow();
  play({ kind: 'stage', entries: [entry('b')] }, { kind: 'accept', keys: ['b'] });
  staged.reprice.publish(stagedRows([entry('c')]));
  expect(await comeBack()).toEqual(['75']);
  expect(staged.listing.read().open).toBe(false);
});

test('a price that was set long ago does not come back because the engine failed once', async () => {
  await leaveOne();
  const { comeBack } = await openWindow();
  readCommand = () => {
    readCommand = () => ({ state: 'COMPLETE' });
    throw new Error('The engine has stopped.');
  };
  expect(await comeBack()).toEqual([]);
});
