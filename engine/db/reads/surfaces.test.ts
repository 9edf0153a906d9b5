import { expect, test } from 'vitest';
import { noon, openTestRecord, putAccount, putObservation } from '../testing.ts';
import { readBudgetVerdict } from './budgets.ts';
import { freshnessOf, latestOfRef, type SurfaceRef, scopeKey } from './surfaces.ts';

const walk = (time: string, rest = {}) => ({
  complete: 1 as const,
  error: null,
  started_at: `2026-03-02T${time}Z`,
  ...rest,
});

test.each([
  ['never', 'gc-inventory', undefined, 'NEVER'],
  ['five minutes ago', 'gc-inventory', walk('11:55:00.000'), 'FRESH'],
  ['a millisecond earlier', 'gc-inventory', walk('11:54:59.999'), 'STALE'],
  ['in the future', 'gc-inventory', walk('12:00:00.001'), 'STALE'],
  ['at no time', 'gc-inventory', walk('noon'), 'STALE'],
  ['in part', 'gc-inventory', walk('11:59:00.000', { complete: 0 }), 'INCOMPLETE'],
  ['with an error', 'gc-inventory', walk('11:59:00.000', { error: 'cut off' }), 'INCOMPLETE'],
  ['off the table', 'steam-trade-link', walk('11:59:00.000'), 'INCOMPLETE'],
])('a surface read %s: %s is %s', (_read, surface, observation, freshness) => {
  expect(freshnessOf(observation, surface, noon)).toBe(freshness);
});

test('a storage unit has reads of its own', () => {
  const record = openTestRecord();
  putAccount(record);
  const seven = putObservation(record, 'anna', 'gc-casket', {
    scope_kind: 'casket',
    scope_id: '7',
  });
  putObservation(record, 'anna', 'gc-casket', { scope_kind: 'casket', scope_id: '8' });
  putObservation(record, 'anna', 'gc-casket');
  const ref: SurfaceRef = { surface: 'gc-casket', scope: { kind: 'casket', id: '7' } };
  expect(latestOfRef(record, 'anna', ref)?.id).toBe(seven);
  expect(scopeKey(ref)).toBe('gc-casket:7');
  expect(scopeKey({ surface: 'steam-market', scope: { kind: 'account' } })).toBe('steam-market');
});

test('the daily ration goes to the desk first, then to a person, then to nobody', () => {
  const record = openTestRecord();
  putAccount(record);
  const nowMs = Date.parse(noon);
  const hourMs = 3_600_000;
  const verdict = () => readBudgetVerdict(record, 'anna', 'csfloat-inventory', nowMs);
  const read = (agoMs: number) =>
    putObservation(record, 'anna', 'csfloat-inventory', {
      started_at: new Date(nowMs - agoMs).toISOString(),
      complete: 0,
      error: 'a failed read counts too',
    });
  expect(verdict()).toEqual({ kind: 'open' });
  read(24 * hourMs);
  read(-hourMs);
  expect(verdict(), 'the clock was set back').toEqual({ kind: 'open' });
  read(10 * 60_000);
  expect(verdict()).toEqual({ kind: 'person-only', untilMs: nowMs + 5 * 60_000, reason: null });
  for (let reads = 2; reads < 96; reads += 1) read(2 * hourMs);
  const untilMs = nowMs + 22 * hourMs;
  const reason = 'automatic share of the daily read limit spent';
  expect(verdict()).toEqual({ kind: 'person-only', untilMs, reason });
  for (let reads = 96; reads < 110; reads += 1) read(hourMs);
  expect(verdict()).toEqual({ kind: 'spent', untilMs, reason: 'daily read limit spent' });
  expect(readBudgetVerdict(record, 'anna', 'steam-market', nowMs)).toEqual({ kind: 'open' });
});
