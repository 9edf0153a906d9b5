import type { RecordConnection } from '../connection.ts';
import type { ItemLocation } from '../schema/alphabets.ts';
import { sql } from '../sql.ts';
import type { ItemRow } from './items.ts';

interface CommodityStackRow {
  account_id: string;
  stack_key: string;
  location: ItemLocation;
  /** The empty text for the main inventory. */
  casket_id: string;
  def_index: number;
  quality: number;
  kit: string;
  quantity: number;
  last_seen_obs: number;
}

const STACKS = sql`
  SELECT
    account_id, group_key AS stack_key, location, COALESCE(casket_id, '') AS casket_id,
    MIN(def_index) AS def_index, MIN(quality) AS quality, MIN(kit) AS kit,
    SUM(quantity) AS quantity, MAX(last_seen_obs) AS last_seen_obs
  FROM item
  WHERE account_id = ? AND unit_kind = 'fungible' AND location <> 'MISSING'
  GROUP BY group_key, location, COALESCE(casket_id, '')
  ORDER BY stack_key, location, casket_id
`;

/** The units that stand in for one another, summed by kind and place. */
export function commodityStacks(record: RecordConnection, accountId: string): CommodityStackRow[] {
  return record.statement<[string], CommodityStackRow>(STACKS).all(accountId);
}

const CASKET_QUANTITY = sql`
  SELECT COALESCE(SUM(quantity), 0) FROM item
  WHERE account_id = ? AND location = 'CASKET' AND casket_id = ?
`;

export function casketQuantity(
  record: RecordConnection,
  accountId: string,
  casketId: string,
): number {
  return (
    record.statement<[string, string], number>(CASKET_QUANTITY).pluck().get(accountId, casketId) ??
    0
  );
}

const UNITS_OF_GROUP = sql`
  SELECT * FROM item WHERE account_id = ? AND group_key = ? ORDER BY asset_id
`;
const FUNGIBLE_UNITS = sql`
  SELECT * FROM item WHERE account_id = ? AND unit_kind = 'fungible' ORDER BY asset_id
`;

/** Every unit of a group wherever it is, missing ones too; without a group, every fungible unit. */
export function units(
  record: RecordConnection,
  accountId: string,
  groupKey: string | null,
): ItemRow[] {
  return groupKey === null
    ? record.statement<[string], ItemRow>(FUNGIBLE_UNITS).all(accountId)
    : record.statement<[string, string], ItemRow>(UNITS_OF_GROUP).all(accountId, groupKey);
}
