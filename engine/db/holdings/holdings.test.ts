import { beforeEach, describe, expect, test } from 'vitest';
import type { GcItem } from '#shared/venues/gc-items.ts';
import { later } from '../instants.ts';
import { insertObservation } from '../reads/observations.ts';
import { revisionMarks } from '../reads/revisions.ts';
import {
  openTestRecord,
  putAccount,
  putItem,
  putObservation,
  putRow,
  rowsOf,
  type TestRecord,
} from '../testing.ts';
import { releaseSettledListingReservations, releaseUnit } from './allocations.ts';
import { casketQuantity, countMainItems, itemByAssetId, itemByLocalId } from './items.ts';
import { linkTradeLine, localIdsOf, takeBackAlike } from './lineage.ts';
import { setEndReason, setItemLocation } from './places.ts';
import { markSlotSubmitted, releaseSlot, reservedMainSlots, reserveMainSlot } from './slots.ts';
import { skin, weaponCase } from './testing.ts';
import { missUnit, replaceUnits, upsertUnit } from './units.ts';
import { mayComeBack } from './with-market.ts';

let record: TestRecord;
beforeEach(() => {
  record = openTestRecord();
  putAccount(record, 'anna');
  putAccount(record, 'ben');
});

/** A read of the main inventory that began `begun` milliseconds after the clock's time. */
function read(accountId = 'anna', begun = 0, generation: number | null = null, surface?: string) {
  const at = new Date(Date.parse(record.now()) + begun).toISOString();
  return insertObservation(record, {
    accountId,
    surface: surface ?? 'gc-inventory',
    generation,
    startedAt: at,
    finishedAt: at,
    complete: true,
  });
}

function putSteamListing(localId: string, values: object): void {
  const shown = read('anna', 0, null, 'steam-market');
  putRow(record, 'venue_order', {
    ...{ account_id: 'anna', order_id: localId, venue: 'steam', side: 'SELL', local_id: localId },
    ...{ confidence: 'proven', opened_at: record.now(), first_seen_obs: shown },
    ...{ last_seen_obs: shown, gone_obs: read(), ...values },
  });
}

/** A case that was for sale when a look at the inventory missed it. Answers its local id. */
function leftByListing(assetId: string, listing: object): string {
  const localId = upsertUnit(record, 'anna', weaponCase(assetId), read(), 'MAIN');
  putSteamListing(localId, listing);
  missUnit(record, 'anna', localId, read());
  return localId;
}

const unit = (assetId: string, accountId = 'anna') => itemByAssetId(record, accountId, assetId)!;

describe('where a unit lies', () => {
  test.each([
    ['an older generation begun later', 60_000, 5, 'gc-inventory', false],
    ['no generation, begun a millisecond too early', -1, null, 'gc-inventory', false],
    ['no generation, begun at the same instant', 0, null, 'gc-inventory', true],
    ['an event of the generation that placed it', 60_000, 6, 'gc-event', false],
    ['a whole read of that generation begun later', 60_000, 6, 'gc-inventory', true],
    ['a newer generation begun earlier', -1, 7, 'gc-inventory', false],
  ])(
    'is decided by %s: %s ms, generation %s, %s: %s',
    (_read, begun, generation, surface, moves) => {
      const placing = read('anna', 0, 6);
      putItem(record, 'anna', 'knife', { location_obs: placing, location_generation: 6 });
      const later = read('anna', begun, generation, surface);
      setItemLocation(record, 'anna', 'knife', later, 'CASKET', '9');
      expect(itemByLocalId(record, 'anna', 'knife')).toMatchObject(
        moves
          ? { location: 'CASKET', casket_id: '9', location_obs: later, last_seen_obs: later }
          : { location: 'MAIN', casket_id: null, location_obs: placing },
      );
      expect(revisionMarks(record, ['anna'])).toHaveLength(moves ? 1 : 0);
    },
  );

  test('is not held by a read from before the clock was set back', () => {
    const hour = 3_600_000;
    const placing = read('anna', hour, 6);
    putItem(record, 'anna', 'knife', { location_obs: placing, location_generation: 6 });
    setItemLocation(record, 'anna', 'knife', read('anna', 0, 5), 'CASKET', '9');
    expect(itemByLocalId(record, 'anna', 'knife')).toMatchObject({
      location: 'CASKET',
      location_generation: 5,
    });
  });

  test.each([
    ['of a later run', -1, true],
    ['of the same run, but older', 3_600_000, false],
  ])('is told by a number %s, though the clock was set back', (_run, beginsInMs, moves) => {
    const hour = 3_600_000;
    const numberIn = (ms: number) => (Date.parse(record.now()) + ms) * 1000;
    const known = numberIn(hour) + 5;
    const placing = read('anna', -hour, known);
    putItem(record, 'anna', 'knife', { location_obs: placing, location_generation: known });
    setItemLocation(record, 'anna', 'knife', read('anna', 0, numberIn(beginsInMs)), 'CASKET', '9');
    expect(itemByLocalId(record, 'anna', 'knife')?.location).toBe(moves ? 'CASKET' : 'MAIN');
  });

  test('a missing unit keeps the last read that showed it and its first reason', () => {
    const seen = read();
    putItem(record, 'anna', 'knife', { last_seen_obs: seen, location_obs: seen });
    setEndReason(record, 'anna', 'knife', 'too early');
    setItemLocation(record, 'anna', 'knife', read(), 'MISSING');
    setEndReason(record, 'anna', 'knife', 'traded');
    setEndReason(record, 'anna', 'knife', 'eaten');
    expect(itemByLocalId(record, 'anna', 'knife')).toMatchObject({
      location: 'MISSING',
      last_seen_obs: seen,
      end_reason: 'traded',
    });
  });
});

describe('a walk', () => {
  const walk = (observation: number, ...items: GcItem[]) =>
    replaceUnits(record, 'anna', 'MAIN', null, items, observation, true);

  test('keeps known units, adds new ones and misses what it no longer sees', () => {
    walk(read(), skin('1'), weaponCase('2', { quantity: 20 }));
    const first = unit('1');
    expect(countMainItems(record, 'anna')).toBe(21);

    const sticker = [{ defIndex: 113, value: 99 }];
    const second = read();
    walk(second, skin('1', { attributes: sticker }));
    expect(unit('1')).toMatchObject({
      local_id: first.local_id,
      stable_key: first.stable_key,
      group_key: `${first.stable_key}:s0=99`,
      last_seen_obs: second,
    });
    expect(unit('2')).toMatchObject({ location: 'MISSING', last_seen_obs: first.last_seen_obs });

    const third = read();
    walk(third, skin('1', { attributes: sticker }), weaponCase('2'));
    expect(unit('2')).toMatchObject({ location: 'MAIN', end_reason: null, quantity: 1 });
    expect(rowsOf(record, 'SELECT kit_id, observation_id FROM item_accessory')).toEqual([
      { kit_id: 99, observation_id: third },
    ]);
    walk(read(), skin('1'));
    expect(rowsOf(record, 'SELECT * FROM item_accessory')).toEqual([]);
  });

  test.each([
    ['nothing new', [{}, {}], false],
    ['another lock', [{ tradableAfter: '2026-03-09T00:00:00.000Z' }, {}], true],
    ['a name tag', [{ attributes: [{ defIndex: 111, value: 1 }] }, {}], true],
    ['one unit less', [{}], true],
    ['one unit more', [{}, {}, {}], true],
  ])('that shows %s makes open pages stale only if that is news', (_shown, changes, isNews) => {
    const shown = (all: object[]) => all.map((change, id) => ({ ...skin(String(id)), ...change }));
    walk(read(), ...shown([{}, {}]));
    const before = revisionMarks(record, ['anna']);
    walk(read(), ...shown(changes));
    if (isNews) expect(revisionMarks(record, ['anna'])).not.toEqual(before);
    else expect(revisionMarks(record, ['anna'])).toEqual(before);
  });

  test('need not come again for a case that the market gave back to be shown', () => {
    const listed = leftByListing('1', { state: 'ENDED_CANCELLED_BY_US', ended_at: record.now() });
    walk(read(), weaponCase('2'));
    walk(read(), weaponCase('2'), weaponCase('3'));
    putSteamListing(unit('3').local_id, { state: 'OPEN', gone_obs: null });
    const before = revisionMarks(record, ['anna']);
    takeBackAlike(record, 'anna', listed);
    // The newer one is for sale already.
    expect(unit('2').local_id).toBe(listed);
    expect(revisionMarks(record, ['anna'])).not.toEqual(before);
  });

  test('gives each case that was taken off sale one back, also where they left one after the other', () => {
    const ending = { state: 'ENDED_CANCELLED_BY_US', ended_at: record.now() };
    const first = leftByListing('1', ending);
    walk(read(), weaponCase('11'));
    const second = leftByListing('2', ending);
    walk(read(), weaponCase('11'), weaponCase('12'));
    for (const localId of [first, second]) takeBackAlike(record, 'anna', localId);
    expect([unit('11').local_id, unit('12').local_id]).toEqual([first, second]);
  });

  test('of older news is only noted as having seen the unit', () => {
    walk(read('anna', 0, 7), skin('1'));
    const old = read('anna', 1000, 6);
    walk(old, skin('1', { customName: 'Old' }));
    expect(unit('1')).toMatchObject({ location_generation: 7, last_seen_obs: old });
    walk(read('anna', 1000, 6));
    expect(unit('1').location).toBe('MAIN');
    const event = read('anna', 2000, 7, 'gc-event');
    upsertUnit(record, 'anna', skin('1'), event, 'CASKET', '9');
    expect(unit('1')).toMatchObject({ location: 'MAIN', last_seen_obs: old });
  });

  test('of a storage unit misses only what lay in it', () => {
    walk(read(), weaponCase('1'));
    const contents = [weaponCase('2'), weaponCase('3')];
    replaceUnits(record, 'anna', 'CASKET', '9', contents, read(), true);
    replaceUnits(record, 'anna', 'CASKET', '9', contents.slice(1), read(), true);
    expect(rowsOf(record, 'SELECT asset_id, location, casket_id FROM item ORDER BY 1')).toEqual([
      { asset_id: '1', location: 'MAIN', casket_id: null },
      { asset_id: '2', location: 'MISSING', casket_id: '9' },
      { asset_id: '3', location: 'CASKET', casket_id: '9' },
    ]);
    expect(casketQuantity(record, 'anna', '9')).toBe(1);
  });
});

describe('what a unit became', () => {
  const lineage = () =>
    rowsOf(record, 'SELECT account_id, from_local_id, to_local_id, evidence FROM item_lineage');
  const see = (accountId: string, assetId: string) =>
    upsertUnit(record, accountId, skin(assetId), read(accountId), 'MAIN');

  test('is suggested by the one vanished unit that looked like it, never by two', () => {
    const [first, other] = [see('anna', '1'), see('anna', '2')];
    setItemLocation(record, 'anna', first, read(), 'MISSING');
    const heir = see('anna', '3');
    // The item keeps its id in the desk, and the asset that is no more gets another one.
    expect(heir).toBe(first);
    expect(lineage()).toEqual([
      {
        account_id: 'anna',
        from_local_id: unit('1').local_id,
        to_local_id: unit('3').local_id,
        evidence: 'fingerprint',
      },
    ]);
    for (const gone of [first, other]) setItemLocation(record, 'anna', gone, read(), 'MISSING');
    see('anna', '4');
    expect(lineage()).toHaveLength(1);
    expect(rowsOf(record, 'SELECT kind FROM event')).toEqual([{ kind: 'ambiguous-fingerprint' }]);
  });

  const scratched = (assetId: string, kit: number) =>
    skin(assetId, { attributes: [{ defIndex: 113, value: kit }] });

  test('is told by a whole walk, however often the item got a new asset id', () => {
    const walk = (...items: GcItem[]) =>
      replaceUnits(record, 'anna', 'MAIN', null, items, read(), true);
    walk(skin('1'), weaponCase('9'));
    const { local_id: localId } = unit('1');
    walk(scratched('2', 55), weaponCase('9'));
    walk(scratched('3', 77), weaponCase('10'));
    expect(unit('3')).toMatchObject({ local_id: localId, location: 'MAIN', end_reason: null });
    const assets = localIdsOf(record, 'anna', localId).map(
      (id) => itemByLocalId(record, 'anna', id)?.asset_id,
    );
    expect(assets).toEqual(['3', '2', '1']);
    expect(rowsOf(record, 'SELECT local_id, kit_id FROM item_accessory ORDER BY kit_id')).toEqual([
      { local_id: unit('2').local_id, kit_id: 55 },
      { local_id: localId, kit_id: 77 },
    ]);
    // Nothing tells one case from another.
    expect(localIdsOf(record, 'anna', unit('10').local_id)).toHaveLength(1);
  });

  test('is told as well when the new asset is seen before the old one is missed', () => {
    const localId = see('anna', '1');
    upsertUnit(record, 'anna', scratched('2', 55), read(), 'CASKET', '9');
    missUnit(record, 'anna', localId, read());
    expect(unit('2')).toMatchObject({ local_id: localId, location: 'CASKET', casket_id: '9' });
    expect(unit('1')).toMatchObject({ location: 'MISSING', casket_id: null });
    // Nor is it taken for the asset that it had before the last one.
    see('anna', '3');
    missUnit(record, 'anna', localId, read());
    expect(unit('3')).toMatchObject({ local_id: localId, location: 'MAIN' });
  });

  test('after a trade is a unit of its own', () => {
    const given = see('anna', '1');
    see('ben', '8');
    putRow(record, 'item_lineage', {
      account_id: 'ben',
      from_local_id: given,
      to_local_id: unit('8', 'ben').local_id,
      evidence: 'trade-receipt',
      observation_id: read(),
      created_at: record.now(),
    });
    missUnit(record, 'anna', given, read());
    const back = see('anna', '2');
    expect(back).not.toBe(given);
    expect(localIdsOf(record, 'anna', back)).toEqual([back, given]);
  });

  test.each(['unit', 'trade line'])('is proven by the receipt when the %s came first', (first) => {
    const given = see('anna', '1');
    const line = () => {
      const observation_id = putObservation(record, 'ben', 'steam-trade-history');
      putRow(record, 'trade_line', {
        account_id: 'ben',
        line_key: 'trade:1:RECEIVE:1',
        side: 'RECEIVE',
        app_id: 730,
        context_id: '2',
        asset_id: '1',
        new_asset_id: '8',
        class_id: '1',
        instance_id: '0',
        quantity: 1,
        observation_id,
      });
      linkTradeLine(record, '1', '8', observation_id, record.now());
    };
    if (first === 'trade line') line();
    const heir = see('ben', '8');
    if (first === 'unit') line();
    expect(lineage()).toEqual([
      { account_id: 'ben', from_local_id: given, to_local_id: heir, evidence: 'trade-receipt' },
    ]);
    // The giver's next walk finds the unit gone, and by then the desk knows why.
    replaceUnits(record, 'anna', 'MAIN', null, [], read(), true);
    expect(unit('1')).toMatchObject({ location: 'MISSING', end_reason: 'traded' });
  });
});

const CANCELLED = 'ENDED_CANCELLED_EXTERNALLY';
test.each([
  ['taken off the market hours ago may', CANCELLED, -23, true],
  ['taken off the market a day ago may not', CANCELLED, -25, false],
  ['taken off before the clock was set back may not', CANCELLED, 25, false],
  ['whose listing is gone for a reason yet to be told may', 'OPEN', null, true],
  ['whose listing nothing explained may not', 'UNEXPLAINED', null, false],
  ['that was sold may not', 'ENDED_FILLED', -1, false],
])('a missing case %s still come back', (_case, state, endedHours, isAwaited) => {
  const endedAt = endedHours === null ? null : later(record.now(), endedHours * 3_600_000);
  const localId = leftByListing('1', { state, ended_at: endedAt });
  expect(mayComeBack(record, 'anna', localId)).toBe(isAwaited);
});

describe('units claimed for a command', () => {
  beforeEach(() => {
    const observation = read();
    for (const id of ['1', '2']) upsertUnit(record, 'anna', weaponCase(id), observation, 'MAIN');
    record.raw.exec(`UPDATE item SET reserved_command = 'c1'`);
  });

  test('are given back only by that command', () => {
    releaseUnit(record, 'anna', unit('1').local_id, 'c2');
    expect(unit('1').reserved_command).toBe('c1');
    releaseUnit(record, 'anna', unit('1').local_id, 'c1');
    expect(unit('1').reserved_command).toBeNull();
  });

  test('are free again once their listing is decided', () => {
    const at = record.now();
    const command = {
      id: 'c1',
      correlation_id: 'x',
      kind: 'LIST',
      state: 'RUNNING',
      created_at: at,
    };
    putRow(record, 'command', command);
    record.transaction(() => {
      for (const [assetId, state] of [
        ['1', 'DONE'],
        ['2', 'AWAITING_OBSERVATION'],
      ] as const) {
        const times = { created_at: at, updated_at: at, account_id: 'anna' };
        const hop = {
          id: `s${assetId}`,
          command_id: 'c1',
          ordinal: 0,
          kind: 'LIST',
          state: 'SENT',
        };
        putRow(record, 'work_step', { ...hop, ...times, action_id: `a${assetId}` });
        putRow(record, 'action', {
          ...times,
          id: `a${assetId}`,
          kind: 'CREATE_SELL_LISTING',
          target_id: unit(assetId).local_id,
          resource_key: `item:${assetId}`,
          state,
          step_id: `s${assetId}`,
        });
      }
    });
    releaseSettledListingReservations(record, 'anna');
    expect([unit('1').reserved_command, unit('2').reserved_command]).toEqual([null, 'c1']);
  });
});

test('slots are held by retrievals under way and by transfers from own accounts', () => {
  reserveMainSlot(record, 'anna', 'a1');
  reserveMainSlot(record, 'anna', 'a1');
  reserveMainSlot(record, 'anna', 'a2');
  markSlotSubmitted(record, 'anna', 'a1');
  expect(reservedMainSlots(record, 'anna')).toBe(2);
  releaseSlot(record, 'anna', 'a1', true);
  markSlotSubmitted(record, 'anna', 'a1');
  expect(reservedMainSlots(record, 'anna')).toBe(1);

  const at = record.now();
  putRow(record, 'command', {
    id: 'c1',
    correlation_id: 'x',
    kind: 'ACCOUNT_TRANSFER',
    state: 'RUNNING',
    created_at: at,
  });
  const member = { command_id: 'c1', account_id: 'ben', state: 'QUEUED' };
  putRow(record, 'command_member', { ...member, local_id: 'x', quantity: 3 });
  putRow(record, 'command_member', { ...member, local_id: 'y' });
  putRow(record, 'work_step', {
    id: 's1',
    command_id: 'c1',
    account_id: 'ben',
    ordinal: 0,
    kind: 'SEND',
    state: 'SENT',
    created_at: at,
    updated_at: at,
  });
  putRow(record, 'transfer_detail', {
    step_id: 's1',
    account_id: 'ben',
    destination_account_id: 'anna',
    destination_baseline_json: '{}',
  });
  expect(reservedMainSlots(record, 'anna')).toBe(5);
  record.raw.exec("UPDATE work_step SET state = 'DONE'");
  expect(reservedMainSlots(record, 'anna')).toBe(1);
});
