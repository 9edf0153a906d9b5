import { beforeEach, expect, test } from 'vitest';
import { insertCommand, setCommandState } from '#engine/db/work/commands.ts';
import { draft, draftCounts, insertDraft, insertDraftMembers } from '#engine/db/work/drafts.ts';
import { recoverInterruptedActions } from '#engine/db/work/recovery.ts';
import { insertStep, setStepState } from '#engine/db/work/steps.ts';
import { openTestRecord, putAccount, putObservation, rowsOf, type TestRecord } from '../testing.ts';
import { dailyUpkeep } from './daily.ts';

const HOUR = 3_600_000;

let record: TestRecord;

beforeEach(() => {
  record = openTestRecord();
  putAccount(record);
});

/** Answers in how many pieces it was done. */
const tidy = () => [...dailyUpkeep(record, 'anna', record.now())].length;

function select(token: string): void {
  insertDraft(record, token, ['anna'], undefined, record.now(), false);
  const members = Array.from({ length: 2500 }, (_, item) => ({
    accountId: 'anna',
    localId: `item-${item}`,
    quantity: 1,
  }));
  insertDraftMembers(record, token, members);
}

test('a selection goes after a day, in pieces, once no command is made from it any more', () => {
  select('plain');
  select('used');
  const use = { correlation_id: 'c', kind: 'STORE', reject_reason: null, created_at: record.now() };
  insertCommand(record, { ...use, id: 'store', state: 'RUNNING', manifest_token: 'used' });
  const hop = { commandId: 'store', accountId: 'anna', ordinal: 0, now: record.now() };
  const { id } = insertStep(record, { ...hop, kind: 'STORE' });
  record.clock.forward(23 * HOUR);
  select('new');
  const left = () => ['plain', 'used', 'new'].filter((token) => draft(record, token));
  tidy();
  expect(left()).toHaveLength(3);
  record.clock.forward(24 * HOUR - 1);
  expect([tidy(), left()]).toEqual([0, ['plain', 'used', 'new']]);
  record.clock.forward(1);
  expect([tidy(), left()]).toEqual([3, ['used', 'new']]);

  // A command is complete once all of it was sent, and its proof may still be waited for.
  setCommandState(record, 'store', 'COMPLETE');
  record.clock.forward(24 * HOUR);
  tidy();
  expect(left()).toEqual(['used']);
  setStepState(record, id, 'DONE', record.now());
  record.clock.forward(24 * HOUR);
  tidy();
  expect(rowsOf(record, 'SELECT id FROM command')).toEqual([{ id: 'store' }]);
});

test('a selection that is only half deleted is good for nothing', () => {
  select('old');
  record.clock.forward(25 * HOUR);
  dailyUpkeep(record, 'anna', record.now()).next();
  expect([draftCounts(record, 'old').handles, draft(record, 'old')?.preparing]).toEqual([1500, 1]);
  recoverInterruptedActions(record, record.now());
  expect(draft(record, 'old')).toBeUndefined();
});

test('the last time is known after a restart, and not believed when it lies days ahead', () => {
  const putOldReads = () => {
    const at = '2020-01-01T00:00:00.000Z';
    for (let read = 0; read < 2; read += 1) {
      putObservation(record, 'anna', 'steam-market', { started_at: at, finished_at: at });
    }
  };
  putOldReads();
  expect(tidy()).toBeGreaterThan(0);
  putOldReads();
  expect(tidy()).toBe(0);
  record.clock.forward(-48 * HOUR);
  expect(tidy()).toBeGreaterThan(0);
});
