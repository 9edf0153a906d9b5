import type { RecordConnection } from '#engine/db/connection.ts';
import type { ItemRow } from '#engine/db/holdings/items.ts';
import { itemOfAsset } from '#engine/db/holdings/lineage.ts';
import { touch } from '#engine/db/reads/revisions.ts';
import { sql } from '#engine/db/sql.ts';
import type { CsfloatItem } from '#shared/venues/csfloat.ts';
import { unidentifiedListingsSql } from './listings.ts';
import { csfloatOpenSaleSql } from './words.ts';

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
  const sameLook =
    quality === undefined ? unit.paint_index === paintIndex : unit.quality === quality;
  const sameKind = unit.def_index === defIndex && sameLook;
  return unpainted || sameKind ? unit.local_id : null;
}

const TOLD_EARLY = [
  {
    unknown: sql`
      SELECT order_id AS id, item_json AS itemJson
      FROM venue_order JOIN csfloat_order USING (account_id, order_id)
      WHERE venue_order.rowid IN (${unidentifiedListingsSql})
    `,
    name: sql`UPDATE venue_order SET local_id = ? WHERE account_id = ? AND order_id = ?`,
  },
  {
    unknown: sql`
      SELECT trade_id AS id, data_json -> '$.listing.item' AS itemJson
      FROM csfloat_trade INDEXED BY csfloat_trade_open
      WHERE account_id = @accountId AND ${csfloatOpenSaleSql} AND local_id IS NULL
    `,
    name: sql`UPDATE csfloat_trade SET local_id = ? WHERE account_id = ? AND trade_id = ?`,
  },
];

/** Finds the items that CSFloat had told of before the storage unit was read in which they lie. */
export function associateLate(record: RecordConnection, accountId: string): void {
  for (const { unknown, name } of TOLD_EARLY) {
    const told = record.statement<[object], { id: string; itemJson: string }>(unknown);
    for (const { id, itemJson } of told.all({ accountId })) {
      const localId = associate(record, accountId, JSON.parse(itemJson));
      if (localId === null) continue;
      record.statement(name).run(localId, accountId, id);
      touch(record, accountId, 'venue_order');
    }
  }
}
