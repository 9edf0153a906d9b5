/*
 * Exercises how CSFloat's buy-order filters are read, worded for a person, checked, compared and
 * put back into wire form. Reported properties go in under CSFloat's own snake_case keys, while
 * filter sets to send or compare are made by overriding single fields of one unfiltered base set.
 * Most cases are rows of a table that run through the same assertions. They are plain values
 * without shared state, so their order does not matter.
 */
import { expect, test } from 'vitest';
import type { CsfloatConstraints } from '#shared/venues/csfloat.ts';
import {
  constraintFilters,
  constraintsEqual,
  constraintsSummary,
  constraintsWire,
  preservableConstraints,
  readConstraints,
  validateConstraints,
} from './constraints.ts';

const free: CsfloatConstraints = {
  minFloat: null,
  maxFloat: null,
  paintSeeds: null,
  minKeychainPattern: null,
  maxKeychainPattern: null,
  appliedStickers: null,
  appliedKeychains: null,
};

// A row holds the reported properties, the expected summary line and the expected filter list. The
// two outputs treat a lowest float of 0 differently: it keeps nothing out, so the summary is null,
// yet the filter list still names it.
test.each([
  ['nothing reported', null, 'constraints not reported', null],
  ['no filter', {}, null, []],
  [
    'a float range',
    { min_float: 0, max_float: 0.07 },
    'float 0–0.07',
    [{ kind: 'float', min: 0, max: 0.07 }],
  ],
  ['a lowest float of 0', { min_float: 0 }, null, [{ kind: 'float', min: 0, max: null }]],
  ['one seed', { paint_seeds: [661] }, 'seed 661', [{ kind: 'pattern', seeds: [661] }]],
  [
    'accessories',
    {
      paint_seeds: [1, 2],
      applied_stickers: [{ sId: 3, slot: 1 }],
      applied_keychains: [{ sId: 8 }, { sId: 9 }],
      min_keychain_pattern: 5,
    },
    'seeds 1, 2 · 1 sticker · 2 keychains · keychain pattern 5–∞',
    [
      { kind: 'pattern', seeds: [1, 2] },
      { kind: 'stickers', stickers: [{ stickerId: 3, slot: 1 }] },
      { kind: 'charms', charms: [{ charmId: 8 }, { charmId: 9 }] },
      { kind: 'charm-pattern', min: 5, max: null },
    ],
  ],
  [
    'a float sent as text and a key nobody knows',
    { min_float: '0.1', extra: 'x'.repeat(80), max_float: 0.2 },
    'float 0–0.2 · also extra, min_float',
    [
      { kind: 'float', min: null, max: 0.2 },
      { kind: 'unrecognised', key: 'min_float', value: '0.1' },
      { kind: 'unrecognised', key: 'extra', value: `${'x'.repeat(57)}…` },
    ],
  ],
])('%s is told to a person', (_what, properties, summary, filters) => {
  expect(constraintsSummary(properties)).toBe(summary);
  expect(constraintFilters(properties)).toEqual(filters);
});

test('an edit carries along only filters that were read whole', () => {
  const reported = { max_float: 0.07, applied_stickers: [{ sId: 3, slot: 1 }] };
  const kept = preservableConstraints(reported);
  expect(kept).toEqual({ ...free, maxFloat: 0.07, appliedStickers: [{ sId: 3, slot: 1 }] });
  // Back in wire form, the kept set has to equal what was reported, slot included; otherwise an
  // edit would change filters nobody touched.
  expect(kept && constraintsWire(kept)).toEqual(reported);
  expect(readConstraints({ ...reported, extra: 1 })).toEqual({
    kind: 'unknown',
    unknownKeys: ['extra'],
  });
  expect(preservableConstraints(null)).toBeNull();
});

test('a filter set is brought into the form an order is sent with', () => {
  // The repeated seed collapses, and the sticker keeps its id but loses its slot.
  const sent = { ...free, paintSeeds: [5, 5, 7], appliedStickers: [{ sId: 3, slot: 1 }] };
  expect(validateConstraints(sent)).toEqual({
    ...free,
    paintSeeds: [5, 7],
    appliedStickers: [{ sId: 3 }],
  });
  expect(validateConstraints({ ...free, paintSeeds: [], appliedKeychains: [] })).toEqual(free);
});

// The 101 seeds run from 0 to 100, so each is valid by itself and only their number breaks the
// limit.
test.each([
  [{ minFloat: 1.1 }, 'The lowest float must be between 0 and 1'],
  [{ minFloat: 0.2, maxFloat: 0.1 }, 'The lowest float is above the highest'],
  [{ maxKeychainPattern: 1.5 }, 'The highest charm pattern must be a whole number'],
  [
    { minKeychainPattern: 2, maxKeychainPattern: 1 },
    'The lowest charm pattern is above the highest',
  ],
  [{ paintSeeds: [1001] }, 'Patterns must be whole numbers from 0 to 1000'],
  [
    { paintSeeds: Array.from({ length: 101 }, (_, seed) => seed) },
    'An order can name at most 100 patterns here',
  ],
  [{ appliedKeychains: [{ slot: 1 }] }, 'Every charm needs its definition id'],
])('%o is refused', (part, sentence) => {
  expect(() => validateConstraints({ ...free, ...part })).toThrow(sentence);
});

// Seeds compare as a set, so order and repeats do not count. Stickers compare by id with repeats
// counted, which is why one sticker differs from the same one twice.
test.each([
  ['floats a hair apart', { minFloat: 0.1 }, { minFloat: 0.1000000001 }, true],
  ['floats that differ', { minFloat: 0.1 }, { minFloat: 0.1001 }, false],
  ['a float and none', { minFloat: 0 }, {}, false],
  ['seeds in another order', { paintSeeds: [10, 9, 9] }, { paintSeeds: [9, 10] }, true],
  [
    'a sticker whose slot only one side names',
    { appliedStickers: [{ sId: 3 }] },
    { appliedStickers: [{ sId: 3, slot: 1 }] },
    true,
  ],
  [
    'one sticker and the same sticker twice',
    { appliedStickers: [{ sId: 3 }] },
    { appliedStickers: [{ sId: 3 }, { sId: 3 }] },
    false,
  ],
])('filter sets with %s are compared', (_what, a, b, equal) => {
  expect(constraintsEqual({ ...free, ...a }, { ...free, ...b })).toBe(equal);
});
