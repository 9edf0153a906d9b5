import type { RecordConnection } from '#engine/db/connection.ts';
import { placeholders, sql } from '#engine/db/sql.ts';
import type { StorageUnitRow } from '#shared/answers/inventory.ts';
import type { Page, StalePage } from '#shared/answers/page.ts';
import type { PageRequest } from '../page.ts';
import { keysetPage } from '../paging.ts';
import { distinctScopeAccounts } from '../scope.ts';

/** One page of the accounts' storage units, with what the desk knows of their contents. */
export function pageStorage(
  record: RecordConnection,
  { accountIds, pageSize, cursor }: Pick<PageRequest, 'accountIds' | 'pageSize' | 'cursor'>,
): Page<StorageUnitRow> | StalePage {
  const accounts = distinctScopeAccounts(record, accountIds);
  const storageUnits = sql`
    SELECT
      unit.account_id AS accountId,
      unit.casket_id AS casketId,
      (
        SELECT own.local_id FROM item AS own
        WHERE own.account_id = unit.account_id AND own.asset_id = unit.casket_id
          AND own.def_index = 1201 AND own.location <> 'MISSING'
      ) AS localId,
      unit.label AS label,
      unit.contains_count AS reportedCount,
      (
        SELECT IFNULL(SUM(inside.quantity), 0) FROM item AS inside INDEXED BY item_casket_page
        WHERE inside.account_id = unit.account_id AND inside.location = 'CASKET'
          AND inside.casket_id = unit.casket_id
      ) AS knownQuantity,
      IFNULL(
        (SELECT complete FROM observation WHERE observation.id = unit.contents_obs), 0
      ) AS complete
    FROM storage_unit AS unit
    WHERE unit.account_id IN (${placeholders(accounts.length)}) AND unit.state <> 'DISABLED'
  `;
  return keysetPage<StorageUnitRow>(
    record,
    { accountIds, pageSize, cursor },
    {
      domain: 'storage',
      query: { sql: storageUnits, params: accounts },
      sortKeys: ['accountId', 'casketId'],
      rows: (found) =>
        found.map((row) => ({
          ...(row as unknown as StorageUnitRow),
          complete: row.complete === 1,
        })),
    },
  );
}
