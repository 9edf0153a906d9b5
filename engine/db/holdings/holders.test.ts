import { beforeEach, expect, test } from 'vitest';
import { observation } from '../reads/observations.ts';
import { openTestRecord, putAccount, putItem, putObservation } from '../testing.ts';
import { type ObservedTrade, upsertExecutedTrade } from '../trades/executed.ts';
import { type TradeLineRow, upsertTradeLine } from '../trades/lines.ts';
import { type ObservedOffer, upsertTradeOffer } from '../trades/offers.ts';
import { seenLine, seenOffer, seenTrade } from '../trades/testing.ts';
import { insertCommand, insertCommandMember, setCommandMember } from '../work/commands.ts';
import { insertStep, updateStep } from '../work/steps.ts';
import { holdersOf } from './holders.ts';
import { linkVanished } from './lineage.ts';

const STRANGER = '76561198999000099';
const DAY_MS = 86_400_000;

let record: ReturnType<typeof openTestRecord>;
let walk: number;

beforeEach(() => {
  record = openTestRecord();
  putAccount(record);
  putItem(record, 'anna', 'i1', { asset_id: 'a1' });
  walk = putObservation(record, 'anna', 'steam-trade-offers');
});

const inDays = (days: number) => new Date(Date.parse(record.now()) + days * DAY_MS).toISOString();

function putOffer(values: Partial<ObservedOffer> = {}): void {
  const stands = { counterparty_steam_id64: STRANGER, expires_at: inDays(14) };
  upsertTradeOffer(record, seenOffer({ observation_id: walk, ...stands, ...values }));
}

function putLine(values: Partial<TradeLineRow> = {}): void {
  upsertTradeLine(record, seenLine({ observation_id: walk, ...values }));
}

function putCommand(id: string, kind: 'ACCOUNT_TRANSFER' | 'CSFLOAT_CREATE'): void {
  const command = { id, correlation_id: id, kind, reject_reason: null, created_at: record.now() };
  insertCommand(record, { ...command, state: 'RUNNING' });
}

/** The transfer of one item to Ben. Answers the hop that sends it. */
function putTransfer(localId: string, assetId: string) {
  putCommand('c1', 'ACCOUNT_TRANSFER');
  insertCommandMember(record, {
    command_id: 'c1',
    account_id: 'anna',
    local_id: localId,
    stack_key: null,
    quantity: 1,
    destination: 'ben',
    price_receive_cents: null,
    state: 'QUEUED',
    input_json: JSON.stringify({ assetId }),
  });
  const of = { commandId: 'c1', accountId: 'anna', ordinal: 1, now: record.now() };
  return insertStep(record, { ...of, kind: 'SEND' });
}

const trade = (values: Partial<ObservedTrade> = {}): ObservedTrade =>
  seenTrade({ observation_id: walk, counterparty_steam_id64: STRANGER, ...values });

const holders = () => holdersOf(record, 'anna', 'i1').map(({ kind }) => kind);

test('an offer that the trader sent holds what it gives until its trade is over', () => {
  putOffer();
  putLine({ side: 'RECEIVE' });
  expect(holders()).toEqual([]);
  putLine();
  expect(holdersOf(record, 'anna', 'i1')).toEqual([
    { kind: 'trade-offer', offerId: '77', status: 'ACTIVE', partner: STRANGER },
  ]);
  // The counter-offer holds the items from now on.
  putOffer({ state_code: 4 });
  expect(holders()).toEqual([]);
  putOffer({ state_code: 3, trade_id: 't1' });
  expect(holders()).toEqual(['trade-offer']);
  upsertExecutedTrade(record, trade());
  expect(holders()).toEqual([]);
});

test('what somebody asks for is held only once that was agreed to', () => {
  putOffer({ direction: 'RECEIVED' });
  putLine();
  expect(holders()).toEqual([]);
  putCommand('c1', 'ACCOUNT_TRANSFER');
  const of = { commandId: 'c1', accountId: 'anna', offerId: '77', ordinal: 2, now: record.now() };
  const accept = insertStep(record, { ...of, kind: 'ACCEPT' });
  expect(holders()).toEqual([]);
  updateStep(record, accept.id, { state: 'AWAITING_OBSERVATION' }, record.now());
  expect(holders()).toEqual(['trade-offer']);
  updateStep(record, accept.id, { state: 'FAILED' }, record.now());
  expect(holders()).toEqual([]);
  putOffer({ direction: 'RECEIVED', state_code: 11, escrow_until: inDays(15) });
  expect(holders()).toEqual(['trade-offer']);
});

test.each([
  ['active', { state_code: 2 }, 14],
  ['to be confirmed', { state_code: 9 }, 14],
  ['in escrow', { state_code: 11, escrow_until: '2026-03-20T12:00:00.000Z' }, 18],
])('an offer that was last seen %s holds nothing after its end', (_state, values, days) => {
  putOffer(values);
  putLine();
  record.clock.forward(days * DAY_MS);
  expect(holders()).toEqual(['trade-offer']);
  record.clock.forward(1);
  expect(holders()).toEqual([]);
});

test('a transfer holds its items from its plan to their arrival', () => {
  const send = putTransfer('i1', 'a1');
  expect(holdersOf(record, 'anna', 'i1')).toEqual([
    {
      kind: 'transfer',
      destination: 'ben',
      work: { commandId: 'c1', stepId: send.id },
      offerStatus: null,
    },
  ]);
  setCommandMember(record, 'c1', 'anna', 'i1', { state: 'REJECTED' });
  expect(holders()).toEqual([]);
  setCommandMember(record, 'c1', 'anna', 'i1', { state: 'QUEUED' });
  putOffer();
  putLine();
  updateStep(record, send.id, { state: 'AWAITING_OBSERVATION', offer_id: '77' }, record.now());
  expect(holders()).toEqual(['transfer', 'trade-offer']);
  updateStep(record, send.id, { state: 'DONE' }, record.now());
  expect(holders()).toEqual([]);
});

test('an item that was seen under its new asset id first is held by the work that has that one', () => {
  const seen = putObservation(record, 'anna', 'gc-inventory');
  const walk = putObservation(record, 'anna', 'gc-inventory');
  const kind = { stable_key: 'rifle', unit_kind: 'individual' };
  const missing = { location: 'MISSING', last_seen_obs: seen };
  putItem(record, 'anna', 'i2', { ...kind, ...missing, asset_id: 'a2' });
  putItem(record, 'anna', 'i3', { ...kind, asset_id: 'a3', first_seen_obs: walk });
  putTransfer('i3', 'a3');
  putCommand('c2', 'CSFLOAT_CREATE');
  const of = { commandId: 'c2', accountId: 'anna', localId: 'i3', ordinal: 0, now: record.now() };
  insertStep(record, { ...of, kind: 'CSFLOAT_CREATE', params: { assetId: 'a3' } });
  const read = observation(record, 'anna', walk);
  if (read) linkVanished(record, 'anna', 'i2', read);
  expect(holdersOf(record, 'anna', 'i2').map((holder) => holder.kind)).toEqual([
    'transfer',
    'csfloat-work',
  ]);
});
