import type { HistoryCoverage } from '#shared/answers/records.ts';
import type { ScopeStatus } from '#shared/answers/refresh.ts';
import type { Tone } from '../../kit/marks.tsx';
import { formatClock, freshness } from '../../lib/time/format.ts';
import { readFaultText } from '../../lib/words/reads.ts';

interface HistoryState {
  kind: 'unread' | 'paused' | 'stopped' | 'reading' | 'complete';
  text: string;
  tone: Tone;
  detail?: string;
}

/** How far the reading of one of Steam's histories has come. */
export function historyState(
  row: Pick<HistoryCoverage, 'observedAt' | 'stopped' | 'remaining'> | undefined,
  scope: Pick<ScopeStatus, 'state' | 'until' | 'reason'> | undefined,
): HistoryState {
  if (!row?.observedAt) return { kind: 'unread', text: 'not read yet', tone: 'accent' };
  if (scope?.state === 'held' && scope.until) {
    const detail =
      scope.reason &&
      `Steam answered: ${readFaultText(scope.reason)}. Reading carries on by itself.`;
    return {
      kind: 'paused',
      text: `paused until ${formatClock(scope.until)}`,
      tone: 'warn',
      detail,
    };
  }
  if (row.stopped) {
    const detail = `The older pages could not be followed (${readFaultText(row.stopped)}). A later read of new entries starts them again.`;
    return { kind: 'stopped', text: 'stopped before the end', tone: 'warn', detail };
  }
  if (row.remaining === null || row.remaining > 0) {
    return { kind: 'reading', text: 'reading older pages', tone: 'accent' };
  }
  return {
    kind: 'complete',
    text: `complete, ${freshness(row.observedAt).label}`,
    tone: 'positive',
  };
}
