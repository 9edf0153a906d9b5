import { useMemo, useState } from 'react';
import { useStableList } from '../lib/stable-list.ts';
import type { SearchChip } from './chip.ts';
import { chipAccounts } from './filters.ts';

interface AccountRow {
  id: string;
  name: string;
}

interface ScopedChips<Account extends AccountRow> {
  /** The accounts the page shows, the same list for as long as they are the same. */
  accountIds: readonly string[];
  chips: readonly SearchChip[];
  setChips: (chips: readonly SearchChip[]) => void;
  /** The accounts to read with these chips. */
  queryScope: readonly string[];
  /** The accounts a chip may name: none while the page shows a single one. */
  scopeAccounts: readonly Account[];
}

/** A page's chips, kept in step with the accounts that the page shows. */
export function useScopedChips<Account extends AccountRow>(
  shownIds: readonly string[],
  accounts: readonly Account[],
  initial: readonly SearchChip[] = [],
): ScopedChips<Account> {
  const accountIds = useStableList(shownIds);
  const [kept, setChips] = useState(initial);
  // A chip of an account that left comes back with it, unless the chips were edited meanwhile.
  const chips = useMemo(() => visibleChips(kept, accountIds), [kept, accountIds]);
  const queryScope = useStableList(chipAccounts(chips, accountIds));
  const scopeAccounts = useMemo(
    () => (accountIds.length > 1 ? accounts.filter(({ id }) => accountIds.includes(id)) : []),
    [accounts, accountIds],
  );
  return { accountIds, chips, setChips, queryScope, scopeAccounts };
}

export function visibleChips(
  kept: readonly SearchChip[],
  accountIds: readonly string[],
): readonly SearchChip[] {
  return kept.filter(({ accountId }) => accountId === undefined || accountIds.includes(accountId));
}
