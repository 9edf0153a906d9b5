import { randomUUID } from 'node:crypto';
import { kitOf } from '#shared/items/keys.ts';
import type { GcItem } from '#shared/venues/gc-items.ts';
import type { RecordConnection } from '../connection.ts';
import { type ObservationRow, observation } from '../reads/observations.ts';
import { touch } from '../reads/revisions.ts';
import { sql } from '../sql.ts';
import { confirmAccessories, insertAccessories, replaceAccessories } from './accessories.ts';
import { type ItemRow, itemByAssetId } from './items.ts';
import {
  attributesRecord,
  groupKeyOf,
  isIndividualUnit,
  stableKeyOf,
  tradeProtectionEnd,
} from './keys.ts';
import { linkArrival, linkKnownReceipts, linkVanished, wasTradedAway } from './lineage.ts';
import { mayPlace, setEndReason, setItemLocation } from './places.ts';
import { leaveWithMarket, missedSinceListed } from './with-market.ts';

/** One read of one place, and the reads that placed its units before, each fetched once. */
interface Sighting {
  accountId: string;
  read: ObservationRow;
  location: 'MAIN' | 'CASKET';
  casketId: string | null;
  placing: Map<number, ObservationRow | undefined>;
  /** Whether it showed anything that the record did not say yet. Most walks show nothing new. */
  hasNews: boolean;
}

function sightingOf(
  record: RecordConnection,
  accountId: string,
  observationId: number,
  location: 'MAIN' | 'CASKET',
  casketId: string | null,
): Sighting {
  const read = observation(record, accountId, observationId);
  if (read === undefined) {
    throw new Error(`The record has no read ${observationId} of account ${accountId}.`);
  }
  return {
    accountId,
    read,
    location,
    casketId: location === 'CASKET' ? casketId : null,
    placing: new Map(),
    hasNews: false,
  };
}

function placingRead(
  record: RecordConnection,
  sighting: Sighting,
  unit: ItemRow,
): ObservationRow | undefined {
  const id = unit.location_obs;
  if (id === null) return undefined;
  if (!sighting.placing.has(id)) {
    sighting.placing.set(id, observation(record, sighting.accountId, id));
  }
  return sighting.placing.get(id);
}

const SEEN = sql`UPDATE item SET last_seen_obs = ? WHERE local_id = ?`;

const INSERT = sql`
  INSERT INTO item (
    local_id, account_id, def_index, paint_index, paint_wear, paint_seed, quality, stable_key,
    asset_id, unit_kind, first_seen_obs, kit, group_key, location, casket_id, quantity,
    attributes_json, tradable_after, trade_protected_until, last_seen_obs, location_obs,
    location_generation
  ) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)
`;

// Most units of a walk are as they were, and lie where they lay. Leaving the columns of the indexes out
// of their updates spares rewriting those indexes for each of them.
const UNCHANGED = sql`
  UPDATE item SET
    last_seen_obs = ?, location_obs = ?, location_generation = COALESCE(?, location_generation),
    end_reason = NULL
  WHERE local_id = ?
`;

const STAYED = sql`
  UPDATE item SET
    quantity = ?, attributes_json = ?, tradable_after = ?, trade_protected_until = ?,
    last_seen_obs = ?, location_obs = ?, location_generation = COALESCE(?, location_generation),
    end_reason = NULL
  WHERE local_id = ?
`;

const CHANGED = sql`
  UPDATE item SET
    kit = ?, group_key = ?, location = ?, casket_id = ?,
    quantity = ?, attributes_json = ?, tradable_after = ?, trade_protected_until = ?,
    last_seen_obs = ?, location_obs = ?, location_generation = COALESCE(?, location_generation),
    end_reason = NULL
  WHERE local_id = ?
`;

/** What a read tells of a unit: where it lies, and how it is. */
function told({ location, casketId, read }: Sighting, item: GcItem) {
  return {
    place: [kitOf(item), groupKeyOf(item), location, casketId],
    state: [
      item.quantity ?? 1,
      attributesRecord(item),
      item.tradableAfter ?? null,
      tradeProtectionEnd(item),
      read.id,
      read.id,
      read.generation,
    ],
  } as const;
}

/** Stores a unit that the desk knows, and answers its local id; nothing of any other. */
function storeKnown(
  record: RecordConnection,
  sighting: Sighting,
  item: GcItem,
): string | undefined {
  const { accountId, read } = sighting;
  const known = itemByAssetId(record, accountId, item.id);
  if (known === undefined) return undefined;
  const { local_id: localId } = known;
  if (!mayPlace(known, read, placingRead(record, sighting, known), record.now())) {
    // Older news cannot move the unit, but a walk has seen it all the same.
    if (read.surface !== 'gc-event') record.statement(SEEN).run(read.id, localId);
    return localId;
  }
  const { place, state } = told(sighting, item);
  const [kit, groupKey, location, casketId] = place;
  const stayed =
    known.kit === kit &&
    known.group_key === groupKey &&
    known.location === location &&
    known.casket_id === casketId;
  const [quantity, attributes, tradableAfter, protectedUntil, ...seen] = state;
  const isAsBefore =
    stayed &&
    known.quantity === quantity &&
    known.attributes_json === attributes &&
    known.tradable_after === tradableAfter &&
    known.trade_protected_until === protectedUntil;
  sighting.hasNews ||= !isAsBefore;
  if (isAsBefore) record.statement(UNCHANGED).run(...seen, localId);
  else if (stayed) record.statement(STAYED).run(...state, localId);
  else record.statement(CHANGED).run(...place, ...state, localId);
  if (known.attributes_json === attributes) confirmAccessories(record, known, read.id);
  else replaceAccessories(record, accountId, localId, item, read.id);
  return localId;
}

/**
 * An id that begins with the time, as version 7 of UUIDs does. A thousand new units lie together in each
 * index over their ids that way, where random ones would have a thousand pages of it written.
 */
function newLocalId(now: string): string {
  const time = Date.parse(now).toString(16).padStart(12, '0');
  return `${time.slice(0, 8)}-${time.slice(8)}-7${randomUUID().slice(15)}`;
}

/** Stores a unit whose asset was never seen before, and answers its local id. */
function storeNew(record: RecordConnection, sighting: Sighting, item: GcItem): string {
  const { accountId, read } = sighting;
  sighting.hasNews = true;
  const rowId = newLocalId(record.now());
  const individual = isIndividualUnit(item);
  const stableKey = stableKeyOf(item);
  const { place, state } = told(sighting, item);
  record
    .statement(INSERT)
    .run(
      rowId,
      accountId,
      item.defIndex,
      item.paintIndex ?? null,
      item.paintWear ?? null,
      item.paintSeed ?? null,
      item.quality,
      stableKey,
      item.id,
      individual ? 'individual' : 'fungible',
      read.id,
      ...place,
      ...state,
    );
  insertAccessories(record, accountId, rowId, item, read.id);
  const localId = individual
    ? linkArrival(record, accountId, rowId, stableKey, item.id, read)
    : rowId;
  linkKnownReceipts(record, accountId, localId, item.id, read.id, read.finished_at);
  return localId;
}

/** Stores one sighting of one unit. */
export function upsertUnit(
  record: RecordConnection,
  accountId: string,
  item: GcItem,
  observationId: number,
  location: 'MAIN' | 'CASKET',
  casketId: string | null = null,
): string {
  return record.transaction(() => {
    const sighting = sightingOf(record, accountId, observationId, location, casketId);
    const localId = storeKnown(record, sighting, item) ?? storeNew(record, sighting, item);
    if (sighting.hasNews) touch(record, accountId, 'item');
    return localId;
  });
}

/**
 * Stores what a walk saw in one place. With `sweep` the walk was complete, so what it did not show
 * is no longer there.
 */
export function replaceUnits(
  record: RecordConnection,
  accountId: string,
  location: 'MAIN' | 'CASKET',
  casketId: string | null,
  items: readonly GcItem[],
  observationId: number,
  sweep: boolean,
): void {
  record.transaction(() => {
    const sighting = sightingOf(record, accountId, observationId, location, casketId);
    const arrived = items.filter((item) => storeKnown(record, sighting, item) === undefined);
    // Before what is new is stored, so that an item which got a new asset id is found again.
    if (sweep) sweepUnseen(record, sighting);
    for (const item of arrived) storeNew(record, sighting, item);
    if (sighting.hasNews) touch(record, accountId, 'item');
  });
}

const UNSEEN = sql`
  SELECT local_id FROM item INDEXED BY item_casket_page
  WHERE account_id = ? AND location = ? AND casket_id IS ? AND last_seen_obs <> ?
`;

function sweepUnseen(record: RecordConnection, sighting: Sighting): void {
  const { accountId, location, casketId, read } = sighting;
  const unseen = record
    .statement<[string, string, string | null, number], string>(UNSEEN)
    .pluck()
    .all(accountId, location, casketId, read.id);
  for (const localId of unseen) {
    missUnit(record, accountId, localId, read.id, casketId);
  }
}

/** Notes that a read shows a unit no more. */
export function missUnit(
  record: RecordConnection,
  accountId: string,
  localId: string,
  observationId: number,
  casketId: string | null = null,
): void {
  record.transaction(() => {
    if (leaveWithMarket(record, accountId, localId)) return;
    setItemLocation(record, accountId, localId, observationId, 'MISSING', casketId);
    if (wasTradedAway(record, localId)) setEndReason(record, accountId, localId, 'traded');
    else missedSinceListed(record, accountId, localId);
    const read = observation(record, accountId, observationId);
    if (read !== undefined) linkVanished(record, accountId, localId, read);
  });
}
