import type { InventoryPositions } from '#shared/answers/inventory.ts';
import type { NeedsFilter } from '#shared/answers/page.ts';
import type { AskEngine } from '#shared/answers/table.ts';

/**
 * Reads what each account holds of each kind and wear, in an answer for each account: one for all of
 * them, with a float for each unit, would hold the shell.
 */
export async function readPositions(
  ask: AskEngine,
  accountIds: readonly string[],
): Promise<Pick<Required<InventoryPositions>, 'kind' | 'rows' | 'applied'> | NeedsFilter> {
  // Only of all accounts together can the engine say whether they hold too many kinds.
  const scope = [...accountIds];
  const summary = await ask({ type: 'inventory.groups', accountIds: scope, pageSize: 1 });
  if (summary.kind === 'needs-filter') return summary;
  const rows: InventoryPositions['rows'] = [];
  const applied: InventoryPositions['applied'] = [];
  // One after another, so that a page that the window asks for meanwhile waits for one of them at most.
  for (const accountId of new Set(accountIds)) {
    const own = await ask({ type: 'inventory.positions', accountIds: [accountId] });
    if (own.kind === 'needs-filter') return own;
    for (const row of own.rows) rows.push(row);
    for (const accessory of own.applied ?? []) applied.push(accessory);
  }
  return { kind: 'positions', rows, applied };
}
