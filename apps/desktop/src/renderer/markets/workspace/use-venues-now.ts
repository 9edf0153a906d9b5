import { useEffect } from 'react';
import { actionContext, allowedActions } from '../../inventory/actions.ts';
import {
  lackOf,
  useEligibility,
  type VerdictFacts,
} from '../../inventory/inspector/use-verdicts.ts';
import { stageItems } from './entry.ts';
import { isShown } from './staged-row.ts';
import type { WorkspaceHandle } from './use-workspace.ts';

/** Lets items that were staged for Steam alone go to CSFloat too, as soon as that says that it takes them. */
export function useVenuesNow(
  { state, dispatch }: WorkspaceHandle,
  standings: VerdictFacts['venues'],
): void {
  const waiting = state.rows.flatMap((row) => {
    const { accountId, row: holding } = row.entry;
    const standing = standings.get(accountId);
    const isOpen = standing !== undefined && lackOf(standing, true) === null;
    const isWaiting = isOpen && isShown(row) && !row.venues.includes('csfloat');
    // Of what is stored, which may be thousands, CSFloat sees nothing.
    return isWaiting && holding?.location === 'MAIN' ? holding : [];
  });
  const csfloatEligibility = useEligibility(waiting);
  useEffect(() => {
    const taken = waiting.filter(({ localId }) => csfloatEligibility.get(localId) === 'eligible');
    if (taken.length === 0) return;
    const csfloat = { csfloatConnected: true, csfloatRestricted: null, csfloatEligibility };
    const context = actionContext([], [], csfloat);
    const verdictOf = (row: (typeof taken)[number]) => allowedActions(row, context, Date.now());
    const entries = stageItems(taken.map((row) => ({ row, verdict: verdictOf(row) })));
    dispatch({ kind: 'listed', entries });
  });
}
