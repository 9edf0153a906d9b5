import { renderToStaticMarkup } from 'react-dom/server';
import { afterEach, expect, test, vi } from 'vitest';
import { bookQuote } from '../../testing/listings.ts';
import { StandIn } from '../../testing/stand-in.ts';
import { OrderBookLine } from './market.tsx';
import { bookKey, watchBooks } from './order-books.ts';

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test.each([
  [true, 5000],
  [false, 60_000],
])('live %s, a book is read again %i ms after each answer or failure', async (live, waitMs) => {
  vi.useFakeTimers();
  const shell = new StandIn({ 'item.watch': () => bookQuote([], 100) });
  vi.stubGlobal('window', { trading: shell });
  shell.fail('item.watch', 'No answer.', 1);
  shell.delay('item.watch', 70_000);
  const heard = vi.fn();
  const stop = watchBooks([bookKey('anna', 'AK')], live, heard);
  await vi.advanceTimersByTimeAsync(waitMs - 1);
  expect(shell.commands).toEqual([{ type: 'item.watch', name: 'AK', accountId: 'anna' }]);
  await vi.advanceTimersByTimeAsync(1 + 70_000);
  expect([shell.commands.length, heard.mock.calls.length]).toEqual([2, 1]);
  // The third read is out when the watch stops.
  await vi.advanceTimersByTimeAsync(waitMs);
  stop();
  await vi.advanceTimersByTimeAsync(1_000_000);
  expect([shell.commands.length, heard.mock.calls.length]).toEqual([3, 1]);
});

function aged(minutes: number) {
  const quote = bookQuote([[998, 1]], 1001);
  const observedAt = new Date(Date.now() - minutes * 60_000).toISOString();
  return { ...quote, book: quote.book && { ...quote.book, observedAt } };
}

test.each([
  [aged(14), 1, 'Bid$9.98Mid$10.00Ask$10.01USD', 0],
  [aged(16), 1, 'Bid$9.98Mid$10.00Ask$10.0116m ago · USD', 3],
  [bookQuote([[998, 1]], 1001), 1, 'Bid$9.98Mid$10.00Ask$10.01USD', 0],
  [bookQuote([[998, 1]], null), 1, 'Bid$9.98Mid—Ask—USD', 2],
  [bookQuote([[998, 1]], 1001), 3, 'Bid$9.98Mid$10.00Ask$10.01USD', 3],
])(
  'a figure prices only a row of its own currency, and while it is fresh, or tells its age, case %#',
  (quote, currency, text, disabled) => {
    const html = renderToStaticMarkup(
      <OrderBookLine quote={quote} currency={currency} onPick={() => {}} />,
    );
    expect(html.replace(/<[^>]*>/g, '')).toBe(text);
    expect(html.split(' disabled=').length - 1).toBe(disabled);
  },
);

test('no figure prices a phase, since the book tells none apart', () => {
  const html = renderToStaticMarkup(
    <OrderBookLine
      quote={bookQuote([[998, 1]], 1001)}
      currency={1}
      phase="Ruby"
      onPick={() => {}}
    />,
  );
  expect(html.replace(/<[^>]*>/g, '')).toBe('Bid$9.98Mid$10.00Ask$10.01any phase · USD');
  expect(html.split(' disabled=').length - 1).toBe(3);
});
