/*
 * Checks that the upgrade from version 28 turns each old form of work into commands, hops and
 * actions linked to those hops. Each test writes old rows into a fresh record, upgrades it, and
 * compares what then stands in the new tables. The cases cover CSFloat operations, transfers,
 * store purchases, command members, selections, and actions that no command carried. Old rows must
 * all be written before `upgrade`, and hops can be read only after it.
 */
import { beforeEach, expect, test } from 'vitest';
import { longAgo, OldRecord } from './testing.ts';

/**
 * Replaced before each test, so the fixed ids such as `c1` and `o1` can be used again without
 * clashing.
 */
let old: OldRecord;
beforeEach(() => {
  old = new OldRecord();
});

/**
 * Writes a CSFloat operation with an error already set, whatever its state. The tests can thus
 * tell which hops take that error as their reason and which stay without one. A second operation
 * in the same test passes its own `id` and `command_id`.
 */
const operation = (values: object) =>
  old.put('csfloat_operation', {
    id: 'o1',
    command_id: 'c1',
    account_id: 'anna',
    local_id: 'knife',
    kind: 'CREATE',
    state: 'QUEUED',
    listing_id: '900',
    trade_id: '40',
    price_cents: 700,
    error: 'the operation broke',
    created_at: longAgo,
    updated_at: longAgo,
    ...values,
  });

// Each row gives the title, changes to the operation, changes to the retrieval action, and then
// the states and reasons of the three hops in order. In the third row the retrieval is DONE, so
// the second hop waits for CSFloat to see the item and the third stays QUEUED. In the first row
// the failure stops both hops behind it, and only the failed hop carries the operation's own
// error.
test.each([
  [
    'was never retrieved',
    { state: 'FAILED' },
    { state: 'FAILED', error: 'no room' },
    ['FAILED', 'STOPPED', 'STOPPED'],
    ['the operation broke', 'An earlier hop failed', 'An earlier hop failed'],
  ],
  [
    'is being retrieved',
    { state: 'RETRIEVING' },
    { state: 'RUNNING' },
    ['SENT', 'QUEUED', 'QUEUED'],
    [null, null, null],
  ],
  [
    'waits for CSFloat to see it',
    { state: 'AWAITING_VENUE', visibility_deadline_at: longAgo },
    { state: 'DONE' },
    ['DONE', 'AWAITING_OBSERVATION', 'QUEUED'],
    [null, 'Waiting for CSFloat to see the retrieved item', null],
  ],
  [
    'was listed',
    { state: 'DONE', action_id: 'list' },
    { state: 'DONE' },
    ['DONE', 'DONE', 'DONE'],
    [null, null, null],
  ],
])('an item listed on CSFloat from storage that %s', (_case, of, retrieve, states, reasons) => {
  // The cast is needed because the rows differ in shape: only the first has an `error`. The
  // `casketId` in the parameters makes this a retrieval from storage.
  old.putAction('retrieve', 'RETRIEVE_FROM_CASKET', {
    ...(retrieve as Record<string, string>),
    goal: 'csfloat-operation',
    params_json: '{"casketId":"7"}',
  });
  // Written in all four cases, but only the last one names it in `action_id`. The checks below
  // therefore ask for `c1` and `retrieve` by id and not for whole tables.
  old.putAction('list', 'CSFLOAT_CREATE', { goal: 'csfloat-operation', state: 'DONE' });
  operation({ ...of, retrieve_action_id: 'retrieve' });
  old.upgrade();
  const hops = old.hops('c1') as { state: string; reason: string | null }[];
  expect(hops.map((hop) => hop.state)).toEqual(states);
  expect(hops.map((hop) => hop.reason)).toEqual(reasons);
  // The command stays ADMITTED in each case, with a failed first hop as well as with three
  // finished ones. The outcome shows in the hops.
  expect(old.rows(`SELECT kind, state FROM command WHERE id = 'c1'`)).toEqual([
    { kind: 'CSFLOAT_CREATE', state: 'ADMITTED' },
  ]);
  // An action now points to its hop and no longer to a goal. The hop's id is made from the
  // operation's id, `o1`, and not from the command's.
  expect(old.rows(`SELECT step_id, desired_id FROM action WHERE id = 'retrieve'`)).toEqual([
    { step_id: 'o1:retrieve', desired_id: null },
  ]);
  // The goals that drove these operations must be gone; one left behind could still ask for work
  // that the hops now stand for.
  expect(old.rows(`SELECT id FROM desired_state WHERE target_kind = 'csfloat-operation'`)).toEqual(
    [],
  );
});

// Three cancelled operations: one with a listing action, one with a retrieval, and a delivery
// without any action. Both actions start as READY, which is what makes them able to go out.
test('what was cancelled on CSFloat is not sent after the upgrade', () => {
  const goal = 'csfloat-operation';
  old.putAction('list', 'CSFLOAT_CREATE', { goal });
  old.putAction('retrieve', 'RETRIEVE_FROM_CASKET', { goal, params_json: '{"casketId":"7"}' });
  operation({ state: 'CANCELLED', action_id: 'list' });
  operation({ id: 'o2', command_id: 'c2', state: 'CANCELLED', retrieve_action_id: 'retrieve' });
  operation({ id: 'o3', command_id: 'c3', state: 'CANCELLED', kind: 'DELIVER' });
  old.upgrade();
  // Five hops from three operations: three for the one with a retrieval, as in the test above, and
  // one for each of the others. A single group in the result proves that none of them stayed open.
  expect(old.rows('SELECT state, COUNT(*) AS hops FROM work_step GROUP BY state')).toEqual([
    { state: 'STOPPED', hops: 5 },
  ]);
  // Stopping the hops is not enough. The READY actions have to be closed as well, and FAILED is
  // the state that they end in.
  expect(old.rows('SELECT DISTINCT state FROM action')).toEqual([{ state: 'FAILED' }]);
});

test('a cancelled delivery stops what was open, except the word that it cannot be delivered', () => {
  // The `resource_key` holds the operation's id and the kind, so two attempts at the same step
  // share one key, while an action of another kind has its own.
  const deliver = (id: string, kind: string, values = {}) =>
    old.putAction(id, kind, {
      goal: 'csfloat-delivery',
      resource_key: `csfloat-delivery:o1:${kind}`,
      ...values,
    });
  // Two attempts at one step, the first refused and the second still READY. They must become one
  // hop that follows the later attempt.
  deliver('first', 'CSFLOAT_ACCEPT', { state: 'FAILED' });
  deliver('again', 'CSFLOAT_ACCEPT');
  deliver('no', 'CSFLOAT_CANNOT_DELIVER');
  operation({ kind: 'DELIVER', state: 'CANCELLED' });
  // A blocked delivery with no action at all, to show that it still gets a hop to go on from.
  operation({ id: 'o2', command_id: 'c2', kind: 'DELIVER', state: 'BLOCKED' });
  old.upgrade();
  // The open accept is STOPPED with the operation's error as its reason. The word that the item
  // cannot be delivered stays QUEUED and has no reason, because it must still go out after the
  // cancellation.
  expect(old.hops('c1')).toEqual([
    {
      id: 'c1:CSFLOAT_ACCEPT',
      kind: 'CSFLOAT_ACCEPT',
      state: 'STOPPED',
      action_id: 'again',
      reason: 'the operation broke',
    },
    {
      id: 'c1:CSFLOAT_CANNOT_DELIVER',
      kind: 'CSFLOAT_CANNOT_DELIVER',
      state: 'QUEUED',
      action_id: 'no',
      reason: null,
    },
  ]);
  // `DISTINCT` leaves one row only if both attempts, `first` and `again`, point to the same hop.
  expect(old.rows(`SELECT DISTINCT step_id FROM action WHERE kind = 'CSFLOAT_ACCEPT'`)).toEqual([
    { step_id: 'c1:CSFLOAT_ACCEPT' },
  ]);
  expect(old.hops('c2')).toMatchObject([
    { kind: 'CSFLOAT_SEND', state: 'QUEUED', reason: 'the operation broke' },
  ]);
});

test('work that nothing names any more still gets a command', () => {
  // Neither action is named by a batch or an operation, so only the recovery step can give them a
  // command. The command's id is the action's id behind `recovered:`, and its kind follows from
  // the kind of the action.
  old.putAction('lost', 'trade.send', { goal: 'transfer', state: 'AWAITING_OBSERVATION' });
  old.putAction('cancel', 'CSFLOAT_CANCEL', { goal: 'csfloat-operation' });
  old.upgrade();
  expect(old.rows('SELECT id, kind FROM command ORDER BY id')).toEqual([
    { id: 'recovered:cancel', kind: 'CSFLOAT_CANCEL' },
    { id: 'recovered:lost', kind: 'ACCOUNT_TRANSFER' },
  ]);
  // A recovered hop takes over the action's state. An offer that may already be out must be
  // observed and not sent a second time.
  expect(old.hops('recovered:lost')).toMatchObject([
    { id: 'lost', kind: 'SEND', state: 'AWAITING_OBSERVATION', action_id: 'lost' },
  ]);
});

test('a failed transfer keeps its hops on both accounts', () => {
  const goal = 'transfer';
  old.putAction('retrieve', 'RETRIEVE_FROM_CASKET', { goal, params_json: '{"casketId":"7"}' });
  old.putAction('accept', 'trade.accept', { goal, account_id: 'ben', state: 'DONE' });
  // No `send_action_id` is given, and `forgotten` names no action. The batch must survive both:
  // the send hop gets no action, and the unknown retrieval leaves no hop.
  old.put('transfer_batch', {
    command_id: 't1',
    account_id: 'anna',
    destination_account_id: 'ben',
    state: 'FAILED',
    reason: 'Offer declined',
    offer_id: '55',
    accept_action_id: 'accept',
    retrieve_action_ids_json: '["retrieve","forgotten"]',
    destination_baseline_json: '[]',
  });
  old.upgrade();
  // The retrieval was still READY, so the failed batch stops it. The accept is STOPPED although
  // its action was DONE, and the batch's reason stands on the send hop alone. The accept comes
  // last because it belongs to `ben`, and hops are listed by account first.
  expect(old.hops('t1')).toEqual([
    {
      id: 't1:anna:retrieve:knife',
      kind: 'RETRIEVE',
      state: 'STOPPED',
      action_id: 'retrieve',
      reason: null,
    },
    {
      id: 't1:anna:send',
      kind: 'SEND',
      state: 'FAILED',
      action_id: null,
      reason: 'Offer declined',
    },
    { id: 't1:anna:accept', kind: 'ACCEPT', state: 'STOPPED', action_id: 'accept', reason: null },
  ]);
  expect(old.rows('SELECT step_id, destination_account_id FROM transfer_detail')).toEqual([
    { step_id: 't1:anna:send', destination_account_id: 'ben' },
  ]);
  // The command takes its time from the send action. There is none here, so it falls back to the
  // epoch.
  expect(old.rows(`SELECT created_at FROM command WHERE id = 't1'`)).toEqual([
    { created_at: '1970-01-01T00:00:00.000Z' },
  ]);
});

test('a purchase that waits for its approval keeps its lines and its money', () => {
  // The action is DONE, yet its hop is expected as AWAITING_OBSERVATION further down: the purchase
  // itself is still open while it waits for approval.
  old.putAction('init', 'STORE_PURCHASE_INIT', { goal: 'store-purchase', state: 'DONE' });
  old.put('store_purchase', {
    id: 'p1',
    command_id: 'c1',
    account_id: 'anna',
    state: 'AWAITING_APPROVAL',
    txn_id: '77',
    error: 'No approval within 10 minutes',
    init_action_id: 'init',
    created_at: longAgo,
    updated_at: longAgo,
  });
  for (const [line_index, quantity] of [1, 3].entries()) {
    old.put('store_purchase_line', {
      purchase_id: 'p1',
      account_id: 'anna',
      line_index,
      entry_key: `key-${line_index}`,
      def_index: 1,
      quantity,
      unit_price_cents: 249,
      baseline_quantity: 0,
      observed_quantity: 0,
    });
  }
  // The amount is that of the lines: 249 × 1 + 249 × 3 = 996 cents. It refers to the purchase by
  // `p1`, a key that the upgrade has to replace.
  old.put('reservation', {
    account_id: 'anna',
    ref_kind: 'STORE_PURCHASE',
    ref_id: 'p1',
    amount_cents: 996,
    state: 'ACTIVE',
  });
  old.upgrade();
  // The purchase's error goes to the approval, which is the hop that still waits, and not to the
  // first one.
  expect(old.hops('c1')).toMatchObject([
    { kind: 'STORE_INIT', state: 'AWAITING_OBSERVATION', reason: null, action_id: 'init' },
    { kind: 'STORE_APPROVE', state: 'QUEUED', reason: 'No approval within 10 minutes' },
  ]);
  // The name is joined from the entry keys in line order. A quantity is written only when it is
  // above one, so `key-0` stands alone and `key-1` gets `× 3`.
  expect(
    old.rows(`SELECT json_extract(params_json, '$.hashName') AS name FROM work_step LIMIT 1`),
  ).toEqual([{ name: 'key-0, key-1 × 3' }]);
  expect(old.rows('SELECT step_id FROM store_line')).toHaveLength(2);
  // Now held by the command's id with the amount unchanged. Had the reference stayed at `p1`, the
  // money would be reserved for something that is no longer there.
  expect(old.rows('SELECT ref_id, amount_cents FROM reservation')).toEqual([
    { ref_id: 'c1', amount_cents: 996 },
  ]);
});

/**
 * Writes command `c1` with one member, `knife`. The command goes in first because the member
 * refers to it, and `values` change only the member.
 */
function member(kind: string, values: object): void {
  old.put('command', {
    id: 'c1',
    correlation_id: 'x',
    kind,
    state: 'RUNNING',
    created_at: longAgo,
  });
  old.put('command_member', {
    command_id: 'c1',
    account_id: 'anna',
    member_id: 'knife',
    quantity: 1,
    price_receive_cents: 500,
    state: 'RUNNING',
    ...values,
  });
}

// Each row gives the title, the command's kind, changes to the member, and the expected hops as
// `KIND STATE`. A delist that failed stops the STORE behind it. Members that were rejected or only
// prepared get no hops, as their work never began.
test.each([
  ['a reprice under way', 'REPRICE', { action_id: 'delist' }, ['DELIST QUEUED', 'LIST QUEUED']],
  ['a reprice that lists', 'REPRICE', { action_id: 'list' }, ['DELIST QUEUED', 'LIST DONE']],
  [
    'a refused delist',
    'DELIST_TO_STORE',
    { action_id: 'refused' },
    ['DELIST FAILED', 'STORE STOPPED'],
  ],
  ['a stopped member', 'TRANSFER', { state: 'STOPPED' }, ['RETRIEVE STOPPED', 'STORE STOPPED']],
  ['a member that never began', 'STORE', { state: 'REJECTED' }, []],
  ['a member still prepared', 'STORE', { state: 'PREPARED' }, []],
])('%s', (_case, kind, values, hops) => {
  // All three actions exist in each case, and `action_id` picks the one that the member had
  // reached. `refused` has the target `awp`, so it does not compete with `delist` for the knife.
  old.putAction('delist', 'REMOVE_SELL_LISTING');
  old.putAction('refused', 'REMOVE_SELL_LISTING', {
    state: 'FAILED',
    error: 'no',
    target_id: 'awp',
  });
  old.putAction('list', 'CREATE_SELL_LISTING', { state: 'DONE' });
  member(kind, values);
  old.upgrade();
  const written = old.hops('c1') as { kind: string; state: string }[];
  expect(written.map((hop) => `${hop.kind} ${hop.state}`)).toEqual(hops);
  // A member that was RUNNING becomes QUEUED, while STOPPED, REJECTED and PREPARED are kept as
  // they were.
  const state = 'state' in values ? values.state : 'QUEUED';
  expect(old.rows('SELECT state FROM command_member')).toEqual([{ state }]);
});

test('a listing that a goal had made is found by its price, and the retrieval before it', () => {
  old.putAction('retrieve', 'RETRIEVE_FROM_CASKET', { state: 'DONE' });
  old.putAction('list', 'CREATE_SELL_LISTING', { state: 'AWAITING_OBSERVATION' });
  // Leaves one goal that both actions share. Since the other goal is deleted first, the last
  // update, which has no WHERE, touches just that one. Its price of 500 equals the member's
  // `price_receive_cents`.
  old.raw.exec(`
    DELETE FROM desired_state WHERE id = 'goal:retrieve';
    UPDATE action SET desired_id = 'goal:list';
    UPDATE desired_state SET target_id = 'knife', intent = 'LISTED_AT',
      params_json = '{"priceReceiveCents":500}';
  `);
  // The member has no `action_id`, so its listing can be found only through the goal's item and
  // price.
  member('LIST', {});
  old.upgrade();
  // The hop ids are made of command, member and ordinal. The retrieval was not named by the member
  // either, and it takes the place before the listing.
  expect(old.hops('c1')).toMatchObject([
    { id: 'c1:knife:0', kind: 'RETRIEVE', action_id: 'retrieve' },
    { id: 'c1:knife:1', kind: 'LIST', action_id: 'list', state: 'AWAITING_OBSERVATION' },
  ]);
});

test('two members that went through one delist share it without breaking the record', () => {
  // The order of writing sets the times: the delist at second 00, the failed listing at 01 and the
  // next attempt at 02.
  old.putAction('delist', 'REMOVE_SELL_LISTING', { state: 'DONE' });
  old.putAction('list', 'CREATE_SELL_LISTING', { state: 'FAILED' });
  old.putAction('again', 'CREATE_SELL_LISTING', { state: 'DONE' });
  member('REPRICE', { action_id: 'list' });
  // The first insert copies `c1` by column position, so its nine values must follow the order of
  // the old `command` table. The second member is about the same item but names the later listing.
  old.raw.exec(`
    INSERT INTO command SELECT 'c2', correlation_id, kind, state, NULL, created_at, 0, NULL, 0
      FROM command;
    INSERT INTO command_member (command_id, account_id, member_id, quantity, state, action_id)
      VALUES ('c2', 'anna', 'knife', 1, 'RUNNING', 'again');
  `);
  old.upgrade();
  // An action has only one `step_id`, so a single hop can own the delist, and here the first
  // command gets it. The second command's delist is DONE without an action, so that its listing
  // can still count on it.
  expect(old.hops('c1')).toMatchObject([{ action_id: 'delist' }, { action_id: 'list' }]);
  expect(old.hops('c2')).toMatchObject([
    { action_id: null, state: 'DONE' },
    { action_id: 'again' },
  ]);
});

test('selections become drafts with the members of their last revision', () => {
  for (const [token, state] of [
    ['live', 'COMPLETE'],
    ['gone', 'RELEASED'],
  ] as const) {
    // The filter is deliberately no JSON, to show that torn text reads as an empty filter and does
    // not end the upgrade.
    old.put('selection_manifest', {
      token,
      state,
      account_ids_json: '["anna"]',
      filter_json: 'torn',
      revision: 2,
      created_at: longAgo,
    });
    // Revision 1 holds `m1` and revision 2 holds `m2`. The manifest stands at 2, so `m1` must not
    // come through.
    for (const revision of [1, 2]) {
      old.put('selection_member', {
        token,
        revision,
        account_id: 'anna',
        member_id: `m${revision}`,
        quantity: 1,
      });
    }
  }
  old.upgrade();
  // The token becomes the command's id. A complete selection turns into a DRAFT and a released one
  // into a STOPPED command with a reason; the accounts and the filter are joined in one JSON text.
  expect(old.rows('SELECT id, state, reject_reason, revision, filter_json FROM command')).toEqual([
    {
      id: 'gone',
      state: 'STOPPED',
      reject_reason: 'Selection released',
      revision: 2,
      filter_json: '{"accountIds":["anna"],"filter":{}}',
    },
    {
      id: 'live',
      state: 'DRAFT',
      reject_reason: null,
      revision: 2,
      filter_json: '{"accountIds":["anna"],"filter":{}}',
    },
  ]);
  // One member for each of the two drafts, both `m2`. What the old row did not say, such as
  // `location`, is written as null in the input.
  expect(old.rows('SELECT local_id, input_json FROM command_member')).toEqual(
    Array(2).fill({
      local_id: 'm2',
      input_json:
        '{"accountId":"anna","localId":"m2","quantity":1,"location":null,"casketId":null}',
    }),
  );
});

// After the action's kind, state and resolution come the expected hop kind, target, item and hop
// state, then the command's state. In the last row the action is READY but was observed as not
// applied, so the hop is RETRYING and the command ADMITTED.
test.each([
  ['REMOVE_SELL_LISTING', 'DONE', null, 'DELIST', '900', 'knife', 'DONE', 'COMPLETE'],
  ['CREATE_BUY_ORDER', 'FAILED', null, 'BUY_ORDER_CREATE', 'Case', null, 'FAILED', 'PARTIAL'],
  [
    'CANCEL_BUY_ORDER',
    'READY',
    'OBSERVED_NOT_APPLIED',
    'BUY_ORDER_CANCEL',
    'Case',
    null,
    'RETRYING',
    'ADMITTED',
  ],
])(
  'a %s that no command carried, %s',
  (kind, state, resolution, hop, target, item, now, command) => {
    // Links listing 900 to the knife. The action below has the target `Case`, so the delist can
    // get its item only through the `listingId` in its parameters and this row.
    old.put('market_listing', {
      account_id: 'anna',
      listing_id: '900',
      status: 'ACTIVE',
      local_id: 'knife',
      first_seen_obs: 1,
      last_seen_obs: 1,
    });
    // Gives the `local_id` of the listing an item to stand for. Both rows name read 1, which
    // `OldRecord` writes when it is made.
    old.put('item', {
      local_id: 'knife',
      account_id: 'anna',
      def_index: 7,
      quality: 4,
      stable_key: 'k',
      location: 'MARKET',
      first_seen_obs: 1,
      last_seen_obs: 1,
      kit: '',
      unit_kind: 'individual',
      group_key: 'k:-',
      quantity: 1,
      attributes_json: '{}',
    });
    old.putAction('a1', kind, {
      state,
      resolution,
      target_id: 'Case',
      params_json: '{"listingId":"900"}',
    });
    old.upgrade();
    // Reads the whole table, so it also proves that no second hop was made. The command takes the
    // action's id, `a1`, and the hop adds its ordinal, 0.
    expect(
      old.rows('SELECT id, kind, target_id, local_id, state, action_id FROM work_step'),
    ).toEqual([
      { id: 'a1:0', kind: hop, target_id: target, local_id: item, state: now, action_id: 'a1' },
    ]);
    expect(old.rows('SELECT id, kind, state FROM command')).toEqual([
      { id: 'a1', kind: hop, state: command },
    ]);
  },
);
