import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { holdings, tradersDesk } from '../testing/fixtures.ts';
import { StandIn } from '../testing/stand-in.ts';
import { ValuationReader } from './use-valuation.ts';

let shell: StandIn;
let reader: ValuationReader;

beforeEach(() => {
  vi.useFakeTimers();
  shell = new StandIn(tradersDesk());
  vi.stubGlobal('window', { trading: shell });
  reader = new ValuationReader();
});

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);
const asked = () => shell.sent('portfolio.valuation').map(({ accountIds }) => accountIds.join());
const shown = () => reader.store.read().valuation?.accounts.map(({ accountId }) => accountId);

/** The accounts hold something else from now on. */
function hold(itemsRevision: string): void {
  const observedAt = new Date().toISOString();
  shell.answer({
    'portfolio.read': ({ accountIds }) =>
      accountIds.map((id) =>
        holdings(id, { itemsRevision, inventory: { observedAt, settled: true } }),
      ),
  });
}

test.each([
  ['north_desk', 'steam-wallet', 'news', 2],
  ['north_desk', 'steam-trade-offers', 'news', 2],
  ['north_desk', 'gc-inventory', 'nothing new', 1],
  ['market', 'anything', 'nothing new', 2],
  ['north_desk', 'steam-persona', 'news', 1],
  ['pier_nine', 'steam-wallet', 'news', 1],
])(
  'ten notices of %s about %s with %s make %i reads in all',
  async (accountId, surface, news, reads) => {
    hold('1');
    reader.follow(['north_desk']);
    for (let notice = 0; notice < 10; notice += 1) {
      await pass(100);
      hold(news === 'news' ? '2' : '1');
      shell.notify(accountId, surface);
    }
    await pass(399);
    expect(asked()).toHaveLength(1);
    await pass(1);
    expect(asked()).toHaveLength(reads);
    await pass(60_000);
    expect(asked()).toHaveLength(reads);
  },
);

test('what is asked during a read makes one more, for the accounts of that moment', async () => {
  shell.delay('portfolio.valuation', 1000);
  const stop = reader.follow(['north_desk']);
  reader.store.read().refresh();
  stop();
  const leave = reader.follow(['pier_nine']);
  await pass(1500);
  shell.notify('market', 'market');
  reader.store.read().refresh();
  leave();
  await pass(5000);
  expect(asked()).toEqual(['north_desk', 'pier_nine']);
});

test('a failed read leaves the last answer, unless that was of other accounts', async () => {
  const stop = reader.follow(['north_desk']);
  await pass(0);
  shell.fail('portfolio.valuation', 'The record is busy.', 2);
  reader.store.read().refresh();
  await pass(0);
  expect(reader.store.read().error).toBe('The portfolio could not be valued: The record is busy.');
  expect(shown()).toEqual(['north_desk']);

  stop();
  reader.follow(['north_desk', 'pier_nine']);
  await pass(0);
  expect(shown()).toBeUndefined();
  shell.notify('pier_nine', 'gc-inventory');
  await pass(400);
  expect(shown()).toEqual(['north_desk', 'pier_nine']);
  expect(reader.store.read()).toMatchObject({ error: null, loading: false });
});
