import type { InventoryPositionRow } from '#shared/answers/inventory.ts';
import type { NeedsFilter } from '#shared/answers/page.ts';
import type { AskEngine } from '#shared/answers/table.ts';
import type { InventoryFilter } from '#shared/commands/types.ts';

/**
 * Reads what each account holds of each kind and wear, one account after another: the answer for all
 * of them, with a float for each unit, would hold the shell.
 */
export async function readPositions(
  ask: AskEngine,
  accountIds: readonly string[],
  filter?: InventoryFilter,
): Promise<{ kind: 'positions'; rows: InventoryPositionRow[] } | NeedsFilter> {
  const view = filter && { filter };
  // Only of all accounts together can the engine say whether they hold too many kinds.
  const scope = { accountIds: [...accountIds], pageSize: 1, ...view };
  const summary = await ask({ type: 'inventory.groups', ...scope });
  if (summary.kind === 'needs-filter') return summary;
  const rows: InventoryPositionRow[] = [];
  for (const accountId of new Set(accountIds)) {
    const own = await ask({ type: 'inventory.positions', accountIds: [accountId], ...view });
    if (own.kind === 'needs-filter') return own;
    for (const row of own.rows) rows.push(row);
  }
  return { kind: 'positions', rows };
}
