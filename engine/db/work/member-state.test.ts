/*
 * Pins the state, reason and carrying action that the window shows for one item of a command, as
 * the SQL pieces from member-state.ts derive them from the member, its hops, their actions and the
 * offers and listings seen. Most tests write a chain of hops with put or putChain, adjust rows,
 * and then call shown, which inserts the member and reads it through the composed query. As shown
 * inserts on each call, a test that asks again must empty command_member first.
 */
import { beforeEach, expect, test } from 'vitest';
import type { MemberState, StepKind } from '../schema/alphabets.ts';
import {
  openTestRecord,
  putAccount,
  putItem,
  putObservation,
  putRow,
  rowsOf,
  type TestRecord,
} from '../testing.ts';
import { type CommandMemberRow, insertCommandMember } from './commands.ts';
import {
  carryingActionIdSql,
  commandMemberStateSql,
  currentHopJoinsSql,
  workReasonSql,
} from './member-state.ts';
import { preparedMembers, rejectMember } from './members.ts';
import { type StepChanges, updateStep } from './steps.ts';
import { putAction, putChain } from './testing.ts';

let record: TestRecord;

beforeEach(() => {
  record = openTestRecord();
  putAccount(record);
  putItem(record, 'anna', 'ak');
});

interface Shown {
  state: string;
  reason: string | null;
  carrier: string | null;
}

/** What the window shows of the item in command c1. */
function shown(state: MemberState = 'QUEUED'): Shown | undefined {
  // The member is always that of item ak in c1, whatever other commands a test has made. The
  // command must exist by then, since the query joins on it; putChain sees to that.
  insertCommandMember(record, {
    command_id: 'c1',
    account_id: 'anna',
    local_id: 'ak',
    stack_key: null,
    quantity: 1,
    destination: null,
    price_receive_cents: null,
    state,
  });
  return rowsOf<Shown>(
    record,
    `SELECT ${commandMemberStateSql} AS state, ${workReasonSql} AS reason,
       ${carryingActionIdSql} AS carrier
     FROM command_member AS m JOIN command AS c ON c.id = m.command_id ${currentHopJoinsSql}`,
  )[0];
}

/**
 * Empty changes leave the hop as putChain made it, which is waiting.
 */
type Hop = [kind: StepKind, changes: StepChanges];

/**
 * Writes the whole chain first and then changes its hops one by one. The rows it answers are those
 * from before the changes: good for their ids, not for their state.
 */
function put(...hops: Hop[]) {
  const chain = putChain(
    record,
    'c1',
    'ak',
    hops.map(([kind]) => kind),
  );
  hops.forEach(([, changes], index) => {
    updateStep(record, chain[index]?.id ?? '', changes, record.now());
  });
  return chain;
}

// The hops are read together, not one by one. The same retrieval in AWAITING_OBSERVATION shows as
// RETRIEVING when a listing is to follow, but under its own state when it stands alone. A failure
// outweighs the hops stopped because of it, and its reason is the one shown. A wait for CSFloat
// shows AWAITING_VENUE, unless a reason holds it, which makes it QUEUED.
test.each<[string, Hop[], string, string | null]>([
  [
    'a finished first hop, the second waiting',
    [
      ['RETRIEVE', { state: 'DONE' }],
      ['LIST', {}],
    ],
    'QUEUED',
    null,
  ],
  [
    'a second hop that something holds',
    [
      ['RETRIEVE', { state: 'DONE' }],
      ['LIST', { reason: 'Trade-protected' }],
    ],
    'QUEUED',
    'Trade-protected',
  ],
  [
    'a failure among ended hops',
    [
      ['RETRIEVE', { state: 'FAILED', reason: 'Steam kept it' }],
      ['LIST', { state: 'STOPPED', reason: 'An earlier hop failed' }],
    ],
    'FAILED',
    'Steam kept it',
  ],
  [
    'all hops done',
    [
      ['RETRIEVE', { state: 'DONE' }],
      ['LIST', { state: 'DONE' }],
    ],
    'COMPLETE',
    null,
  ],
  [
    'a retrieval on the way to a listing',
    [
      ['RETRIEVE', { state: 'AWAITING_OBSERVATION' }],
      ['LIST', {}],
    ],
    'RETRIEVING',
    null,
  ],
  [
    'a retrieval alone',
    [['RETRIEVE', { state: 'AWAITING_OBSERVATION' }]],
    'AWAITING_OBSERVATION',
    null,
  ],
  ['a hop that was sent', [['STORE', { state: 'SENT' }]], 'RUNNING', null],
  [
    'a CSFloat listing that CSFloat cannot see yet',
    [
      [
        'CSFLOAT_CREATE',
        { state: 'RETRYING', reason: 'Waiting for CSFloat to show the item in its inventory' },
      ],
    ],
    'AWAITING_VENUE',
    'Waiting for CSFloat to show the item in its inventory',
  ],
  [
    'a wait for CSFloat that something holds',
    [['CSFLOAT_AWAIT_VENUE', { reason: 'held' }]],
    'QUEUED',
    'held',
  ],
  ['a wait for CSFloat', [['CSFLOAT_AWAIT_VENUE', {}]], 'AWAITING_VENUE', null],
])('%s', (_case, hops, state, reason) => {
  put(...hops);
  expect(shown()).toMatchObject({ state, reason });
});

test('what the member itself says goes first, and without hops it waits', () => {
  // The only hop belongs to another item, so command c1 exists while ak has no hop in it.
  putChain(record, 'c1', 'other', ['STORE']);
  expect(shown()).toEqual({ state: 'QUEUED', reason: null, carrier: null });
  record.raw.exec('DELETE FROM command_member');
  put(['LIST', { state: 'DONE' }]);
  // The finished hop alone would read COMPLETE, so SOLD can only come from the member's own row.
  expect(shown('SOLD')?.state).toBe('SOLD');
});

test('a member that was stored without its terms is still told why it was refused', () => {
  putChain(record, 'c1', 'other', ['STORE']);
  // Called just to insert a member in PREPARED. It sets no input_json, which is the case in
  // question: in SQLite, setting a key within a NULL JSON value gives NULL, so a refusal written
  // that way would be lost.
  shown('PREPARED');
  const [member] = preparedMembers(record, 'c1', 'anna', '', 1);
  rejectMember(record, member as CommandMemberRow, 'Select again');
  const told = rowsOf(record, "SELECT input_json ->> '$.refusal' AS reason FROM command_member");
  expect(told).toEqual([{ reason: 'Select again' }]);
});

// The hop is RETRYING in each case, so the difference comes from its action. One that is READY
// leaves the hop's state visible; one that is RUNNING or AWAITING_OBSERVATION shows its own.
test.each([
  ['READY', 'RETRYING'],
  ['RUNNING', 'RUNNING'],
  ['AWAITING_OBSERVATION', 'AWAITING_OBSERVATION'],
])('a hop that is sent again, its action %s, shows %s', (actionState, state) => {
  const [hop] = put(['STORE', {}]);
  const move = putAction(record, hop, 'STORE_IN_CASKET');
  updateStep(record, hop?.id ?? '', { state: 'RETRYING' }, record.now());
  // Reaches every action, of which there is just this one.
  record.raw.prepare('UPDATE action SET state = ?').run(actionState);
  expect(shown()).toEqual({ state, reason: null, carrier: move.id });
});

// The offer's status decides, read in the light of the hop's kind. An offer in ESCROW shows ESCROW
// for a plain SEND but BLOCKED for a CSFLOAT_SEND, and an ACCEPTED one awaits delivery in the
// first case, verification in the second. An EXPIRED offer adds nothing, so the hop's own
// AWAITING_OBSERVATION is seen.
test.each([
  ['SEND', 'PENDING_CONFIRMATION', 9, 'AWAITING_CONFIRMATION'],
  ['SEND', 'ACTIVE', 2, 'ACTIVE'],
  ['SEND', 'ESCROW', 11, 'ESCROW'],
  ['SEND', 'ACCEPTED', 3, 'AWAITING_DELIVERY'],
  ['SEND', 'EXPIRED', 5, 'AWAITING_OBSERVATION'],
  ['CSFLOAT_SEND', 'ESCROW', 11, 'BLOCKED'],
  ['CSFLOAT_SEND', 'ACCEPTED', 3, 'AWAITING_VERIFICATION'],
] as const)('a %s whose offer is %s', (kind, status, stateCode, state) => {
  const seen = putObservation(record, 'anna', 'steam-trade-offers');
  putRow(record, 'trade_offer', {
    account_id: 'anna',
    offer_id: '77',
    counterparty_steam_id64: '1',
    direction: 'SENT',
    state_code: stateCode,
    status,
    created_at: record.now(),
    updated_at: record.now(),
    first_seen_obs: seen,
    last_seen_obs: seen,
  });
  // One offer carries the whole transfer, so its hop is about no single item.
  put(['RETRIEVE', { state: 'DONE' }]);
  record.raw.exec("UPDATE command SET kind = 'ACCOUNT_TRANSFER'");
  // The send belongs to no item, yet the member of ak must still show it. Offer id 77 ties the hop
  // to the offer above, and ordinal 1 puts it behind the retrieval.
  const [send] = putChain(record, 'c1', null, [kind]);
  const sent = { state: 'AWAITING_OBSERVATION', offer_id: '77', ordinal: 1 } as const;
  updateStep(record, send?.id ?? '', sent, record.now());
  expect(shown()?.state).toBe(state);
});

// The hops of each case follow a STORE_INIT that still awaits observation, and what comes after it
// decides. Waiting for a person's approval, lacking it and a refusal at the end all show BLOCKED.
// Once a cancel is sent the state is WITHDRAWING, but the reason stays that of the failed hop,
// Busy.
test.each<[string, Hop[], string, string | null]>([
  [
    'waits for its approval, maybe since before a restart',
    [['STORE_APPROVE', { state: 'AWAITING_OBSERVATION' }]],
    'BLOCKED',
    'Approve the checkout in the Store, or cancel the purchase',
  ],
  [
    'Steam never answered at its end',
    [
      ['STORE_APPROVE', { state: 'DONE' }],
      ['STORE_FINALIZE', { state: 'AWAITING_OBSERVATION', reason: 'No answer' }],
    ],
    'AWAITING_OBSERVATION',
    'No answer',
  ],
  ['nobody approved', [['STORE_APPROVE', { reason: 'Not approved' }]], 'BLOCKED', 'Not approved'],
  [
    'Steam refused at its end',
    [
      ['STORE_APPROVE', { state: 'DONE' }],
      ['STORE_FINALIZE', { state: 'FAILED', reason: 'Busy' }],
    ],
    'BLOCKED',
    'Busy',
  ],
  [
    'is being cancelled after that',
    [
      ['STORE_FINALIZE', { state: 'FAILED', reason: 'Busy' }],
      ['STORE_CANCEL', { state: 'SENT' }],
    ],
    'WITHDRAWING',
    'Busy',
  ],
])('a purchase that %s', (_how, later, state, reason) => {
  put(['STORE_INIT', { state: 'AWAITING_OBSERVATION' }], ...later);
  // Gives each hop an id made of its command and kind, such as c1:STORE_INIT. This must come after
  // put, which updates the hops by the ids they were created with.
  record.raw.exec("UPDATE work_step SET id = command_id || ':' || kind");
  expect(shown()).toMatchObject({ state, reason });
});

// One record is carried through a row of stages, so their order matters: each builds on the
// changes of those before, and only the member is deleted and inserted anew.
test('a listing waits for the phone as long as it stands there', () => {
  const [, list] = put(
    ['RETRIEVE', { state: 'DONE' }],
    ['LIST', { state: 'AWAITING_OBSERVATION' }],
  );
  const seen = putObservation(record, 'anna', 'steam-market');
  putRow(record, 'venue_order', {
    account_id: 'anna',
    order_id: 'L1',
    venue_order_id: '1',
    venue: 'steam',
    side: 'SELL',
    local_id: 'ak',
    state: 'PENDING_EXTERNAL',
    opened_at: record.now(),
    first_seen_obs: seen,
  });
  expect(shown()?.state).toBe('AWAITING_CONFIRMATION');
  record.raw.exec('DELETE FROM command_member');
  // A second command asks to take the same listing down. Its listingId 1 matches the order's
  // venue_order_id, and so the member of c1 shows WITHDRAWING although its own hops have not
  // changed.
  const [delist] = putChain(record, 'c2', 'ak', ['DELIST']);
  updateStep(record, delist?.id ?? '', { params_json: '{"listingId":"1"}' }, record.now());
  expect(shown()?.state).toBe('WITHDRAWING');
  record.raw.exec('DELETE FROM command_member');
  updateStep(record, delist?.id ?? '', { state: 'FAILED' }, record.now());
  const keptByPhone = expect.stringContaining('decline it in the Steam app');
  expect(shown()).toMatchObject({ state: 'BLOCKED', reason: keptByPhone });
  record.raw.exec('DELETE FROM command_member');
  const replaced = { reason: 'Superseded by a later request' };
  // Only the reason changes and the delisting stays FAILED. A superseded request no longer counts,
  // so the listing is back to waiting for its confirmation, with no reason shown.
  updateStep(record, delist?.id ?? '', replaced, record.now());
  expect(shown()).toMatchObject({ state: 'AWAITING_CONFIRMATION', reason: null });
  record.raw.exec('DELETE FROM command_member');
  // With gone_obs set the listing no longer stands there, and the LIST hop's own state shows
  // again.
  record.raw.prepare('UPDATE venue_order SET gone_obs = ?').run(seen);
  expect(shown()?.state).toBe('AWAITING_OBSERVATION');
  record.raw.exec('DELETE FROM command_member');
  const sent = putAction(record, list, 'UPDATE_SELL_LISTING_PRICE');
  // Ties the vanished listing to the action of this LIST hop. It is now known as the one this
  // command made, so the member waits to learn how it ended.
  record.raw.prepare('UPDATE venue_order SET action_id = ?').run(sent.id);
  expect(shown()?.state).toBe('AWAITING_ENDING');
  record.raw.exec('DELETE FROM command_member');
  // The delisting has succeeded and its old reason is cleared, so the listing's absence is put
  // down to the withdrawal.
  updateStep(record, delist?.id ?? '', { state: 'DONE', reason: null }, record.now());
  expect(shown()?.state).toBe('WITHDRAWING');

  record.raw.exec('DELETE FROM command_member');
  // A price edit takes its confirmation from the action's resolution, not from a standing listing:
  // the order is still marked as gone, yet the member awaits confirmation and names the action
  // that carries it.
  record.raw.exec("UPDATE work_step SET kind = 'EDIT_PRICE' WHERE kind = 'LIST'");
  record.raw.exec("UPDATE action SET resolution = 'AWAITING_CONFIRMATION'");
  expect(shown()).toMatchObject({ state: 'AWAITING_CONFIRMATION', carrier: sent.id });
});
