import { beforeEach, expect, test } from 'vitest';
import { openTestRecord, putAccount, putItem, type TestRecord } from '../testing.ts';
import { command, commandMembers, insertCommandMember, setCommandState } from './commands.ts';
import {
  captureMatchingDraft,
  draft,
  draftCounts,
  draftMembers,
  excludeDraftMembers,
  insertDraft,
  insertDraftMember,
} from './drafts.ts';
import { putAction, putChain } from './testing.ts';

let record: TestRecord;

beforeEach(() => {
  record = openTestRecord();
  putAccount(record);
  putAccount(record, 'ben');
  insertDraft(record, 'd1', ['anna', 'ben'], undefined, record.now(), false);
});

test('a capture takes what is held, or what is held in one place', () => {
  putItem(record, 'anna', 'ak');
  putItem(record, 'anna', 'cases', { quantity: 20, location: 'CASKET', casket_id: 'unit' });
  putItem(record, 'anna', 'sold', { location: 'MISSING' });
  putItem(record, 'ben', 'awp');
  expect(captureMatchingDraft(record, 'd1', ['anna', 'ben'])).toEqual({ handles: 3, quantity: 22 });
  expect(draftCounts(record, 'd1')).toEqual({ handles: 3, quantity: 22 });

  insertDraft(record, 'd2', ['anna'], { location: 'CASKET' }, record.now(), true);
  captureMatchingDraft(record, 'd2', ['anna'], { location: 'CASKET' });
  expect(draftMembers(record, 'd2')).toEqual([
    {
      accountId: 'anna',
      memberId: 'cases',
      localId: 'cases',
      quantity: 20,
      location: 'CASKET',
      casketId: 'unit',
    },
  ]);
  expect(draft(record, 'd2')).toMatchObject({ kind: 'SELECTION', preparing: 1, revision: 1 });
});

test('members are read page by page, account by account', () => {
  for (const [accountId, localId] of [
    ['ben', 'a'],
    ['anna', 'c'],
    ['anna', 'b'],
  ] as const) {
    insertDraftMember(record, 'd1', { accountId, localId, quantity: 1 });
  }
  insertDraftMember(record, 'd1', { accountId: 'ben', stackKey: 'stack', quantity: 4 });
  insertDraftMember(record, 'd1', { accountId: 'ben', quantity: 1 });
  const page = (after: [string, string], limit: number) =>
    draftMembers(record, 'd1', { after, limit }).map((member) => member.memberId);
  expect(page(['', ''], 2)).toEqual(['b', 'c']);
  expect(page(['anna', 'b'], 2)).toEqual(['c', expect.any(String)]);
  expect(draftMembers(record, 'd1')).toHaveLength(5);
});

test('taking members out makes the revision that a window has shown outdated', () => {
  insertDraftMember(record, 'd1', { accountId: 'anna', localId: 'ak', quantity: 1 });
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
