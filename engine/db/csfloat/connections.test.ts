import { beforeEach, expect, test } from 'vitest';
import { updateStep } from '#engine/db/work/steps.ts';
import { putChain } from '#engine/db/work/testing.ts';
import { noon, openTestRecord, putAccount, putObservation, putRow } from '../testing.ts';
import { parseRestrictions, suspensionOf } from './account-flags.ts';
import { VenueConnectionStore } from './connections.ts';
import { csfloatDeliveryStatus } from './delivery-view.ts';

let record: ReturnType<typeof openTestRecord>;

beforeEach(() => {
  record = openTestRecord();
  putAccount(record);
});

test('a disconnect keeps what was read, and keeps it from being used', () => {
  const store = new VenueConnectionStore(record);
  const later = '2026-03-03T12:00:00.000Z';
  const connect = (generation: number, now: string) =>
    store.connect({
      accountId: 'anna',
      venue: 'csfloat',
      remoteSteamId: '1',
      credentialRef: `csfloat-api-key:anna:${generation}`,
      credentialVersion: generation,
      generation,
      now,
    });
  expect(store.connection('anna')).toBeUndefined();
  connect(1, noon);
  store.publishStatus({
    account_id: 'anna',
    observation_id: putObservation(record, 'anna', 'csfloat-account-status', { generation: 1 }),
    observed_at: noon,
    remote_steam_id: '1',
    available_cents: 5,
    pending_cents: null,
    flags_json: `{"suspended_until":"${later}"}`,
  });
  expect(store.currentStatus('anna')?.available_cents).toBe(5);
  expect(store.restriction('anna', noon)).toEqual({
    kind: 'suspended',
    until: later,
    state: 'suspended',
  });

  expect(store.disconnect('anna', 'csfloat', 'disconnect', later)).toBe(2);
  expect(store.connection('anna')).toMatchObject({
    status: 'DISCONNECTED',
    credential_ref: 'csfloat-api-key:anna:1',
  });
  expect(store.status('anna')).toBeDefined();
  expect(store.currentStatus('anna')).toBeUndefined();
  expect(store.restriction('anna', noon)).toBeNull();
  store.disconnect('anna', 'csfloat', 'forget', later);
  expect(store.connection('anna')).toMatchObject({
    credential_ref: null,
    credential_version: 1,
    status_reason: 'forgotten',
  });
  connect(4, later);
  expect(store.connection('anna')).toMatchObject({ status: 'CONNECTED', connected_at: noon });
});

test.each([
  ['2026-03-01T00:00:00Z', 'ended'],
  ['2026-03-02T12:30:00Z', 'stale'],
  ['2026-03-09T00:00:00Z', 'suspended'],
  ['soon', undefined],
  [undefined, undefined],
])('a suspension until %s is %s an hour after the read', (until, state) => {
  const told = suspensionOf({ suspended_until: until }, noon, '2026-03-02T13:00:00.000Z');
  expect(told?.state).toBe(state);
});

test('restrictions that cannot be read are left out', () => {
  expect(
    parseRestrictions(`[{"createdAt":"${noon}","category":"x"},{"category":"y"},null]`),
  ).toEqual([{ createdAt: noon, category: 'x' }]);
  expect(parseRestrictions('{}')).toEqual([]);
});

test('a delivery is told by the hop a person needs to hear of', () => {
  putRow(record, 'command', {
    id: 'd1',
    correlation_id: 'x',
    kind: 'CSFLOAT_DELIVER',
    state: 'RUNNING',
    created_at: noon,
  });
  const [accept, send, notify] = putChain(record, 'd1', 'i1', [
    'CSFLOAT_ACCEPT',
    'CSFLOAT_SEND',
    'CSFLOAT_NOTIFY',
  ]).map((hop) => hop.id) as [string, string, string];
  const told = () => {
    const view = csfloatDeliveryStatus(record, 'd1');
    return [view?.state, view?.error];
  };
  const read = putObservation(record, 'anna', 'csfloat-trades');
  updateStep(record, accept, { state: 'DONE', params_json: '{"tradeId":"40"}' }, noon);
  expect(told()).toEqual(['QUEUED', null]);
  updateStep(record, send, { state: 'AWAITING_OBSERVATION', offer_id: '77' }, noon);
  expect(told()).toEqual(['AWAITING_OBSERVATION', null]);
  putRow(record, 'trade_offer', {
    account_id: 'anna',
    offer_id: '77',
    counterparty_steam_id64: '1',
    direction: 'SENT',
    state_code: 9,
    status: 'PENDING_CONFIRMATION',
    created_at: noon,
    updated_at: noon,
    first_seen_obs: read,
    last_seen_obs: read,
  });
  expect(told()).toEqual(['AWAITING_CONFIRMATION', null]);
  updateStep(record, notify, { state: 'FAILED', reason: 'no answer' }, noon);
  expect(told()).toEqual(['BLOCKED', 'no answer']);

  putRow(record, 'csfloat_trade', {
    account_id: 'anna',
    trade_id: '40',
    listing_id: '900',
    asset_id: 'a1',
    state_word: 'failed',
    seller_steam_id: '1',
    data_json: '{"offerState":3}',
    observation_id: read,
  });
  expect(told()).toEqual([
    'CANCELLED',
    'Reversed: Steam returned the item and CSFloat refunded the buyer',
  ]);
  expect(csfloatDeliveryStatus(record, 'unknown')).toBeNull();
});
