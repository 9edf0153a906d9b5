import { afterEach, expect, test, vi } from 'vitest';
import { recentItems, rememberItem } from './recent-items.ts';

function storageHolding(text: string | null): void {
  let stored = text;
  vi.stubGlobal('localStorage', {
    getItem: () => stored,
    setItem: (_key: string, value: string) => {
      stored = value;
    },
  });
}

afterEach(() => vi.unstubAllGlobals());

test('the last eight skins are remembered, each once and under its latest name', () => {
  storageHolding(null);
  for (const skin of 'ABCDEFGHI') rememberItem({ name: `${skin} (Minimal Wear)`, imageUrl: null });
  rememberItem({ name: 'D (Field-Tested)', imageUrl: 'picture' });
  expect(
    recentItems()
      .map(({ name }) => name[0])
      .join(''),
  ).toBe('DIHGFECB');
  expect(recentItems()[0]).toEqual({ name: 'D (Field-Tested)', imageUrl: 'picture' });
});

test.each([
  ['[{', []],
  ['{"name":"A"}', []],
  ['[null, "A", {"name":7}, {"name":"B","imageUrl":7}]', [{ name: 'B', imageUrl: null }]],
])('of the stored text %s only what names an item is kept', (text, items) => {
  storageHolding(text);
  expect(recentItems()).toEqual(items);
});
