import { useEffect, useMemo, useRef } from 'react';
import type { Named } from '#shared/answers/catalogue.ts';
import type { AnswerTo } from '#shared/answers/table.ts';
import type { WaitingAnswer, WaitingRow } from '#shared/answers/work.ts';
import { inGroups, invoke, onChange } from '../../lib/engine.ts';
import { merged } from '../../lib/merged.ts';
import { useStableList } from '../../lib/stable-list.ts';
import { useOpenWork } from '../provider.tsx';
import { type WorkRow, workKey } from '../row.ts';
import { type Reading, useScopedRead } from '../scoped-read.ts';

// The history alone tells that a listing was sold while its new price waited.
const SURFACES = ['steam-market', 'steam-market-history', 'steam-trade-offers', 'csfloat-trades'];

export type OwedRow = Named<WaitingRow>;
export type WaitingCoverage = WaitingAnswer['coverage'][number];

export interface WaitingState {
  rows: readonly OwedRow[];
  /** How many things there are in all, and by account. The engine tells no more than some hundreds. */
  total: number;
  totals: ReadonlyMap<string, number>;
  coverage: readonly WaitingCoverage[];
  /** Every walk behind the list came to its end; otherwise the list is only a floor. */
  complete: boolean;
  reading: Reading;
}

async function readWaiting(accountIds: string[]): Promise<AnswerTo<'waiting.open'>> {
  const answers = await inGroups(accountIds, async (group) => [
    await invoke({ type: 'waiting.open', accountIds: group }),
  ]);
  const totals = answers.flatMap((answer) => answer.totals ?? []);
  return {
    kind: 'page',
    rows: answers.flatMap((answer) => answer.rows),
    // An engine host may tell none.
    ...(totals.length > 0 && { totals }),
    coverage: answers.flatMap((answer) => answer.coverage),
  };
}

export function useWaiting(accountIds: readonly string[]): WaitingState {
  const scope = useStableList(accountIds);
  const { answer, reading, read } = useScopedRead(scope, readWaiting);
  const held = heldBy(useOpenWork());
  const lastHeld = useRef(held);
  const follow = useMemo(() => merged(read), [read]);
  useEffect(() => onChange(SURFACES, follow, scope), [scope, follow]);
  useEffect(() => {
    if (held !== lastHeld.current) follow();
    lastHeld.current = held;
  }, [held, follow]);
  const isInScope = ({ accountId }: { accountId: string }) => scope.includes(accountId);
  const coverage = answer?.coverage.filter(isInScope) ?? [];
  const rows = answer?.rows.filter(isInScope) ?? [];
  const totals = answer?.totals?.filter(isInScope);
  return {
    rows,
    total: totals?.reduce((sum, { things }) => sum + things, 0) ?? rows.length,
    totals: new Map(totals?.map(({ accountId, things }) => [accountId, things])),
    coverage,
    complete: coverage.every(({ observedAt, complete }) => observedAt !== null && complete === 1),
    reading,
  };
}

const HELD_STATES = ['AWAITING_CONFIRMATION', 'WITHDRAWING'];

/**
 * What of the open work may be up to the trader. Something that is taken back here, or a sale that the desk
 * can't deliver, brings no news of a venue.
 */
function heldBy(work: readonly WorkRow[]): string {
  return work
    .filter(
      ({ memberState, commandKind }) =>
        HELD_STATES.includes(memberState) || commandKind === 'CSFLOAT_DELIVER',
    )
    .map((row) => [workKey(row), row.memberState, row.commandState, row.reason].join())
    .join('\n');
}
