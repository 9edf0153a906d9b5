import type { HoldingRow } from '../../inventory/holding.ts';
import { holding } from '../../inventory/testing.ts';
import type { VenueId } from '../../lib/marketplaces.ts';
import { stageItems, type WorkspaceEntry } from './entry.ts';
import { EMPTY, reduceStaging, type StagingAction, type WorkspaceState } from './staging.ts';

/** Anna and Ben keep dollars, Eva euros. */
export const WALLETS = [
  { accountId: 'anna', currency: 1 },
  { accountId: 'ben', currency: 1 },
  { accountId: 'eva', currency: 3 },
];

/** An item of Anna's that may go to these venues; its key is `key` alone. */
export function entry(
  key: string,
  changes: Partial<HoldingRow> = {},
  venues: VenueId[] = ['steam', 'csfloat'],
): WorkspaceEntry {
  const row = holding({ rowKey: key, localId: key, ...changes });
  const [staged] = stageItems([{ row, verdict: { allowed: [], blocked: [], chains: {} } }]);
  return { ...(staged as WorkspaceEntry), key, venues };
}

export function played(state: WorkspaceState, ...actions: StagingAction[]): WorkspaceState {
  return actions.reduce((before, action) => reduceStaging(before, action, WALLETS), state);
}

export function staged(entries: WorkspaceEntry[], ...actions: StagingAction[]): WorkspaceState {
  return played(EMPTY, { kind: 'stage', entries }, ...actions);
}

export const prices = ({ rows }: WorkspaceState) => rows.map(({ price }) => price);
