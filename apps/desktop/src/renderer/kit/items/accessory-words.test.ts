import { expect, test } from 'vitest';
import type { Accessory, AppliedValue } from '#shared/answers/accessories.ts';
import { accessories } from '../../testing/item-fixtures.ts';
import { appliedValueLines, describeAccessory } from './accessory-words.ts';

const usd = (cents: number) => ({ native: { cents, currency: 'USD' }, converted: null });

function accessory(changes: Partial<Accessory>): Accessory {
  return { ...accessories[0]!, name: 'Crown', wear: null, referencePrice: null, ...changes };
}

test.each([
  [{}, 'Crown, Not scraped'],
  [{ wear: 0.004 }, 'Crown, 1% scraped'],
  [{ wear: 1.2 }, 'Crown, 100% scraped'],
  [{ family: 'patch', wear: 0.4 }, 'Crown'],
  [{ kind: 'charm-slot', family: 'charm', pattern: 7 }, 'Crown, Pattern 7'],
  [{ kind: 'charm-slot', family: 'charm', name: null, kitId: 12 }, 'Charm 12'],
  [
    {
      name: null,
      kitId: 9,
      family: 'patch',
      referencePrice: { figure: usd(150), basis: 'bid-only' },
    },
    'Sticker or patch 9, Not listed on Steam, bid ≈ $1.50 USD',
  ],
] as [Partial<Accessory>, string][])('an accessory with %o reads "%s"', (changes, words) => {
  expect(describeAccessory(accessory(changes))).toBe(words);
});

test('what accessories add is told share by share', () => {
  const stickers = { reference: usd(1000), added: usd(200), percent: 12.5, count: 4, same: true };
  const value: AppliedValue = { added: usd(200), stickers, charm: null, unpriced: 2 };
  expect(appliedValueLines(value)).toEqual([
    'Stickers (4 same) 12.5% of ≈ $10.00 USD',
    '2 unpriced',
  ]);
  const one = { ...stickers, count: 1, same: false, percent: 33.333 };
  expect(appliedValueLines({ ...value, stickers: one, unpriced: 0 })).toEqual([
    'Sticker 33.33% of ≈ $10.00 USD',
  ]);
});
