import { beforeEach, expect, test } from 'vitest';
import type { StepState } from '#engine/db/schema/alphabets.ts';
import { insertCommand, insertCommandMember } from '#engine/db/work/commands.ts';
import { insertStep, type StepRow, updateStep } from '#engine/db/work/steps.ts';
import { noon, openTestRecord, putAccount, putObservation, putRow, rowsOf } from '../testing.ts';
import type { TradeOfferRow } from './offers.ts';
import { TransferBatches } from './transfer-batches.ts';
import { transferWords } from './transfers.ts';

const hop = (state: StepState, reason: string | null = null) => ({ state, reason }) as StepRow;
const offer = (state_code: number, status: string) =>
  ({ state_code, status }) as unknown as TradeOfferRow;

const nothing = {
  retrieves: [],
  accept: undefined,
  cancel: undefined,
  offer: undefined,
  isConfirmedByEmail: false,
  acceptNeedsConfirmation: false,
};
const sent = { ...nothing, send: hop('AWAITING_OBSERVATION') };
const active = { ...sent, offer: offer(2, 'ACTIVE') };

test.each([
  ['done, whatever became of the offer', { ...active, send: hop('DONE') }, 'DONE', null],
  [
    'refused, then declined',
    {
      ...nothing,
      send: hop('FAILED'),
      accept: hop('FAILED', 'no'),
      offer: offer(7, 'DECLINED'),
    },
    'ENDED',
    'Offer declined',
  ],
  ['stopped before it was sent', { ...nothing, send: hop('STOPPED', 'x') }, 'FAILED', 'x'],
  [
    'a retrieve that failed',
    { ...nothing, retrieves: [hop('FAILED', 'gone')], send: hop('STOPPED', 'later') },
    'FAILED',
    'gone',
  ],
  [
    'a retrieve under way',
    { ...nothing, retrieves: [hop('SENT')], send: hop('QUEUED', 'told') },
    'RETRIEVING',
    'told',
  ],
  ['not sent yet', { ...nothing, send: hop('QUEUED') }, 'READY', null],
  ['sent and never shown', sent, 'AWAITING_OBSERVATION', 'Waiting for Steam to show the offer'],
  [
    'waiting for the phone',
    { ...sent, offer: offer(9, 'PENDING_CONFIRMATION') },
    'NEEDS_CONFIRMATION',
    'Confirm this offer on the sender’s phone',
  ],
  [
    'waiting for the link to be opened',
    { ...sent, offer: offer(9, 'PENDING_CONFIRMATION'), isConfirmedByEmail: true },
    'NEEDS_CONFIRMATION',
    'Confirm this offer with the link that Steam e-mailed its sender',
  ],
  [
    'being cancelled',
    { ...active, cancel: hop('SENT') },
    'CANCELLING',
    'Waiting for Steam to show the offer as cancelled',
  ],
  ['not accepted', { ...active, accept: hop('FAILED', 'no') }, 'ACCEPT_BLOCKED', 'no'],
  [
    'accepting',
    { ...active, accept: hop('QUEUED') },
    'ACCEPTING',
    'Accepting on the destination account',
  ],
  [
    'accepted, and the phone must say so',
    { ...active, accept: hop('SENT'), acceptNeedsConfirmation: true },
    'ACCEPT_CONFIRMATION',
    'Confirm acceptance on the destination account',
  ],
  ['standing', active, 'ACTIVE', null],
])('%s', (_what, hops, state, reason) => {
  expect(transferWords(hops)).toEqual({ state, reason });
});

let record: ReturnType<typeof openTestRecord>;
let transfers: TransferBatches;

beforeEach(() => {
  record = openTestRecord();
  transfers = new TransferBatches(record);
  for (const id of ['anna', 'ben', 'cleo']) putAccount(record, id);
});

function putTransfer(source: string, quantity: number): string {
  if (rowsOf(record, 'SELECT 1 FROM command').length === 0) {
    insertCommand(record, {
      id: 'c1',
      correlation_id: 'x',
      kind: 'ACCOUNT_TRANSFER',
      state: 'ADMITTED',
      reject_reason: null,
      created_at: noon,
    });
  }
  insertCommandMember(record, {
    command_id: 'c1',
    account_id: source,
    local_id: `i:${source}`,
    stack_key: null,
    quantity,
    destination: 'ben',
    price_receive_cents: null,
    state: 'QUEUED',
    input_json: JSON.stringify({ assetId: `a:${source}`, quantity }),
  });
  const id = `c1:${source}:send`;
  insertStep(record, {
    id,
    commandId: 'c1',
    accountId: source,
    ordinal: 1,
    kind: 'SEND',
    now: noon,
  });
  putRow(record, 'transfer_detail', {
    step_id: id,
    account_id: source,
    destination_account_id: 'ben',
    destination_baseline_json: '[]',
  });
  return id;
}

test('a transfer is complete when every account has delivered, and partial when one has not', () => {
  const command = () => rowsOf(record, 'SELECT state, observed_completed FROM command')[0];
  const anna = putTransfer('anna', 3);
  const cleo = putTransfer('cleo', 2);
  expect(transfers.batch('c1', 'anna')).toMatchObject({
    destination_account_id: 'ben',
    state: 'READY',
    assets_json: '[{"assetId":"a:anna","quantity":3}]',
  });
  expect(transfers.batch('c1', 'ben')).toBeNull();
  updateStep(record, anna, { state: 'DONE' }, noon);
  transfers.progress('c1');
  expect(command()).toEqual({ state: 'RUNNING', observed_completed: 3 });
  updateStep(record, cleo, { state: 'FAILED' }, noon);
  transfers.progress('c1');
  expect(command()).toEqual({ state: 'PARTIAL', observed_completed: 3 });
  updateStep(record, cleo, { state: 'DONE' }, noon);
  transfers.progress('c1');
  expect(command()).toEqual({ state: 'COMPLETE', observed_completed: 5 });
});

test('only the latest read of a surface can be fresh', () => {
  const now = '2026-03-02T12:05:00.000Z';
  const whole = putObservation(record, 'anna', 'gc-inventory', { started_at: noon });
  expect(transfers.fresh('anna', 'gc-inventory', now)?.id).toBe(whole);
  expect(transfers.fresh('anna', 'gc-inventory', '2026-03-02T12:05:00.001Z')).toBeNull();
  expect(transfers.fresh('anna', 'gc-inventory', '2026-03-02T11:59:59.999Z')).toBeNull();
  putObservation(record, 'anna', 'gc-inventory', { started_at: now, complete: 0 });
  expect(transfers.fresh('anna', 'gc-inventory', now)).toBeNull();
});

test.each([
  ['{"needs_email_confirmation":true}', { needs_email_confirmation: true }],
  ['[1]', {}],
  ['null', {}],
  ['not json', {}],
])('the answer %s is read as %o', (response, answer) => {
  putRow(record, 'desired_state', {
    id: 'g1',
    account_id: 'anna',
    target_kind: 'holding',
    target_id: 'i1',
    version: 1,
    intent: 'HUMAN',
    params_json: '{}',
    created_at: noon,
  });
  putRow(record, 'action', {
    id: 'a1',
    account_id: 'anna',
    kind: 'trade.accept',
    target_id: '77',
    desired_id: 'g1',
    state: 'AWAITING_OBSERVATION',
    resource_key: 'trade.accept:77',
    created_at: noon,
    updated_at: noon,
  });
  expect(transfers.attemptResponse('a1')).toEqual({});
  putRow(record, 'attempt', {
    id: 't1',
    action_id: 'a1',
    started_at: noon,
    response_ref: response,
  });
  expect(transfers.attemptResponse('a1')).toEqual(answer);
});

test('an account can be sent offers once its trade link was read', () => {
  expect(transfers.link('anna')).toBeNull();
  record.raw
    .prepare(`UPDATE account SET steam_id64 = '76561198000000001', trade_token = 'tok',
      trade_token_obs = 4 WHERE id = 'anna'`)
    .run();
  expect(transfers.link('anna')).toEqual({
    partner_account_id: '39734273',
    token: 'tok',
    observation_id: 4,
  });
});
