import { beforeEach, expect, test } from 'vitest';
import { CsfloatLedger } from '#engine/db/csfloat/csfloat-ledger.ts';
import {
  noon,
  openTestRecord,
  putAccount,
  putItem,
  putObservation,
  putRow,
  type TestRecord,
} from '#engine/db/testing.ts';
import { AssetEvidenceStore } from '#engine/db/trades/evidence.ts';
import { adoptCommand } from '#engine/db/work/commands.ts';
import { insertStep } from '#engine/db/work/steps.ts';
import type { CsfloatListing, CsfloatTrade } from '#shared/venues/csfloat.ts';
import { csfloatPage } from './books.ts';
import { csfloatEligibility } from './eligibility.ts';
import { csfloatOverview, deliveryAccountOf } from './overview.ts';

const seller = '76561198000000001';
const buyer = '76561198000000002';

let record: TestRecord;
let csfloat: CsfloatLedger;

beforeEach(() => {
  record = openTestRecord();
  csfloat = new CsfloatLedger(record);
  putAccount(record, 'anna', { steam_id64: seller });
});

const look = (surface: string, values = {}) => putObservation(record, 'anna', surface, values);
const item = (assetId: string, tradable = 1) => ({
  assetId,
  defIndex: 7,
  quality: 4,
  marketHashName: `AK ${assetId}`,
  tradable,
});
const listing = (listingId: string, assetId: string, state = 'listed'): CsfloatListing => ({
  listingId,
  createdAt: noon,
  type: 'buy_now',
  state,
  priceCents: 500,
  item: item(assetId),
  raw: null,
});

test('each book tells its rows in the same fields', () => {
  putItem(record, 'anna', 'i1', { asset_id: 'a1' });
  csfloat.observeStall('anna', look('csfloat-stall'), [listing('900', 'a1'), listing('901', 'x')]);
  const trade: CsfloatTrade = {
    tradeId: '40',
    listingId: '901',
    sellerSteamId: buyer,
    buyerSteamId: seller,
    listing: listing('901', 'x', 'sold'),
    state: 'pending',
    createdAt: noon,
    acceptedAt: null,
    offerId: '77',
    offerState: 2,
    deadlineAt: noon,
    verificationMode: null,
    verifySaleAt: null,
    tradeToken: null,
  };
  csfloat.publishTrade('anna', trade, look('csfloat-trades'));
  adoptCommand(record, 'c1', 'CSFLOAT_REPRICE', noon);
  insertStep(record, {
    id: 'c1:0',
    commandId: 'c1',
    accountId: 'anna',
    ordinal: 0,
    kind: 'CSFLOAT_REPRICE',
    params: { priceCents: 700 },
    now: noon,
  });

  const unresolved = 'Item identity unresolved';
  expect(csfloatPage(record, 'anna', 'listings').rows).toMatchObject([
    { id: '900', name: 'AK a1', localId: 'i1', state: 'listed', tradable: true, reason: null },
    { id: '901', localId: null, priceCents: 500, tradable: false, reason: unresolved },
  ]);
  expect(csfloatPage(record, 'anna', 'sales').rows).toMatchObject([
    {
      id: '40',
      name: 'AK x',
      state: 'pending',
      offerId: '77',
      deadlineAt: noon,
      reason: 'Purchase',
    },
  ]);
  expect(csfloatPage(record, 'anna', 'operations').rows).toMatchObject([
    { id: 'c1:0', name: 'csfloat_reprice', state: 'QUEUED', priceCents: 700, tradable: false },
  ]);
  expect([deliveryAccountOf(record, 'c1'), deliveryAccountOf(record, 'c1:0')]).toEqual([
    'anna',
    'anna',
  ]);
  expect(deliveryAccountOf(record, 'c2')).toBeNull();
});

test('a book is paged by the hundred until anything is read anew', () => {
  const walk = look('csfloat-inventory');
  const held = Array.from({ length: 101 }, (_, n) => item(String(1000 + n)));
  new AssetEvidenceStore(record).observeCsfloat('anna', held, walk);
  const first = csfloatPage(record, 'anna', 'inventory');
  expect([first.rows.length, first.rows.at(-1)?.id]).toEqual([100, '1099']);
  const second = csfloatPage(record, 'anna', 'inventory', first.nextCursor);
  expect(second.rows.map((row) => row.id)).toEqual(['1100']);
  expect(second.nextCursor).toBeNull();

  const stale = { rows: [], stalePage: true, nextCursor: null };
  expect(csfloatPage(record, 'anna', 'sales', first.nextCursor)).toMatchObject(stale);
  expect(csfloatPage(record, 'anna', 'inventory', 'nonsense')).toMatchObject(stale);
  look('steam-wallet');
  expect(csfloatPage(record, 'anna', 'inventory', first.nextCursor)).toMatchObject(stale);
});

test('an item can be listed when CSFloat holds it, under the same identity, as tradable', () => {
  const verdicts = (...localIds: string[]) =>
    csfloatEligibility(record, 'anna', localIds).map(({ state }) => state);
  putItem(record, 'anna', 'i1', { asset_id: 'a1' });
  putItem(record, 'anna', 'i2', { asset_id: 'a2' });
  putItem(record, 'anna', 'i3', { asset_id: 'a3', def_index: 8 });
  putItem(record, 'anna', 'i4', { asset_id: 'a4' });
  expect(verdicts('i1', 'i1')).toEqual(['unknown']);
  new AssetEvidenceStore(record).observeCsfloat(
    'anna',
    [item('a1'), item('a2', 0), item('a3')],
    look('csfloat-inventory'),
  );
  expect(verdicts('i1', 'i2', 'i3', 'i4')).toEqual([
    'eligible',
    'ineligible',
    'ineligible',
    'absent',
  ]);
  expect(csfloatEligibility(record, 'anna', ['i3'])[0]?.reason).toBe(
    'CSFloat holds this asset under an identity that does not match the item',
  );
  expect(csfloatEligibility(record, 'anna', [])).toEqual([]);
});

test('the overview tells how CSFloat was last read and what a person should look at', () => {
  look('csfloat-stall', { complete: 0, error: 'timeout' });
  const conflict = { account_id: 'anna', reason: 'Listed twice', observed_at: noon };
  putRow(record, 'venue_conflict', { ...conflict, conflict_key: 'duplicate:1' });
  putRow(record, 'venue_conflict', { ...conflict, conflict_key: 'duplicate:2', resolved_at: noon });
  const overview = csfloatOverview(record, 'anna');
  expect(overview.policy).toEqual({ preventDuplicates: true, version: 1 });
  expect(overview.observations.slice(0, 2)).toEqual([
    { surface: 'csfloat-stall', observedAt: noon, complete: false, reason: 'timeout' },
    { surface: 'csfloat-trades', observedAt: null, complete: false, reason: null },
  ]);
  expect(overview.conflicts).toEqual([{ reason: 'Listed twice', observedAt: noon }]);
});
