import { expect, test } from 'vitest';
import { holding } from '../testing.ts';
import { describeRename, unitFill } from '../units.ts';
import { factsOf } from './facts.tsx';
import { breakdown } from './inspector.tsx';
import { wearFacts } from './item.tsx';

const now = Date.parse('2026-03-02T12:00:00.000Z');

test('several items are told by where they are and what holds them', () => {
  const rows = [
    holding({ steamListed: 1 }),
    holding({ tradableAfter: '2026-03-05T12:00:00.000Z' }),
    holding({ location: 'CASKET' }),
  ];
  expect(breakdown(rows, now)).toBe('2 in inventory, 1 in storage, 1 listed, 1 locked');
  expect(breakdown([holding()], now)).toBe('1 in inventory');
});

test('a float is placed within its skin where the skin has a range', () => {
  expect(wearFacts(holding({ paintWear: 0.07, minFloat: 0, maxFloat: 0.14 }))).toEqual([
    'Minimal Wear',
    'Float 0.07000',
    "Norm float 0.50000, its place in this skin's own range of 0 to 0.14",
    'Pattern 661',
  ]);
  expect(wearFacts(holding({ maxFloat: null, paintSeed: null }))).toHaveLength(2);
});

test('facts that an item does not have are left out, with their group', () => {
  const plain = { paintWear: null, paintSeed: null, assetId: null, marketHashName: null };
  const titles = (row: ReturnType<typeof holding>) =>
    factsOf(row, [], []).map(({ title }) => title);
  expect(titles(holding())).toEqual(['Item', 'Ownership', 'Game data']);
  expect(titles(holding(plain))).toEqual(['Ownership', 'Game data']);
  const quality = factsOf(holding({ quality: 9 }), [], []).at(-1)?.facts[2];
  expect(quality).toMatchObject({ value: 'StatTrak™ (9)', mono: false });
});

test.each([
  [-1, 0, 1000, false],
  [998, 998, 2, false],
  [1200, 1200, 0, true],
])('a storage unit with %s items has %s slots used and %s free', (count, used, free, full) => {
  expect(unitFill(count)).toMatchObject({ used, free, full });
});

test('a new name counts once Steam shows it', () => {
  const answer = { actionId: 'a', outcome: 'SUBMITTED' as const, state: 'DONE', label: 'Knives' };
  expect(describeRename(answer, 'Knives')).toMatchObject({ tone: 'positive' });
  expect(describeRename({ ...answer, state: 'AWAITING_OBSERVATION' }, 'Knives').text).toBe(
    'Asked for “Knives”; waiting for Steam to show it',
  );
  const refused = { ...answer, state: 'FAILED', outcome: 'DEFINITIVELY_REJECTED' as const };
  expect(describeRename(refused, 'Knives')).toMatchObject({ tone: 'warn' });
});
