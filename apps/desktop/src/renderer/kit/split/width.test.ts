import { expect, test } from 'vitest';
import { clampInspectorWidth, readInspectorWidth } from './width.ts';

test.each([
  [null, 320],
  ['  ', 320],
  ['abc', 320],
  ['279', 320],
  ['1000', 320],
  ['300.6', 301],
])('a stored width of %j reads as %s', (stored, width) => {
  expect(readInspectorWidth(stored)).toBe(width);
});

test.each([
  [500, 700, 280],
  [720, 1100, 620],
  [720, 2000, 720],
  [100, 2000, 280],
])('%s pixels within %s leave the groups their least width: %s', (wanted, room, width) => {
  expect(clampInspectorWidth(wanted, room, 'grouped')).toBe(width);
});
