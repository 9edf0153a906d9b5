import { expect, test } from 'vitest';
import { openTestRecord, putAccount, putObservation } from '../testing.ts';
import { advanceCheckpoint, checkpoint } from './checkpoints.ts';
import { addEvent, addEventOnce, events } from './events.ts';
import {
  latestCompleteObservation,
  latestCompleteObservationForScope,
  latestObservation,
  latestObservationForScope,
  observation,
  observationsSince,
  previousCompleteObservation,
} from './observations.ts';
import { revisionMarks, touch } from './revisions.ts';

test('the newest read is the one with the highest id, and a failed one is no evidence', () => {
  const record = openTestRecord();
  putAccount(record, 'anna');
  putAccount(record, 'ben');
  const first = putObservation(record, 'anna', 'steam-market');
  const good = putObservation(record, 'anna', 'steam-market', {
    started_at: '2020-01-01T00:00:00.000Z',
  });
  const failed = putObservation(record, 'anna', 'steam-market', { error: 'the page was cut off' });
  const unit = { scope_kind: 'casket', scope_id: '7', complete: 0 };
  const casket = putObservation(record, 'anna', 'gc-casket', unit);
  putObservation(record, 'anna', 'gc-casket', { ...unit, scope_id: '8' });
  putObservation(record, 'ben', 'steam-market');

  expect(latestObservation(record, 'anna', 'steam-market')?.id).toBe(failed);
  expect(latestCompleteObservation(record, 'anna', 'steam-market')?.id).toBe(good);
  expect(previousCompleteObservation(record, 'anna', 'steam-market', good)?.id).toBe(first);
  expect(observation(record, 'ben', first)).toBeUndefined();
  expect(latestObservationForScope(record, 'anna', 'account', null)?.id).toBe(failed);
  expect(latestObservationForScope(record, 'anna', 'account', null, 'gc-casket')).toBeUndefined();
  expect(latestObservationForScope(record, 'anna', 'casket', '7', 'gc-casket')?.id).toBe(casket);
  expect(latestCompleteObservationForScope(record, 'anna', 'casket', '7')).toBeUndefined();
  // A read that began at the very instant is not after it.
  expect(observationsSince(record, 'anna', 'steam-market', '2020-01-01T00:00:00.000Z')).toEqual({
    count: 2,
    first: record.now(),
  });
});

test('a revision moves with its rows, and a checkpoint beside it keeps it', () => {
  const record = openTestRecord();
  putAccount(record);
  const walked = { accountId: 'anna', surface: 'steam-market-history', now: record.now() };
  advanceCheckpoint(record, {
    ...walked,
    cursor: { page: 2 },
    coveredThrough: null,
    observationId: null,
  });
  touch(record, 'anna', 'item');
  touch(record, 'anna', 'item');
  expect(revisionMarks(record, ['anna', 'ben'])).toEqual([
    { account_id: 'anna', surface: 'item', revision: 2 },
  ]);
  expect(checkpoint(record, 'anna', 'item')).toBeUndefined();
  expect(checkpoint(record, 'anna', 'steam-market-history')?.cursor_json).toBe('{"page":2}');
});

test('a fact told once is written once', () => {
  const record = openTestRecord();
  putAccount(record);
  for (const at of ['b', 'a']) addEventOnce(record, 'anna', 'seen', { offer: 1 }, at);
  addEvent(record, 'anna', 'seen', { offer: 1 }, 'a');
  addEventOnce(record, 'anna', 'seen', { offer: 2 }, 'c');
  expect(events(record, 'anna').map((event) => event.at)).toEqual(['a', 'b', 'c']);
  expect(revisionMarks(record, ['anna'])[0]?.revision).toBe(3);
});
