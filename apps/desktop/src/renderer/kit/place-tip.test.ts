/*
 * Checks where `placeTip` puts a bubble in a window 1000 wide: above its trigger, below it, and
 * kept 8 from either side.
 */
import { expect, test } from 'vitest';
import { placeTip } from './place-tip.ts';

const bubble = { width: 200, height: 50 };

test.each([
  ['above and centred', { left: 500, top: 300 }, 0, { left: 410, top: 242, below: false }],
  ['higher by its rise', { left: 500, top: 300 }, 25, { left: 410, top: 217, below: false }],
  ['below, near the top', { left: 500, top: 60 }, 0, { left: 410, top: 88, below: true }],
  ['inside the left edge', { left: 0, top: 300 }, 0, { left: 8, top: 242, below: false }],
  ['inside the right edge', { left: 980, top: 300 }, 0, { left: 792, top: 242, below: false }],
])('a tip stands %s', (_where, corner, rise, place) => {
  // The first case gives left 500 + 10 - 100 = 410 and top 300 - 50 - 8 = 242.
  const trigger = { ...corner, width: 20, bottom: corner.top + 20 };
  expect(placeTip(trigger, bubble, 1000, rise)).toEqual(place);
});
