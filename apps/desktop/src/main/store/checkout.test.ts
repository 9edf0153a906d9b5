/*
 * Drives the checkout queue with a fake platform whose private windows are plain records, so that
 * a test can play Steam's page by calling `onPost` and `onPostAnswered` itself. What the queue
 * opens lands in `windows` in order, and `leave` ends a window as a person closing it would. Time
 * is faked, so the settling delay and the timeout are reached by moving the clock.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { PrivateWindowOptions } from '#platform/private-window.ts';
import { checkoutQueue } from './checkout.ts';

const PAGE = 'https://checkout.steampowered.com/checkout/approvetxn/5';

type Shown = PrivateWindowOptions & { isOpen: boolean; leave(): void };
let windows: Shown[];
let queue: ReturnType<typeof checkoutQueue>;

beforeEach(() => {
  vi.useFakeTimers();
  windows = [];
  queue = checkoutQueue({
    async openPrivateWindow(options) {
      const shown = { ...options, isOpen: true, leave() {} };
      windows.push(shown);
      // The executor runs at once and puts the promise's resolver in the place of the empty
      // `leave`, on the same record that the test holds.
      const ended = new Promise<void>((leave) => Object.assign(shown, { leave }));
      return { ended, close: async () => void Object.assign(shown, { isOpen: false }) };
    },
  });
});
afterEach(() => vi.useRealTimers());

const ask = (url = PAGE, cookies: string[] = []) =>
  queue({ accountId: 'anna', txnId: '5', url, cookies, timeoutMs: 60_000 });

async function shown(index = 0): Promise<Shown> {
  // Moving the clock by nothing still lets pending promise steps run, and the queue opens its
  // window in one of those.
  await vi.advanceTimersByTimeAsync(0);
  return windows[index] ?? expect.unreachable();
}

test.each([
  [PAGE, 'approved=1&transaction_id=9', 1500, { kind: 'approved', transactionId: '9' }],
  [PAGE, 'approved=1', 1500, { kind: 'approved', transactionId: null }],
  ['https://store.steampowered.com/checkout/x', 'approved=0', 1500, { kind: 'declined' }],
  [PAGE, 'language=english', 60_000, { kind: 'timeout' }],
  ['https://store.steampowered.com/cart/', 'approved=1', 60_000, { kind: 'timeout' }],
])('a post to %s of %s closes the window after %i ms', async (url, form, afterMs, outcome) => {
  const answer = ask();
  const window = await shown();
  window.onPost(url, form);
  window.onPostAnswered(url);
  // One millisecond before the expected end the window must still be open, so an end that comes
  // too early fails as well.
  await vi.advanceTimersByTimeAsync(afterMs - 1);
  expect(window.isOpen).toBe(true);
  await vi.advanceTimersByTimeAsync(1);
  expect([await answer, window.isOpen]).toEqual([outcome, false]);
});

test('checkouts take turns, and a closed window answers what was decided in it', async () => {
  const answers = [ask(), ask()];
  const first = await shown();
  first.onPost(PAGE, 'approved=1&transaction_id=9');
  // A later post that decides nothing must leave the earlier approval standing.
  first.onPost(PAGE, 'language=english');
  expect(windows).toHaveLength(1);
  first.leave();
  (await shown(1)).leave();
  expect((await Promise.all(answers)).map(({ kind }) => kind)).toEqual(['approved', 'closed']);
});

test.each([
  'http://steamcommunity.com/',
  'https://notsteampowered.com/',
  'https://steampowered.com@elsewhere.example/',
  '',
])('"%s" opens no window, and does not stop the next checkout', async (url) => {
  await expect(ask(url)).rejects.toThrow('The checkout URL is not a Steam page');
  // Only the first text yields a cookie, cut at its first equals sign. It is set for four hosts,
  // hence four equal pairs.
  void ask(PAGE, ['login = a=b ; Path=/', '=nameless', 'flag']);
  const { cookies, mayVisit } = await shown();
  expect(cookies.map(({ name, value }) => [name, value])).toEqual(Array(4).fill(['login', 'a=b']));
  expect(mayVisit(url)).toBe(false);
});
