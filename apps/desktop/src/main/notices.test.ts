import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ChangeNotification } from '#shared/notices.ts';
import { Notices } from './notices.ts';

beforeEach(() => {
  vi.useFakeTimers({ now: new Date('2026-01-02T03:04:05Z') });
});
afterEach(() => {
  vi.useRealTimers();
});

test('ten market changes within a second make one notice, 1500 ms after the first', () => {
  const sent: ChangeNotification[] = [];
  const notices = new Notices((notice) => sent.push(notice));
  for (let change = 0; change < 10; change += 1) {
    notices.announceMarket();
    vi.advanceTimersByTime(100);
  }
  vi.advanceTimersByTime(499);
  expect(sent).toEqual([]);
  vi.advanceTimersByTime(1);
  const at = '2026-01-02T03:04:06.500Z';
  expect(sent).toEqual([{ kind: 'changed', accountId: 'market', surfaces: ['market'], at }]);

  notices.announceMarket();
  vi.advanceTimersByTime(1500);
  expect(sent).toHaveLength(2);
});
