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
import { linkFingerprint, linkKnownReceipts, wasTradedAway } from './lineage.ts';
import { mayPlace, setEndReason, setItemLocation } from './places.ts';

/** One read of one place, and the reads that placed its units before, each fetched once. */
interface Sighting {
  accountId: string;
  read: ObservationRow;
  location: 'MAIN' | 'CASKET';
  casketId: string | null;
  placing: Map<number, ObservationRow | undefined>;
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

// Most units of a walk lie where they lay. Leaving the columns of the indexes out of that update
// spares rewriting seven indexes for each of them.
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

/** Stores one unit as that read showed it, and answers the id under which the desk knows it. */
function storeUnit(record: RecordConnection, sighting: Sighting, item: GcItem): string {
  const { accountId, read, location, casketId } = sighting;
  const known = itemByAssetId(record, accountId, item.id);
  const placing = known && placingRead(record, sighting, known);
  if (known !== undefined && !mayPlace(known, read, placing, record.now())) {
    // Older news cannot move the unit, but a walk has seen it all the same.
    if (read.surface !== 'gc-event') record.statement(SEEN).run(read.id, known.local_id);
    return known.local_id;
  }

  const kit = kitOf(item);
  const groupKey = groupKeyOf(item);
  const place = [kit, groupKey, location, casketId] as const;
  const attributes = attributesRecord(item);
  const state = [
    item.quantity ?? 1,
    attributes,
    item.tradableAfter ?? null,
    tradeProtectionEnd(item),
    read.id,
    read.id,
    read.generation,
  ] as const;

  if (known !== undefined) {
    const stayed =
      known.kit === kit &&
      known.group_key === groupKey &&
      known.location === location &&
      known.casket_id === casketId;
    if (stayed) record.statement(STAYED).run(...state, known.local_id);
    else record.statement(CHANGED).run(...place, ...state, known.local_id);
    if (known.attributes_json === attributes) confirmAccessories(record, known, read.id);
    else replaceAccessories(record, accountId, known.local_id, item, read.id);
    return known.local_id;
  }

  const localId = randomUUID();
  const individual = isIndividualUnit(item);
  const stableKey = stableKeyOf(item);
  record
    .statement(INSERT)
    .run(
      localId,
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
  if (individual) {
    linkFingerprint(record, accountId, localId, stableKey, item.id, read.id, read.finished_at);
  }
  linkKnownReceipts(record, accountId, localId, item.id, read.id, read.finished_at);
  insertAccessories(record, accountId, localId, item, read.id);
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
    const localId = storeUnit(record, sighting, item);
    touch(record, accountId, 'item');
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
    for (const item of items) storeUnit(record, sighting, item);
    if (sweep) sweepUnseen(record, sighting);
    touch(record, accountId, 'item');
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
    setItemLocation(record, accountId, localId, read.id, 'MISSING', casketId);
    if (wasTradedAway(record, localId)) setEndReason(record, accountId, localId, 'traded');
  }
}
