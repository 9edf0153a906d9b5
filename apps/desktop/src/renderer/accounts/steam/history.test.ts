import { expect, test } from 'vitest';
import { formatClock } from '../../lib/time/format.ts';
import { historyState } from './history.ts';

const read = {
  observedAt: new Date(Date.now() - 125 * 60_000).toISOString(),
  remaining: 0,
  stopped: null,
};
const held = { state: 'held', until: '2026-03-01T10:05:00Z', reason: 'HTTP 429' } as const;

test.each<[...Parameters<typeof historyState>, object]>([
  [undefined, held, { kind: 'unread', text: 'not read yet' }],
  [{ ...read, observedAt: null }, undefined, { kind: 'unread' }],
  [
    { ...read, stopped: 'loop' },
    held,
    {
      text: `paused until ${formatClock(held.until)}`,
      detail: 'Steam answered: HTTP 429. Reading carries on by itself.',
    },
  ],
  [
    { ...read, stopped: 'loop' },
    { state: 'held' },
    { text: 'stopped before the end', tone: 'warn' },
  ],
  [{ ...read, remaining: null }, undefined, { kind: 'reading' }],
  [{ ...read, remaining: 1 }, { ...held, state: 'due' }, { text: 'reading older pages' }],
  [read, undefined, { text: 'complete, 2h ago', tone: 'positive' }],
])('a history: case %#', (row, scope, state) => {
  expect(historyState(row, scope)).toMatchObject(state);
});
