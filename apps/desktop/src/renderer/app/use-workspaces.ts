import { useEffect } from 'react';
import type { ViewAccount } from '../accounts/account-card.ts';
import { useLatest } from '../lib/latest.ts';
import { LIST_INTENT, REPRICE_INTENT } from '../markets/workspace/intents.ts';
import { staged } from '../markets/workspace/staged.ts';
import { returnUnsent } from '../markets/workspace/unsent.ts';
import { useVenuesNow } from '../markets/workspace/use-venues-now.ts';
import { useListingWorkspace, type WorkspaceHandle } from '../markets/workspace/use-workspace.ts';
import type { Desk } from './desk.ts';

export interface Workspaces {
  listing: WorkspaceHandle;
  reprice: WorkspaceHandle;
}

/** The two workspaces, which outlive every section and every change of the account on screen. */
export function useWorkspaces(desk: Desk, accounts: readonly ViewAccount[]): Workspaces {
  // An item that is being listed is no longer selected.
  function deselect(keys: readonly string[]): void {
    const rows = new Map(desk.state.selection.rows);
    const removed = keys.filter((key) => rows.delete(key));
    if (removed.length > 0) desk.change({ selection: { rows } });
  }
  const isAnswering = desk.state.engine.kind === 'answering';
  const wallets = useLatest(() => accounts);
  useEffect(() => {
    if (isAnswering) returnUnsent(wallets).catch(() => {});
  }, [isAnswering, wallets]);
  const listing = useListingWorkspace(LIST_INTENT, accounts, staged.listing, deselect);
  useVenuesNow(listing, desk.state.venues);
  return { listing, reprice: useListingWorkspace(REPRICE_INTENT, accounts, staged.reprice) };
}
