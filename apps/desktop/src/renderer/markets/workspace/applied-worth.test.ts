import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { accessories } from '../../testing/item-fixtures.ts';
import { bookQuote } from '../../testing/listings.ts';
import { StandIn } from '../../testing/stand-in.ts';
import {
  APPLIED_IS_DEARER,
  APPLIED_UNKNOWN,
  appliedDoubt,
  followPrices,
  type SteamPrices,
} from './applied-worth.ts';
import { entry, staged } from './testing.ts';

afterEach(() => void vi.unstubAllGlobals());

/** An item with these stickers, none of which the hourly prices know. */
function crafted(key: string, ...names: string[]) {
  const [sticker] = accessories;
  if (!sticker) throw new Error('The fixtures have a sticker.');
  const applied = names.map((name) => ({
    ...sticker,
    name,
    marketHashName: name,
    referencePrice: null,
  }));
  return entry(key, { marketHashName: 'Skin', accessories: applied });
}

test('each name is read once, and none for an item that is known to be crafted', async () => {
  const { book } = bookQuote([], 3000);
  const asks: Record<string, number> = { Skin: 3000, Titan: 160_000, Paper: 3 };
  const status = (name: string) => ({
    name,
    kind: 'absent' as const,
    lastAttempt: '',
    attempts: 1,
    notBefore: null,
    detail: null,
  });
  const quoteOf = (name: string) => {
    const lowestAskCents = asks[name];
    return lowestAskCents && book
      ? { book: { ...book, name, lowestAskCents }, status: null }
      : { book: null, status: name === 'Gone' ? status(name) : null };
  };
  const converted = { bid: null, mid: null, ask: null };
  const shell = new StandIn({
    // Only the skin was ever read before.
    'item.page': ({ name }) => ({
      ...(name === 'Skin' || name === 'Gone' ? quoteOf(name) : { book: null, status: null }),
      name,
      holdings: [],
      daily: [],
      base: 'USD',
      converted,
    }),
    'item.watch': ({ name }) => ({ ...quoteOf(name), own: false, converted }),
  });
  vi.stubGlobal('window', { trading: shell });
  const { rows } = staged([
    crafted('dear', 'Titan', 'Paper', 'Unread 1', 'Unread 2', 'Unread 3'),
    crafted('plain', 'Paper', 'Paper'),
    crafted('gone', 'Gone', 'Paper'),
  ]);
  const prices: SteamPrices = new Map();
  onTestFinished(followPrices(rows, prices));
  const doubts = () => rows.map((row) => appliedDoubt(row, prices));
  await expect.poll(doubts).toEqual([APPLIED_IS_DEARER, null, APPLIED_UNKNOWN]);
  const asked = shell.sent('item.page').map(({ name }) => name);
  expect(asked).toEqual([...new Set(asked)]);
  expect(asked).not.toContain('Unread 3');
});
