import { useMemo } from 'react';
import { useStableList } from '../lib/stable-list.ts';
import { accountIdsOf, type DeskState, type ViewScope } from './desk-state.ts';

/** `accountIds` stays the same list until the scope changes, so that no view reads anew in vain. */
export function useViewScope(state: DeskState): ViewScope {
  const { scope, accounts: cards, holdings } = state;
  const accountIds = useStableList(scope === null ? accountIdsOf(state) : [scope]);
  const accounts = useMemo(
    () =>
      cards.map((card) => {
        const holding = holdings.find((row) => row.accountId === card.accountId);
        return {
          ...card,
          currency: holding?.currency ?? null,
          lacksWallet: holding?.lacksWallet,
          isOutOfView: scope !== null && scope !== card.accountId,
        };
      }),
    [cards, holdings, scope],
  );
  return { accountIds, accounts };
}
