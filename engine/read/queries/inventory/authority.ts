import type { RecordConnection } from '#engine/db/connection.ts';
import { authorityOf } from '#engine/db/holdings/authority.ts';
import type { HoldingAuthority } from '#shared/answers/inventory.ts';
import { boundResponse, distinctScopeAccounts } from '../scope.ts';

const MOST_ITEMS = 1000;

/** Who decides about each of those items. */
export function holdingAuthority(
  record: RecordConnection,
  { accountId, localIds }: { accountId: string; localIds: readonly string[] },
): { kind: 'page'; rows: HoldingAuthority[] } {
  distinctScopeAccounts(record, [accountId]);
  if (localIds.length > MOST_ITEMS) throw new Error('Ask about at most 1000 items at once');
  return boundResponse({ kind: 'page', rows: authorityOf(record, accountId, localIds) });
}
