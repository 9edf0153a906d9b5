import type { RecordConnection } from '#engine/db/connection.ts';
import { itemCannotTradeSql } from '#engine/db/schema/text.ts';
import { sql } from '#engine/db/sql.ts';
import type {
  AppliedAccessory,
  InventoryRow,
  ItemAccessories,
  ItemsPage,
} from '#shared/answers/inventory.ts';
import type { Page } from '#shared/answers/page.ts';
import { remembered } from '../remembered.ts';
import { boundResponse, distinctScopeAccounts } from '../scope.ts';

const accessoryAskLimit = 250;

// Attribute 321 of the carrier names the sticker inside its charm.
const WRAPPED_KIT = sql`
  CASE WHEN applied.kind = 'charm-slot'
    AND json_type(item.attributes_json, '$."321"') = 'integer'
    THEN json_extract(item.attributes_json, '$."321"')
  END
`;
const ACCESSORIES = sql`
  SELECT
    applied.local_id AS localId, applied.kind, applied.slot, applied.kit_id AS kitId, applied.wear,
    applied.pattern, applied.highlight, ${WRAPPED_KIT} AS wrappedKitId
  FROM item_accessory AS applied
  JOIN item ON item.account_id = applied.account_id AND item.local_id = applied.local_id
  WHERE applied.account_id = ? AND applied.local_id IN (SELECT value FROM json_each(?))
  ORDER BY applied.slot + IIF(applied.kind = 'charm-slot', 1000, 0)
`;

/** What is applied to each of those items, stickers before charms. */
export function holdingAccessories(
  record: RecordConnection,
  { accountId, localIds }: { accountId: string; localIds: readonly string[] },
): ItemAccessories[] {
  distinctScopeAccounts(record, [accountId]);
  const asked = [...new Set(localIds)];
  if (asked.length > accessoryAskLimit) throw new Error('Ask about at most 250 items at once');
  const byItem = new Map(asked.map((localId): [string, AppliedAccessory[]] => [localId, []]));
  const rows = record
    .statement<[string, string], AppliedAccessory & { localId: string }>(ACCESSORIES)
    .all(accountId, JSON.stringify(asked));
  for (const { localId, ...accessory } of rows) byItem.get(localId)?.push(accessory);
  return boundResponse([...byItem].map(([localId, accessories]) => ({ localId, accessories })));
}

const APPLIED_KINDS = sql`
  SELECT DISTINCT
    applied.kind, 0 AS slot, applied.kit_id AS kitId, NULL AS wear, NULL AS pattern,
    applied.highlight, ${WRAPPED_KIT} AS wrappedKitId
  FROM item_accessory AS applied CROSS JOIN item
    ON item.account_id = applied.account_id AND item.local_id = applied.local_id
  WHERE applied.account_id = ? AND item.location <> 'MISSING' AND ${itemCannotTradeSql} = 0
  ORDER BY applied.kit_id LIMIT 1000
`;

/**
 * What is applied to anything that the account can sell, each kind once. Of more than a thousand the oldest
 * are told, among which the dear ones are: their prices take Steam half an hour.
 */
export function appliedKinds(record: RecordConnection, accountId: string): AppliedAccessory[] {
  return remembered(record, accountId, 'applied', () =>
    record.statement<[string], AppliedAccessory>(APPLIED_KINDS).all(accountId),
  );
}

/** The page with what is applied to its items: whoever shows them would ask for it account by account. */
export function withAccessories(record: RecordConnection, page: Page<InventoryRow>): ItemsPage {
  const byAccount = new Map<string, string[]>();
  for (const { accountId, localId } of page.rows) {
    const localIds = byAccount.get(accountId) ?? [];
    byAccount.set(accountId, localIds);
    localIds.push(localId);
  }
  const accessories = [...byAccount].flatMap(([accountId, localIds]) =>
    holdingAccessories(record, { accountId, localIds }),
  );
  return { ...page, accessories };
}
