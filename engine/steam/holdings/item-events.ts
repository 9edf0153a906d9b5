import type { TradingDatabase } from '#engine/db/database.ts';
import type { ItemRow } from '#engine/db/holdings/items.ts';
import { isHiddenGcItem, STORAGE_UNIT_DEF } from '#engine/db/holdings/keys.ts';
import { missUnit, upsertUnit } from '#engine/db/holdings/units.ts';
import type { EngineContext } from '#engine/kernel/context.ts';
import type { Signal } from '#engine/kernel/signals.ts';
import type { GcItem } from '#shared/venues/gc-items.ts';
import type { GcItemEvent } from '#shared/venues/gc-session.ts';

type Drop = Extract<GcItemEvent, { kind: 'disconnected' }>;
type ItemEvent = Exclude<GcItemEvent, Drop>;

/** Stores what the game told of an account, and answers what the engine's loops must hear of it. */
export function storeEvent(
  context: EngineContext,
  accountId: string,
  event: GcItemEvent,
): Signal[] {
  return event.kind === 'disconnected'
    ? storeDrop(context, accountId, event)
    : storeItemEvent(context, accountId, event);
}

function storeDrop(context: EngineContext, accountId: string, event: Drop): Signal[] {
  const { generation, reason } = event;
  const observationId = observe(context, accountId, { complete: false, generation });
  return [
    { kind: 'observed', accountId, surface: 'gc-event', complete: false, observationId },
    { kind: 'gc-session', accountId, state: 'DISCONNECTED', detail: reason },
  ];
}

function storeItemEvent(context: EngineContext, accountId: string, event: ItemEvent): Signal[] {
  const { database } = context;
  const { kind: change, generation } = event;
  const item = change === 'removed' ? null : event.item;
  if (item && isHiddenGcItem(item)) return [];
  const assetId = change === 'removed' ? event.itemId : event.item.id;
  const known = database.itemByAssetId(accountId, assetId);
  // A newer look has placed the item meanwhile.
  if (known && generation <= (known.location_generation ?? 0)) return [];
  const casketId = (item ? item.casketId : known?.casket_id) ?? null;
  const isExpected = known !== undefined && expects(database, known, change, casketId);

  const scopeId = known?.local_id ?? assetId;
  const observationId = observe(context, accountId, { complete: true, generation, scopeId });
  if (item) {
    storeItem(database, accountId, item, casketId, observationId);
  } else if (known && known.location !== 'CASKET') {
    missUnit(database, accountId, known.local_id, observationId);
  }
  const observed: Signal = {
    kind: 'observed',
    accountId,
    surface: 'gc-event',
    complete: true,
    observationId,
    scopeId,
  };
  if (isExpected) return [observed];
  return [observed, { kind: 'gc-item', accountId, change, ...(casketId !== null && { casketId }) }];
}

function observe(
  { database, now }: EngineContext,
  accountId: string,
  seen: { complete: boolean; generation: number; scopeId?: string },
): number {
  return database.insertObservation({
    accountId,
    surface: 'gc-event',
    startedAt: now(),
    finishedAt: now(),
    totalExpected: 1,
    scopeKind: seen.scopeId === undefined ? 'account' : 'item',
    ...seen,
  });
}

function storeItem(
  database: TradingDatabase,
  accountId: string,
  item: GcItem,
  casketId: string | null,
  observationId: number,
): void {
  const location = casketId === null ? 'MAIN' : 'CASKET';
  upsertUnit(database, accountId, item, observationId, location, casketId);
  if (item.defIndex !== STORAGE_UNIT_DEF || item.customName === undefined) return;
  database.setStorageUnitLabel(accountId, item.id, item.customName, observationId);
}

/** Whether the record shows it already, or the desk itself is moving the item. */
function expects(
  database: TradingDatabase,
  known: ItemRow,
  change: ItemEvent['kind'],
  casketId: string | null,
): boolean {
  if (database.casketMoveOut(known.account_id, known.local_id)) return true;
  if (change === 'removed') return known.location === 'CASKET';
  const location = casketId === null ? 'MAIN' : 'CASKET';
  return known.location === location && known.casket_id === casketId;
}
