import { beforeEach, expect, test } from 'vitest';
import { openTestRecord, putAccount, putItem, rowsOf, type TestRecord } from '../testing.ts';
import { setActionState } from './actions.ts';
import { stopCommand } from './chain-ends.ts';
import { command, insertCommandMember, setCommandMember, setCommandState } from './commands.ts';
import { stateOf } from './mirror.ts';
import { resolveAction, reviveRefusedAction } from './resolution.ts';
import { lastDoneAt } from './steps.ts';
import { insertStoreLine, setObservedQuantity, storeLines } from './store-lines.ts';
import {
  hopNow,
  look,
  putAction,
  putChain,
  putTransferDetail,
  sendAction,
  senderOf,
} from './testing.ts';
import { transferDetail } from './transfer-details.ts';
import { WorkSteps } from './work-steps.ts';

let record: TestRecord;
let work: WorkSteps;

beforeEach(() => {
  record = openTestRecord();
  work = new WorkSteps(record);
  putAccount(record);
  for (const localId of ['ak', 'awp']) putItem(record, 'anna', localId);
});

const now = () => record.now();
const states = (commandId: string) => work.steps(commandId).map((hop) => hop.state);

test.each([
  ['READY', null, 'QUEUED'],
  ['READY', 'OBSERVED_NOT_APPLIED', 'RETRYING'],
  ['READY', 'AWAITING_CONFIRMATION', 'SENT'],
  ['RUNNING', null, 'SENT'],
  ['AWAITING_OBSERVATION', 'AWAITING_CONFIRMATION', 'AWAITING_OBSERVATION'],
  ['FAILED', null, 'FAILED'],
] as const)('an action %s with resolution %s shows its hop %s', (state, resolution, hopState) => {
  const hop = putChain(record, 'c1', 'ak', ['LIST'])[0];
  const made = putAction(record, hop, 'CREATE_SELL_LISTING');
  expect(stateOf({ ...made, state, resolution })).toBe(hopState);
});

test.each([
  ['DONE', 'COMPLETE'],
  ['STOPPED', 'COMPLETE'],
  ['FAILED', 'PARTIAL'],
  ['QUEUED', 'ADMITTED'],
] as const)('with its other hop %s, the last proof leaves a command %s', (other, expected) => {
  const hop = putChain(record, 'c1', 'ak', ['STORE'])[0];
  const rest = putChain(record, 'c1', 'awp', ['STORE'])[0];
  const move = sendAction(record, putAction(record, hop, 'STORE_IN_CASKET'));
  work.setState(rest?.id ?? '', other, now());
  work.mirror(move.id, now());
  expect(hopNow(record, hop).state).toBe('AWAITING_OBSERVATION');

  const walk = look(record, 'gc-inventory');
  record.raw
    .prepare("UPDATE action SET state = 'DONE', resolved_by_obs = ? WHERE id = ?")
    .run(walk, move.id);
  work.mirror(move.id, now());
  work.mirror(move.id, now());
  expect(hopNow(record, hop)).toMatchObject({ state: 'DONE', observation_id: walk, reason: null });
  expect(command(record, 'c1')?.state).toBe(expected);
});

test('a command is not complete before its second account has begun', () => {
  putAccount(record, 'ben');
  const hop = putChain(record, 'c1', 'ak', ['STORE'])[0];
  const member = {
    command_id: 'c1',
    stack_key: null,
    quantity: 1,
    destination: null,
    price_receive_cents: null,
  };
  insertCommandMember(record, {
    ...member,
    account_id: 'anna',
    local_id: 'ak',
    state: 'QUEUED',
  });
  insertCommandMember(record, {
    ...member,
    account_id: 'ben',
    local_id: 'm4',
    state: 'PREPARED',
  });
  const move = putAction(record, hop, 'STORE_IN_CASKET');
  setActionState(record, move.id, 'DONE', now());
  work.mirror(move.id, now());
  expect(command(record, 'c1')?.state).toBe('ADMITTED');

  setCommandMember(record, 'c1', 'ben', 'm4', { state: 'REJECTED' });
  work.mirror(move.id, now());
  expect(command(record, 'c1')?.state).toBe('PARTIAL');
});

test('a stopped command stays stopped', () => {
  const hop = putChain(record, 'c1', 'ak', ['STORE'])[0];
  const move = putAction(record, hop, 'STORE_IN_CASKET');
  setCommandState(record, 'c1', 'STOPPED');
  setActionState(record, move.id, 'DONE', now());
  work.mirror(move.id, now());
  expect([hopNow(record, hop).state, command(record, 'c1')?.state]).toEqual(['DONE', 'STOPPED']);
});

test('a failed hop stops the later hops of its item and no others', () => {
  const chain = putChain(record, 'c1', 'ak', ['RETRIEVE', 'STORE', 'RETRIEVE', 'LIST']);
  const other = putChain(record, 'c1', 'awp', ['RETRIEVE', 'STORE', 'LIST'])[2];
  work.setState(chain[3]?.id ?? '', 'DONE', now());
  work.end(hopNow(record, chain[1]), { state: 'FAILED', reason: 'Steam kept it' }, now());
  expect(chain.map((hop) => hopNow(record, hop).state)).toEqual([
    'QUEUED',
    'FAILED',
    'STOPPED',
    'DONE',
  ]);
  expect(hopNow(record, chain[2]).reason).toBe('An earlier hop failed');
  expect(hopNow(record, other).state).toBe('QUEUED');
});

test('a later hop whose request is out outlives the failed one, until it is proven', () => {
  const chain = putChain(record, 'c1', 'ak', ['RETRIEVE', 'LIST', 'DELIST']);
  const listing = sendAction(record, putAction(record, chain[1], 'CREATE_SELL_LISTING'));
  work.end(hopNow(record, chain[0]), { state: 'FAILED', reason: 'Steam kept it' }, now());
  work.mirror(listing.id, now());
  expect(states('c1')).toEqual(['FAILED', 'AWAITING_OBSERVATION', 'STOPPED']);
  expect(command(record, 'c1')?.state).toBe('ADMITTED');

  resolveAction(record, listing, look(record), true, now());
  work.mirror(listing.id, now());
  expect(states('c1')).toEqual(['FAILED', 'DONE', 'STOPPED']);
  expect(command(record, 'c1')?.state).toBe('PARTIAL');
});

test('an action that fails for good takes the later hops along', () => {
  const chain = putChain(record, 'c1', 'ak', ['DELIST', 'STORE']);
  const delist = putAction(record, chain[0], 'REMOVE_SELL_LISTING');
  sendAction(record, delist, 'DEFINITIVELY_REJECTED');
  work.mirror(delist.id, now());
  expect(states('c1')).toEqual(['FAILED', 'STOPPED']);
  expect(hopNow(record, chain[0]).reason).toBe('refused');
  expect(command(record, 'c1')?.state).toBe('PARTIAL');
});

test("one sender's offer that cannot be accepted does not stop another's", () => {
  const [first] = putChain(record, 'c1', null, ['ACCEPT', 'ACCEPT']);
  const accept = sendAction(
    record,
    putAction(record, first, 'trade.accept'),
    'DEFINITIVELY_REJECTED',
  );
  work.mirror(accept.id, now());
  expect(states('c1')).toEqual(['FAILED', 'QUEUED']);
});

test('stopping takes back only what the venue has not heard', () => {
  const [unsent, refused, sent] = ['ak', 'awp', 'm4'].map((localId) => {
    if (localId === 'm4') putItem(record, 'anna', localId);
    return putChain(record, 'c1', localId, ['STORE'])[0];
  });
  const again = putAction(record, refused, 'STORE_IN_CASKET');
  sendAction(record, again, 'DEFINITIVELY_REJECTED');
  reviveRefusedAction(record, again.id, now());
  // The hop has not been told yet that its action went out.
  sendAction(record, putAction(record, sent, 'STORE_IN_CASKET'));

  stopCommand(record, 'c1', now());
  const stopped = work.steps('c1').filter(({ state }) => state === 'STOPPED');
  expect(stopped.map((hop) => hop.id).sort()).toEqual([unsent?.id, refused?.id]);
  expect(stopped[0]).toMatchObject({ state: 'STOPPED', reason: 'command-stopped' });
  expect(hopNow(record, sent).state).toBe('QUEUED');
});

test('a call that fails is the end of its hop, and the caller hears why', async () => {
  const hop = putChain(record, 'c1', 'ak', ['LIST'])[0];
  const listing = putAction(record, hop, 'CREATE_SELL_LISTING');
  const failing = work.send(
    listing.id,
    () => Promise.reject(new Error('Circuit open')),
    senderOf(record),
  );
  await expect(failing).rejects.toThrow('Circuit open');
  expect(hopNow(record, hop)).toMatchObject({ state: 'FAILED', reason: 'Circuit open' });
  expect(rowsOf(record, 'SELECT state, error FROM action')).toEqual([
    { state: 'FAILED', error: 'Circuit open' },
  ]);

  work.settle(hop?.id ?? '', 'DONE', null, now());
  setActionState(record, listing.id, 'READY', now());
  work.refuse(listing.id, 'too late', now());
  expect(rowsOf(record, 'SELECT state FROM action')).toEqual([{ state: 'READY' }]);
});

test.each([
  ['RUNNING', ['SENT', 'QUEUED']],
  ['AWAITING_OBSERVATION', ['AWAITING_OBSERVATION', 'QUEUED']],
  ['DONE', ['DONE', 'QUEUED']],
  ['FAILED', ['FAILED', 'STOPPED']],
] as const)('a call that fails while its action is %s leaves the hops %j', async (state, hops) => {
  const chain = putChain(record, 'c1', 'ak', ['DELIST', 'STORE']);
  const delist = putAction(record, chain[0], 'REMOVE_SELL_LISTING');
  const call = async () => {
    setActionState(record, delist.id, state, now());
    throw new Error('database or disk is full');
  };
  await expect(work.send(delist.id, call, senderOf(record))).rejects.toThrow('disk is full');
  expect(states('c1')).toEqual(hops);
});

test('a command with one hop is written once', () => {
  const cancel = () =>
    work.lone(
      'BUY_ORDER_CANCEL',
      { accountId: 'anna', kind: 'BUY_ORDER_CANCEL', now: now(), params: { buyOrderId: '5' } },
      'STRATEGY',
      'c1',
    );
  const first = cancel();
  expect(cancel()).toEqual(first);
  expect(first.id).toBe('c1:0');
  expect(work.params(first)).toEqual({ buyOrderId: '5' });
  expect(command(record, 'c1')).toMatchObject({ state: 'ADMITTED', authority: 'STRATEGY' });
});

test('open hops are found by their command, kind and target', () => {
  work.adoptCommand('d1', 'CSFLOAT_DELIVER', now());
  const sale = work.insert({
    commandId: 'd1',
    accountId: 'anna',
    ordinal: 0,
    kind: 'CSFLOAT_ACCEPT',
    targetId: 'trade',
    now: now(),
  });
  putChain(record, 'c1', 'ak', ['STORE']);
  const ids = (hops: { id: string }[]) => hops.map((hop) => hop.id);
  expect(ids(work.open('anna'))).toHaveLength(2);
  expect(ids(work.open('anna', []))).toHaveLength(2);
  expect(ids(work.open('anna', ['STORE']))).toEqual(['c1:ak:0']);
  expect(ids(work.openOf('anna', ['CSFLOAT_DELIVER']))).toEqual([sale.id]);
  expect(work.openOf('anna', ['CSFLOAT_DELIVER'], ['CSFLOAT_SEND'])).toEqual([]);
  expect(work.openOf('anna', [])).toEqual([]);
  expect(ids(work.openForTarget('anna', 'CSFLOAT_ACCEPT', 'trade'))).toEqual([sale.id]);

  expect(lastDoneAt(record, 'anna', 'CSFLOAT_ACCEPT', 'trade')).toBeNull();
  record.clock.forward(1000);
  work.update(sale.id, { state: 'DONE', offer_id: 'offer' }, now());
  expect(lastDoneAt(record, 'anna', 'CSFLOAT_ACCEPT', 'trade')).toBe(now());
  expect(work.openForTarget('anna', 'CSFLOAT_ACCEPT', 'trade')).toEqual([]);
});

test('pages over work go stale with a hop, and only with one that exists', () => {
  const revision = () =>
    record.raw.prepare("SELECT revision FROM surface_state WHERE surface = 'work'").pluck().get();
  const hop = putChain(record, 'c1', 'ak', ['STORE'])[0];
  expect(revision()).toBe(1);
  work.update('nowhere', { state: 'DONE' }, now());
  work.update(hop?.id ?? '', {}, now());
  expect(revision()).toBe(1);
  work.setState(hop?.id ?? '', 'SENT', now());
  expect(revision()).toBe(2);
});

test('a transfer and a purchase keep what only they have', () => {
  putAccount(record, 'ben');
  const [hop] = putChain(record, 'c1', null, ['SEND']);
  const stepId = hop?.id ?? '';
  putTransferDetail(record, stepId);
  const seen = look(record, 'steam-trade-offers');
  work.updateTransferDetail(stepId, { accepted_at: now(), accepted_obs: seen });
  work.updateTransferDetail(stepId, {});
  expect(transferDetail(record, stepId)).toMatchObject({
    accepted_obs: seen,
    completed_source_obs: null,
  });

  const line = { step_id: stepId, account_id: 'anna', entry_key: 'key', def_index: 1203 };
  const bought = { quantity: 2, unit_price_cents: 249, baseline_quantity: 5, observed_quantity: 0 };
  insertStoreLine(record, { ...line, ...bought, line_index: 1 });
  insertStoreLine(record, { ...line, ...bought, line_index: 0 });
  setObservedQuantity(record, stepId, 1, 2);
  expect(storeLines(record, stepId).map((row) => row.observed_quantity)).toEqual([0, 2]);
});
