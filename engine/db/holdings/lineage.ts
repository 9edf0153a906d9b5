import type { RecordConnection } from '../connection.ts';
import { addEvent } from '../reads/events.ts';
import type { ObservationRow } from '../reads/observations.ts';
import { touch } from '../reads/revisions.ts';
import { sql } from '../sql.ts';
import { exchangeAccessories } from './accessories.ts';
import { type ItemRow, itemByAssetId, itemByLocalId } from './items.ts';
import { setEndReason } from './places.ts';
import { obstaclesTo } from './use-guards.ts';
import { wasTakenOff } from './with-market.ts';

type Sighting = Pick<ObservationRow, 'id' | 'finished_at'>;

// A unit may get a new asset id with a trade, and the game gives it one when its owner puts a sticker or
// a name on it. Each asset has a row of its own, and the lineage says which became which.

const INSERT = sql`
  INSERT OR IGNORE INTO item_lineage (
    account_id, from_local_id, to_local_id, evidence, observation_id, created_at
  ) VALUES (?, ?, ?, ?, ?, ?)
`;

const EARLIER_IDS = sql`
  WITH RECURSIVE earlier(local_id) AS (
    SELECT @localId
    UNION
    SELECT link.from_local_id
    FROM earlier
    JOIN item_lineage AS link INDEXED BY item_lineage_to
      ON link.account_id = @accountId AND link.to_local_id = earlier.local_id
  )
  SELECT item.local_id
  FROM earlier JOIN item ON item.local_id = earlier.local_id
  WHERE item.account_id = @accountId AND item.local_id <> @localId
  ORDER BY item.last_seen_obs DESC, item.local_id
`;

/** The item's own id and those it had before on this account, newest first. */
export function localIdsOf(
  record: RecordConnection,
  accountId: string,
  localId: string,
): [string, ...string[]] {
  const earlier = record.statement<[object], string>(EARLIER_IDS).pluck();
  return [localId, ...earlier.all({ accountId, localId })];
}

/** The asset ids of an item, its present one first. */
export function assetIdsOf(record: RecordConnection, accountId: string, localId: string): string[] {
  return localIdsOf(record, accountId, localId).flatMap(
    (id) => itemByLocalId(record, accountId, id)?.asset_id ?? [],
  );
}

const HEIR = sql`
  SELECT to_local_id FROM item_lineage INDEXED BY item_lineage_from
  WHERE from_local_id = ? AND account_id = ? AND evidence = 'fingerprint'
`;

/** The item that has this asset id, or that had it before it got another. */
export function itemOfAsset(
  record: RecordConnection,
  accountId: string,
  assetId: string,
): ItemRow | undefined {
  const item = itemByAssetId(record, accountId, assetId);
  if (item?.location !== 'MISSING') return item;
  const heir = record
    .statement<[string, string], string>(HEIR)
    .pluck()
    .get(item.local_id, accountId);
  return heir === undefined ? item : (itemByLocalId(record, accountId, heir) ?? item);
}

// What the market keeps is as good as vanished. An asset that another has followed already is only
// what the item was before.
const VANISHED_TWINS = sql`
  SELECT vanished.local_id
  FROM item AS arrived
  CROSS JOIN item AS vanished INDEXED BY item_account_paint_wear
    ON vanished.account_id = arrived.account_id AND vanished.paint_wear = arrived.paint_wear
      AND vanished.stable_key = arrived.stable_key AND vanished.local_id <> arrived.local_id
  WHERE arrived.local_id = ? AND vanished.location IN ('MISSING', 'MAIN')
    AND (vanished.location = 'MISSING' OR vanished.end_reason IS NOT NULL)
    AND NOT EXISTS (
      SELECT 1 FROM item_lineage AS link INDEXED BY item_lineage_from
      WHERE link.from_local_id = vanished.local_id AND link.account_id = vanished.account_id
        AND link.evidence = 'fingerprint'
    )
  ORDER BY vanished.local_id
`;

/**
 * Links a new unit to the one vanished unit of the account that looked exactly like it. Answers the
 * local id that the unit has from now on.
 */
export function linkArrival(
  record: RecordConnection,
  accountId: string,
  localId: string,
  stableKey: string,
  assetId: string,
  read: Sighting,
): string {
  const twins = record.statement<[string], string>(VANISHED_TWINS).pluck().all(localId);
  const [twin] = twins;
  if (twin === undefined) return localId;
  if (twins.length === 1) return succeed(record, accountId, twin, localId, read);
  const event = { assetId, localId, stableKey, candidateLocalIds: twins };
  addEvent(record, accountId, 'ambiguous-fingerprint', event, read.finished_at);
  return localId;
}

const ARRIVED_TWINS = sql`
  SELECT arrived.local_id
  FROM item AS vanished
  CROSS JOIN item AS arrived INDEXED BY item_account_paint_wear
    ON arrived.account_id = vanished.account_id AND arrived.paint_wear = vanished.paint_wear
      AND arrived.stable_key = vanished.stable_key AND arrived.location IN ('MAIN', 'CASKET')
      AND arrived.first_seen_obs > vanished.last_seen_obs
  WHERE vanished.local_id = ? AND vanished.location = 'MISSING'
    AND vanished.unit_kind = 'individual'
    AND NOT EXISTS (
      SELECT 1 FROM item_lineage AS link
      WHERE link.account_id = arrived.account_id AND link.to_local_id = arrived.local_id
    )
  LIMIT 2
`;

/** The same for a unit that vanishes only after the one that it became was seen. */
export function linkVanished(
  record: RecordConnection,
  accountId: string,
  localId: string,
  read: Sighting,
): void {
  const twins = record.statement<[string], string>(ARRIVED_TWINS).pluck().all(localId);
  const [twin] = twins;
  if (twin !== undefined && twins.length === 1) succeed(record, accountId, localId, twin, read);
}

// Nothing tells one case from another. So what the market gives back for a case taken off sale is the
// first of its kind that came since it left: the later ones may be all that is left for one that left
// later. An old page may show its listing even after that.
const ALIKE_ARRIVED = sql`
  SELECT arrived.local_id AS localId, arrived.first_seen_obs AS id
  FROM item AS vanished
  JOIN item AS arrived INDEXED BY item_stable_lookup
    ON arrived.account_id = vanished.account_id AND arrived.stable_key = vanished.stable_key
      AND arrived.unit_kind = 'fungible' AND arrived.location = 'MAIN'
      AND arrived.first_seen_obs > vanished.last_seen_obs
  WHERE vanished.local_id = ? AND vanished.location = 'MISSING'
  ORDER BY arrived.first_seen_obs
`;

/**
 * For work that waits for a case taken off sale: finds the one that the market has given back for it,
 * once it has come. One that its owner has begun something with is left to that.
 */
export function takeBackAlike(record: RecordConnection, accountId: string, localId: string): void {
  if (!wasTakenOff(record, accountId, localId)) return;
  const alike = record
    .statement<[string], { localId: string; id: number }>(ALIKE_ARRIVED)
    .all(localId)
    .find((one) => obstaclesTo(record, accountId, one.localId, 'account-transfer').length === 0);
  if (alike === undefined) return;
  succeed(record, accountId, localId, alike.localId, { id: alike.id, finished_at: record.now() });
}

/**
 * Notes that one unit became the other. What its owner changed by hand is still the same item to all
 * work, orders and promises, so it keeps its local id, and the other id goes to the asset that is no
 * more. What came back from a trade has a new life, and stays apart.
 */
function succeed(
  record: RecordConnection,
  accountId: string,
  from: string,
  to: string,
  read: Sighting,
): string {
  const link = (earlier: string, later: string) =>
    record
      .statement(INSERT)
      .run(accountId, earlier, later, 'fingerprint', read.id, read.finished_at);
  if (wasTradedAway(record, from)) {
    link(from, to);
    return to;
  }
  exchangeAssets(record, accountId, from, to);
  link(to, from);
  return from;
}

// Not what makes the two alike, and not when the item was seen first.
const GIVE_ASSET = sql`
  UPDATE item SET
    asset_id = @asset_id, location = @location, casket_id = @casket_id, kit = @kit,
    group_key = @group_key, quantity = @quantity, attributes_json = @attributes_json,
    tradable_after = @tradable_after, trade_protected_until = @trade_protected_until,
    last_seen_obs = @last_seen_obs, location_obs = @location_obs,
    location_generation = @location_generation, end_reason = @end_reason
  WHERE local_id = @local_id
`;

function exchangeAssets(
  record: RecordConnection,
  accountId: string,
  first: string,
  second: string,
): void {
  const [one, other] = [first, second].map((localId) => itemByLocalId(record, accountId, localId));
  if (one === undefined || other === undefined) return;
  const give = record.statement(GIVE_ASSET);
  // No two rows may have the same asset, not even for a moment.
  give.run({ ...one, asset_id: null });
  give.run({ ...one, local_id: second, location: 'MISSING', end_reason: null });
  give.run({ ...other, local_id: first });
  exchangeAccessories(record, accountId, first, second);
  touch(record, accountId, 'item');
}

const LOOKALIKES = sql`
  SELECT arrived.*
  FROM item AS given
  JOIN item AS arrived INDEXED BY item_account_paint_wear
    ON arrived.account_id = ? AND arrived.paint_wear = given.paint_wear
      AND arrived.stable_key = given.stable_key AND arrived.location <> 'MISSING'
  WHERE given.account_id = ? AND given.asset_id = ?
`;

/**
 * What an asset that one own account has given another is there. Steam no longer tells its new id, nor whether
 * it takes one. It has its old id, or else is found by its looks if it is one of a kind.
 */
export function handedOver(
  record: RecordConnection,
  giverId: string,
  receiverId: string,
  assetId: string,
): ItemRow | undefined {
  const kept = itemByAssetId(record, receiverId, assetId);
  if (kept && kept.location !== 'MISSING') return kept;
  const alike = record.statement<[string, string, string], ItemRow>(LOOKALIKES);
  const [item, other] = alike.all(receiverId, giverId, assetId);
  return other === undefined ? item : undefined;
}

const GIVEN_UNIT = sql`
  SELECT account_id, local_id FROM item INDEXED BY item_asset
  WHERE asset_id = ? AND local_id <> ?
  LIMIT 1
`;

/** Links a unit to the one that a trade took away for it, on whichever account that was. */
function linkReceipt(
  record: RecordConnection,
  accountId: string,
  toLocalId: string,
  fromAssetId: string,
  observationId: number,
  at: string,
): void {
  const given = record.statement<[string, string], Unit>(GIVEN_UNIT).get(fromAssetId, toLocalId);
  const to = { account_id: accountId, local_id: toLocalId };
  if (given !== undefined) linkTraded(record, given, to, observationId, at);
}

type Unit = Pick<ItemRow, 'account_id' | 'local_id'>;

function linkTraded(
  record: RecordConnection,
  given: Unit,
  { account_id: accountId, local_id: localId }: Unit,
  observationId: number,
  at: string,
): void {
  record
    .statement(INSERT)
    .run(accountId, given.local_id, localId, 'trade-receipt', observationId, at);
  setEndReason(record, given.account_id, given.local_id, 'traded');
}

/** Links such an asset to what it is now, and answers that if it is known. */
export function linkHandedOver(
  record: RecordConnection,
  giverId: string,
  receiverId: string,
  assetId: string,
  observationId: number,
): ItemRow | undefined {
  const given = itemByAssetId(record, giverId, assetId);
  const arrived = handedOver(record, giverId, receiverId, assetId);
  if (given && arrived) linkTraded(record, given, arrived, observationId, record.now());
  return arrived;
}

const GIVEN_FOR = sql`
  SELECT DISTINCT asset_id FROM trade_line INDEXED BY trade_line_new_asset WHERE new_asset_id = ?
`;

/** For a unit seen for the first time: the trade that names its asset may be known already. */
export function linkKnownReceipts(
  record: RecordConnection,
  accountId: string,
  localId: string,
  assetId: string,
  observationId: number,
  at: string,
): void {
  for (const given of record.statement<[string], string>(GIVEN_FOR).pluck().all(assetId)) {
    linkReceipt(record, accountId, localId, given, observationId, at);
  }
}

const HOLDERS = sql`
  SELECT account_id, local_id FROM item INDEXED BY item_asset WHERE asset_id = ?
`;

/** For a trade line that names the new asset: its unit may have been seen already. */
export function linkTradeLine(
  record: RecordConnection,
  fromAssetId: string,
  toAssetId: string,
  observationId: number,
  at: string,
): void {
  record.transaction(() => {
    const holders = record
      .statement<[string], { account_id: string; local_id: string }>(HOLDERS)
      .all(toAssetId);
    for (const { account_id, local_id } of holders) {
      linkReceipt(record, account_id, local_id, fromAssetId, observationId, at);
    }
  });
}

// A trade that was reversed has brought the item back, and it was seen here since.
const TRADED_AWAY = sql`
  SELECT 1
  FROM item JOIN item_lineage AS link INDEXED BY item_lineage_from
    ON link.from_local_id = item.local_id AND link.evidence = 'trade-receipt'
  WHERE item.local_id = ? AND link.observation_id > item.last_seen_obs
  LIMIT 1
`;

export function wasTradedAway(record: RecordConnection, localId: string): boolean {
  return record.statement(TRADED_AWAY).get(localId) !== undefined;
}
