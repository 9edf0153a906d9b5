import { beforeEach, expect, test } from 'vitest';
import { openTestRecord, putAccount, putItem, putRow, type TestRecord } from '../testing.ts';
import { startAttempt } from './attempts.ts';
import {
  createDesiredAction,
  currentDesiredState,
  desiredState,
  type GoalRow,
  type NewGoal,
  resolveGoalConflict,
  suspendGoal,
  upsertDesired,
} from './goals.ts';
import { resolveAction } from './resolution.ts';
import { actionNow, hopNow, look, putAction, putChain, sendAction } from './testing.ts';

let record: TestRecord;

beforeEach(() => {
  record = openTestRecord();
  putAccount(record);
  putItem(record, 'anna', 'ak');
});

const listAt = (priceReceiveCents: number): NewGoal => ({
  accountId: 'anna',
  targetKind: 'sell-listing',
  targetId: 'ak',
  intent: 'LISTED_AT',
  params: { priceReceiveCents },
  commandId: null,
  now: record.now(),
});

const wantListed = (cents: number) =>
  createDesiredAction(record, {
    ...listAt(cents),
    actionKind: 'CREATE_SELL_LISTING',
    resourceKey: 'item:ak',
  });

const goal = () => currentDesiredState(record, 'anna', 'sell-listing', 'ak') as GoalRow;

test('a new price replaces the goal and what it had not sent', () => {
  const first = wantListed(100);
  const second = wantListed(120);
  expect(actionNow(record, first.id)).toMatchObject({
    state: 'FAILED',
    error: 'superseded-or-suspended',
  });
  expect(second).toMatchObject({ state: 'READY', desired_version: 2, desired_id: goal().id });
  expect(desiredState(record, first.desired_id ?? '')?.superseded_by).toBe(goal().id);
});

test.each([
  ['is being sent', () => startAttempt(record, wantListed(100).id, record.now())],
  ['was sent and is not explained', () => sendAction(record, wantListed(100))],
  [
    'is to be sent again for a command',
    () => {
      const hop = putChain(record, 'c1', 'ak', ['STORE'])[0];
      const move = sendAction(record, putAction(record, hop, 'STORE_IN_CASKET'));
      resolveAction(record, move, look(record), false, record.now());
    },
  ],
])('an item takes no second goal action while one %s', (_case, busy) => {
  upsertDesired(record, listAt(90));
  busy();
  const before = goal();
  expect(() => wantListed(120)).toThrow(
    'Item has an unresolved in-flight action; declare a goal to supersede its intent',
  );
  expect(goal()).toEqual(before);
  record.transaction(() => {
    expect(() => wantListed(120)).toThrow('unresolved in-flight action');
  });
  expect(goal()).toEqual(before);
});

test('a storage unit may be renamed again while Steam has not shown the first name', () => {
  const rename = (name: string) =>
    createDesiredAction(record, {
      accountId: 'anna',
      targetKind: 'casket-label',
      targetId: 'unit',
      intent: 'LABELLED',
      params: { name },
      commandId: null,
      now: record.now(),
      actionKind: 'RENAME_CASKET',
      resourceKey: 'casket:unit',
    });
  const first = sendAction(record, rename('Knives'));
  const second = rename('Gloves');
  expect([actionNow(record, first.id).state, second.state]).toEqual([
    'AWAITING_OBSERVATION',
    'READY',
  ]);
});

test('saying the same again writes no new version', () => {
  const first = upsertDesired(record, listAt(100));
  expect(upsertDesired(record, listAt(100))).toEqual(first);
  expect(upsertDesired(record, listAt(101)).version).toBe(2);
});

test('a suspended goal gives up its action and the slot reserved for it', () => {
  const wanted = createDesiredAction(record, {
    ...listAt(100),
    actionKind: 'RETRIEVE_FROM_CASKET',
    resourceKey: 'item:ak',
  });
  putRow(record, 'reservation', {
    account_id: 'anna',
    ref_kind: 'MAIN_SLOT',
    ref_id: wanted.id,
    amount_cents: 1,
    state: 'ACTIVE',
  });
  const since = record.now();
  suspendGoal(record, 'anna', goal().id, 'first reason', since);
  record.clock.forward(1000);
  suspendGoal(record, 'anna', goal().id, 'second reason', record.now(), '2026-03-03');
  expect(goal()).toMatchObject({
    suspended_at: since,
    suspended_reason: 'second reason',
    blocked_until: '2026-03-03',
  });
  expect(actionNow(record, wanted.id).state).toBe('FAILED');
  expect(record.raw.prepare('SELECT state FROM reservation').pluck().get()).toBe('RELEASED');
});

test('a person decides a conflict once', () => {
  const old = upsertDesired(record, listAt(100));
  const resolve = (resolution: 'adopt' | 'resume') =>
    resolveGoalConflict(record, 'anna', old.id, resolution, record.now());
  expect(() => resolve('adopt')).toThrow('No current suspended goal for this account');
  suspendGoal(record, 'anna', old.id, 'gone', record.now());
  expect(resolve('adopt')).toMatchObject({
    intent: 'NONE',
    params_json: old.params_json,
    version: 2,
    authority: 'HUMAN',
    expires_at: '2026-03-09T12:00:00.000Z',
    suspended_reason: null,
  });
  expect(() => resolve('resume')).toThrow('No current suspended goal for this account');
});

test('a later hop takes the place of a goal action that was not sent', () => {
  const wanted = wantListed(100);
  const hop = putChain(record, 'c1', 'ak', ['STORE'])[0];
  putAction(record, hop, 'STORE_IN_CASKET');
  expect(actionNow(record, wanted.id)).toMatchObject({ state: 'FAILED', error: 'superseded' });
  expect(hopNow(record, hop).state).toBe('QUEUED');
});
