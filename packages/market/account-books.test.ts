import { expect, test, vi } from 'vitest';
import { ManualClock } from '#engine/kernel/testing/clock.ts';
import { AccountBooks } from './account-books.ts';
import { HOUR_MS } from './clock.ts';
import { bookOf } from './testing.ts';

const bookIn = (currency: number) => ({ ...bookOf(90, [], currency), observedAt: 'noon' });
const inDollars = { ...bookIn(1), name: 'A' };
const own = { ...bookIn(3), name: 'A' };

function openBooks(wallet: number | null = 3, clock = new ManualClock()) {
  const ownBook = vi.fn(async (): Promise<ReturnType<typeof bookIn> | null> => bookIn(3));
  const walletCurrency = vi.fn(async () => wallet);
  const books = new AccountBooks({ ownBook, walletCurrency, clock });
  return {
    clock,
    ownBook,
    walletCurrency,
    read: (name = 'A') => books.read('ada', name, inDollars),
  };
}

test.each([1, null])("with a wallet in currency %s the visitor's book serves", async (wallet) => {
  const { read, ownBook } = openBooks(wallet);
  expect(await read()).toBeNull();
  expect(ownBook).not.toHaveBeenCalled();
});

test('a book serves for ten seconds, and for thirty after a failure', async () => {
  const { read, ownBook, walletCurrency, clock } = openBooks();
  const readAfter = async (ms: number) => {
    await clock.forward(ms);
    return [await read(), ownBook.mock.calls.length];
  };
  expect(await Promise.all([read(), read()])).toEqual([own, own]);
  expect(await readAfter(9999)).toEqual([own, 1]);
  ownBook.mockRejectedValueOnce(new Error('not signed in'));
  expect(await readAfter(1)).toEqual([own, 2]);
  expect(await readAfter(29_999)).toEqual([own, 2]);
  ownBook.mockResolvedValueOnce(null);
  expect(await readAfter(1)).toEqual([null, 3]);
  expect(await readAfter(9999)).toEqual([null, 3]);
  walletCurrency.mockRejectedValue(new Error('no engine'));
  expect(await readAfter(60_000)).toEqual([own, 4]);
});

test('a clock that is set back makes no old price pass for new', async () => {
  const clock = new ManualClock();
  const { read, ownBook } = openBooks(3, clock);
  await read();
  const before = new Date(clock.now().getTime() - HOUR_MS);
  vi.spyOn(clock, 'now').mockReturnValue(before);
  await read();
  expect(ownBook).toHaveBeenCalledTimes(2);
});

test('an account that is answered in another currency than its own is not asked for an hour', async () => {
  const { read, ownBook, clock } = openBooks();
  ownBook.mockResolvedValueOnce(bookIn(1));
  expect(await read()).toBeNull();
  await clock.forward(HOUR_MS - 1);
  expect(await read('B')).toBeNull();
  await clock.forward(1);
  expect(await read()).toEqual(own);
  expect(ownBook).toHaveBeenCalledTimes(2);
});
