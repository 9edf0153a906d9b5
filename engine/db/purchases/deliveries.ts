import type { RecordConnection } from '#engine/db/connection.ts';
import { itemByAssetId } from '#engine/db/holdings/items.ts';
import { observation } from '#engine/db/reads/observations.ts';
import { sql } from '#engine/db/sql.ts';
import type { ActionRow } from '#engine/db/work/actions.ts';
import { mayShowChange } from '#engine/db/work/evidence.ts';
import type { StoreLineRow } from '#engine/db/work/store-lines.ts';
import { mainQuantityOfDef, type StorePurchaseRow } from './purchases.ts';

/** The items that the finalize named and the main inventory has shown since. */
export function namedItemsSeen(
  record: RecordConnection,
  { accountId, itemIds }: StorePurchaseRow,
  finalize: ActionRow,
): { defIndex: number; observationId: number }[] {
  return [...new Set(itemIds)].flatMap((assetId) => {
    const item = itemByAssetId(record, accountId, assetId);
    if (item?.location !== 'MAIN') return [];
    const seen = observation(record, accountId, item.last_seen_obs);
    if (!seen || !mayShowChange(record, finalize, seen)) return [];
    return [{ defIndex: item.def_index, observationId: seen.id }];
  });
}

const OTHER_FINALIZE = sql`
  finalize.account_id = @accountId AND finalize.kind = 'STORE_FINALIZE'
    AND finalize.command_id <> @purchaseId
`;

const NAMED_BY_OTHERS = sql`
  SELECT COALESCE(SUM(item.quantity), 0)
  FROM item INDEXED BY item_casket_page
  JOIN observation ON observation.id = item.first_seen_obs
  WHERE item.account_id = @accountId AND item.location = 'MAIN' AND item.def_index = @defIndex
    AND observation.finished_at > @admittedAt
    AND item.asset_id IN (
      SELECT named.value
      FROM work_step AS finalize INDEXED BY work_step_target,
        json_each(finalize.params_json, '$.itemIds') AS named
      WHERE ${OTHER_FINALIZE}
    )
`;

// A finalize without an answer names nothing, and may have brought all that it asked for. One that
// went out before this purchase was admitted is taken to be in the baseline.
const OWED_TO_OTHERS = sql`
  SELECT COALESCE(SUM(store_line.quantity), 0)
  FROM work_step AS finalize INDEXED BY work_step_target
  JOIN action ON action.id = finalize.action_id
  JOIN store_line ON store_line.step_id = finalize.command_id || ':STORE_INIT'
  WHERE ${OTHER_FINALIZE} AND store_line.def_index = @defIndex
    AND COALESCE(json_array_length(finalize.params_json, '$.itemIds'), 0) = 0
    AND action.state IN ('RUNNING', 'AWAITING_OBSERVATION', 'DONE')
    AND action.created_at >= @admittedAt
`;

/** How many more units of a line the inventory has than at admission, less other purchases' own. */
export function newUnits(
  record: RecordConnection,
  { id: purchaseId, accountId, init }: StorePurchaseRow,
  { def_index: defIndex, baseline_quantity: baseline }: StoreLineRow,
): number {
  const asked = { purchaseId, accountId, defIndex, admittedAt: init.created_at };
  const [named = 0, owed = 0] = [NAMED_BY_OTHERS, OWED_TO_OTHERS].map((units) =>
    record.statement<[object], number>(units).pluck().get(asked),
  );
  return Math.max(0, mainQuantityOfDef(record, accountId, defIndex) - baseline - named - owed);
}
