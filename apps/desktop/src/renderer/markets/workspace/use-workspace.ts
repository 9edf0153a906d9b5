import { useLayoutEffect, useMemo, useState } from 'react';
import { useLatest } from '../../lib/latest.ts';
import { type Store, useStore } from '../../lib/store.ts';
import type { OutboxOutcome } from '../../work/outbox.ts';
import type { WorkspaceEntry } from './entry.ts';
import type { ListingIntent } from './intents.ts';
import type { Wallets } from './pricing.ts';
import { isDockOpen } from './staged.ts';
import { reduceStaging, type StagingAction, type WorkspaceState } from './staging.ts';

/** The same for as long as the workspace lives, and each at work on its latest state. */
interface WorkspaceOperations {
  dispatch(action: StagingAction): void;
  stage(entries: readonly WorkspaceEntry[]): void;
  /** `commandIds` tells with which command each key goes. */
  hand(keys: readonly string[], commandIds?: ReadonlyMap<string, string | undefined>): void;
  /** Answers whether a refusal found a row to stand under. */
  settle(keys: readonly string[], outcome: OutboxOutcome): boolean | undefined;
}

export interface WorkspaceHandle extends WorkspaceOperations {
  intent: ListingIntent;
  state: WorkspaceState;
}

export function operationsOn(
  store: Store<WorkspaceState>,
  wallets: () => Wallets,
  onHanded: (keys: readonly string[]) => void,
): WorkspaceOperations {
  const dispatch = (action: StagingAction) =>
    store.publish(reduceStaging(store.read(), action, wallets()));
  return {
    dispatch,
    stage: (entries) => dispatch({ kind: 'stage', entries }),
    hand(keys, commandIds) {
      dispatch({ kind: 'hand', keys, commandIds });
      onHanded(keys);
    },
    settle(keys, outcome) {
      if (outcome.accepted) return void dispatch({ kind: 'accept', keys });
      const isStaged = store.read().rows.some(({ key }) => keys.includes(key));
      if (isStaged) {
        dispatch({ kind: 'refuse', keys, reason: outcome.reason, covered: isDockOpen() });
      }
      return isStaged;
    },
  };
}

/** Holds one workspace. It knows the wallets so that no figure changes its currency. */
export function useListingWorkspace(
  intent: ListingIntent,
  wallets: Wallets,
  store: Store<WorkspaceState>,
  onHanded: (keys: readonly string[]) => void = () => {},
): WorkspaceHandle {
  const latestWallets = useLatest(() => wallets);
  const handed = useLatest(onHanded);
  const [operations] = useState(() => operationsOn(store, latestWallets, handed));
  // biome-ignore lint/correctness/useExhaustiveDependencies: each read of the wallets is another list
  useLayoutEffect(() => operations.dispatch({ kind: 'wallets' }), [operations, wallets]);
  const state = useStore(store);
  return useMemo(() => ({ intent, state, ...operations }), [intent, state, operations]);
}
