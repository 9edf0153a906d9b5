import type { RecordConnection } from '#engine/db/connection.ts';
import type { ItemRow } from '#engine/db/holdings/items.ts';
import { itemOfAsset } from '#engine/db/holdings/lineage.ts';
import { sql } from '#engine/db/sql.ts';
import type { CsfloatItem } from '#shared/venues/csfloat.ts';

// An item that got a new asset id counts once, as what it is now.
const SAME_PAINT = sql`
  SELECT local_id, asset_id FROM item INDEXED BY item_account_paint_wear
  WHERE account_id = ? AND paint_wear = ? AND def_index = ? AND paint_index = ? AND paint_seed = ?
    AND quality = ? AND NOT EXISTS (
      SELECT 1 FROM item_lineage AS link INDEXED BY item_lineage_from
      WHERE link.from_local_id = item.local_id AND link.account_id = item.account_id
    )
`;

/**
 * The unit that an item of CSFloat stands for. Float and seed tell a painted unit apart even after
 * a move gave it a new asset id; anything less must also agree in kind.
 */
export function associate(
  record: RecordConnection,
  accountId: string,
  item: CsfloatItem,
): string | null {
  const { assetId, defIndex, paintIndex, paintSeed, floatValue, quality } = item;
  if (
    paintIndex !== undefined &&
    paintSeed !== undefined &&
    floatValue !== undefined &&
    quality !== undefined
  ) {
    const twins = record
      .statement<unknown[], Pick<ItemRow, 'local_id' | 'asset_id'>>(SAME_PAINT)
      .all(accountId, floatValue, defIndex, paintIndex, paintSeed, quality);
    if (twins.length === 1) return twins[0]?.local_id ?? null;
    if (twins.length > 1) return twins.find((unit) => unit.asset_id === assetId)?.local_id ?? null;
  }
  const unit = itemOfAsset(record, accountId, assetId);
  if (!unit) return null;
  const unpainted =
    unit.paint_index === null && paintIndex === undefined && floatValue === undefined;
  const sameKind = unit.def_index === defIndex && unit.quality === quality;
  return unpainted || sameKind ? unit.local_id : null;
}
