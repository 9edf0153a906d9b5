import { useEffect } from 'react';
import type { Named } from '#shared/answers/catalogue.ts';
import type { WaitingAnswer, WaitingRow } from '#shared/answers/work.ts';
import { invoke, onChange } from '../../lib/engine.ts';
import { merged } from '../../lib/merged.ts';
import { useStableList } from '../../lib/stable-list.ts';
import { type Reading, useScopedRead } from '../scoped-read.ts';

// The history alone tells that a listing was sold while its new price waited.
const SURFACES = ['steam-market', 'steam-market-history', 'steam-trade-offers'];

export type OwedRow = Named<WaitingRow>;
export type WaitingCoverage = WaitingAnswer['coverage'][number];

export interface WaitingState {
  rows: readonly OwedRow[];
  coverage: readonly WaitingCoverage[];
  /** Every walk behind the list came to its end; otherwise the list is only a floor. */
  complete: boolean;
  reading: Reading;
}

const readWaiting = (accountIds: string[]) => invoke({ type: 'waiting.open', accountIds });

export function useWaiting(accountIds: readonly string[]): WaitingState {
  const scope = useStableList(accountIds);
  const { answer, reading, read } = useScopedRead(scope, readWaiting);
  useEffect(() => onChange(SURFACES, merged(read), scope), [scope, read]);
  const isInScope = ({ accountId }: { accountId: string }) => scope.includes(accountId);
  const coverage = answer?.coverage.filter(isInScope) ?? [];
  return {
    rows: answer?.rows.filter(isInScope) ?? [],
    coverage,
    complete: coverage.every(({ observedAt, complete }) => observedAt !== null && complete === 1),
    reading,
  };
}
