import { useEffect, useState } from 'react';
import type { HistoryCoverage } from '#shared/answers/records.ts';
import type { ScopeStatus } from '#shared/answers/refresh.ts';
import { ProgressBar } from '../../kit/marks.tsx';
import { Panel, PanelHeader } from '../../kit/panels.tsx';
import { Tip } from '../../kit/tip.tsx';
import { engine } from '../../lib/engine.ts';
import { merged } from '../../lib/merged.ts';
import { historyState } from './history.ts';

const POLL_MS = 30_000;

const HISTORIES = [
  { surface: 'steam-market-history', label: 'Market history', unit: 'events' },
  { surface: 'steam-trade-history', label: 'Trade history', unit: 'trades' },
] as const;

const INFO = {
  label: 'How history is read',
  content: (
    <div className="prose">
      <p>
        Steam keeps every sale, purchase and trade this account ever made. The record reads each log
        from the newest entry down, a few pages every couple of minutes, because Steam refuses an
        account that asks for its whole history at once. The figure is how much of Steam's own count
        the record holds so far.
      </p>
      <p>
        Reading pauses when Steam asks this account to slow down, and carries on by itself. Refresh
        now reads what is new; it never hurries the older pages.
      </p>
    </div>
  ),
};

/** A read that fails leaves what the last good one gave. */
function useHistories(accountId: string) {
  const [rows, setRows] = useState<HistoryCoverage[]>([]);
  const [scopes, setScopes] = useState<ScopeStatus[]>([]);
  useEffect(() => {
    const read = merged(async () => {
      await Promise.allSettled([
        engine.readHistoryCoverage(accountId).then(setRows),
        engine.readRefreshStatus([accountId]).then(([status]) => setScopes(status?.scopes ?? [])),
      ]);
    });
    read();
    const timer = setInterval(read, POLL_MS);
    const unsubscribe = engine.subscribeToChanges((notice) => {
      if (notice.accountId === accountId) read();
    });
    return () => {
      clearInterval(timer);
      unsubscribe();
    };
  }, [accountId]);
  return { rows, scopes };
}

export function HistoryPanel({ accountId }: { accountId: string }) {
  const { rows, scopes } = useHistories(accountId);
  return (
    <Panel>
      <PanelHeader title="History" icon="history" info={INFO} />
      <div className="panel-body">
        {HISTORIES.map(({ surface, label, unit }) => {
          const row = rows.find((candidate) => candidate.surface === surface);
          const scope = scopes.find(
            ({ ref }) => ref.surface === surface && ref.scope.kind === 'account',
          );
          const { covered = 0, total = null } = row ?? {};
          const { text, tone, detail } = historyState(row, scope);
          return (
            <div key={surface} className="history-row">
              {label}
              <span className="number">
                {covered.toLocaleString()}
                {total !== null && ` of ${total.toLocaleString()}`} {unit}
              </span>
              <ProgressBar
                value={covered}
                max={total ?? Math.max(covered, 1)}
                tone={tone}
                label={`${label}: ${covered} of ${total ?? 'unknown'} ${unit}`}
              />
              <span className="hint">{detail ? <Tip content={detail}>{text}</Tip> : text}</span>
            </div>
          );
        })}
      </div>
    </Panel>
  );
}
