import { beforeEach, expect, test } from 'vitest';
import { openTestRecord, putAccount, putItem, type TestRecord } from '../testing.ts';
import { command, commandMembers, insertCommandMember, setCommandState } from './commands.ts';
import {
  draft,
  draftCounts,
  draftMembers,
  excludeDraftMembers,
  insertDraft,
  insertDraftMembers,
} from './drafts.ts';
import { putAction, putChain } from './testing.ts';

let record: TestRecord;

beforeEach(() => {
  record = openTestRecord();
  putAccount(record);
  putAccount(record, 'ben');
  insertDraft(record, 'd1', ['anna', 'ben'], undefined, record.now(), false);
});

test('a draft tells its members as they were captured, and how many units they stand for', () => {
  const cases = {
    accountId: 'anna',
    localId: 'cases',
    quantity: 20,
    location: 'CASKET',
    casketId: 'unit',
  } as const;
  insertDraft(record, 'd2', ['anna'], { location: 'CASKET' }, record.now(), true);
  insertDraftMembers(record, 'd2', [cases, { accountId: 'ben', localId: 'awp', quantity: 1 }]);
  expect(draftCounts(record, 'd2')).toEqual({ handles: 2, quantity: 21 });
  expect(draftMembers(record, 'd2')[0]).toEqual({ ...cases, memberId: 'cases' });
  expect(draft(record, 'd2')).toMatchObject({ kind: 'SELECTION', preparing: 1, revision: 1 });
});

test('members are read page by page, account by account', () => {
  insertDraftMembers(record, 'd1', [
    { accountId: 'ben', localId: 'a', quantity: 1 },
    { accountId: 'anna', localId: 'c', quantity: 1 },
    { accountId: 'anna', localId: 'b', quantity: 1 },
    { accountId: 'ben', stackKey: 'stack', quantity: 4 },
    { accountId: 'ben', quantity: 1 },
  ]);
  const page = (after: [string, string], limit: number) =>
    draftMembers(record, 'd1', { after, limit }).map((member) => member.memberId);
  expect(page(['', ''], 2)).toEqual(['b', 'c']);
  expect(page(['anna', 'b'], 2)).toEqual(['c', expect.any(String)]);
  expect(draftMembers(record, 'd1')).toHaveLength(5);
});

test('taking members out makes the revision that a window has shown outdated', () => {
  insertDraftMembers(record, 'd1', [{ accountId: 'anna', localId: 'ak', quantity: 1 }]);
  const exclude = () =>
    excludeDraftMembers(record, 'd1', [
      { accountId: 'anna', memberId: 'ak' },
      { accountId: 'anna', memberId: 'unknown' },
    ]);
  exclude();
  expect(draftCounts(record, 'd1')).toEqual({ handles: 0, quantity: 0 });
  expect(draft(record, 'd1')?.revision).toBe(2);
  exclude();
  expect(draft(record, 'd1')?.revision).toBe(3);
});

test('a member names the latest action made for it', () => {
  putItem(record, 'anna', 'ak');
  const chain = putChain(record, 'c1', 'ak', ['RETRIEVE', 'STORE', 'LIST']);
  expect(draft(record, 'c1')).toBeUndefined();
  for (const localId of ['ak', 'awp']) {
    insertCommandMember(record, {
      command_id: 'c1',
      account_id: 'anna',
      local_id: localId,
      stack_key: null,
      quantity: 1,
      destination: null,
      price_receive_cents: 100,
      state: 'QUEUED',
    });
  }
  putAction(record, chain[0], 'RETRIEVE_FROM_CASKET', { resourceKey: 'first' });
  const last = putAction(record, chain[2], 'CREATE_SELL_LISTING', { resourceKey: 'last' });
  expect(commandMembers(record, 'c1').map((member) => member.action_id)).toEqual([last.id, null]);
});

test('a command keeps the reason it was given until there is another', () => {
  setCommandState(record, 'd1', 'REJECTED', 'Selection changed');
  setCommandState(record, 'd1', 'PARTIAL');
  expect(command(record, 'd1')?.reject_reason).toBe('Selection changed');
  setCommandState(record, 'd1', 'PARTIAL', 'Unknown item');
  expect(command(record, 'd1')?.reject_reason).toBe('Unknown item');
});
