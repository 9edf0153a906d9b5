import { useState } from 'react';
import type { MarketplaceStatus } from '#shared/answers/csfloat.ts';
import { Button, IconButton } from '../../kit/button.tsx';
import { Notice } from '../../kit/panels.tsx';
import { formatDateTime, formatRelative } from '../../lib/time/format.ts';
import { dismissedUntil, dismissSuspension } from './dismissal.ts';
import type { CsfloatActions } from './use-csfloat.ts';

interface SuspensionProps {
  accountId: string;
  status: MarketplaceStatus;
  csfloat: CsfloatActions;
}

export function SuspensionNotice({ accountId, status, csfloat }: SuspensionProps) {
  const [dismissed, setDismissed] = useState(() => dismissedUntil(accountId));
  if (!status.restriction) return null;
  const { state, until } = status.restriction;
  const { busy, mark } = csfloat.task;

  function dismiss() {
    dismissSuspension(accountId, until);
    setDismissed(until);
  }

  switch (state) {
    case 'suspended':
      return (
        <Notice tone="error" title={`Suspended until ${formatDateTime(until)}`}>
          New listings refused · reprice and delist still work
        </Notice>
      );
    case 'stale':
      return (
        <Notice
          tone="warn"
          title={`Suspension due to have ended ${formatRelative(until)}`}
          action={
            <Button
              size="sm"
              icon="refresh"
              loading={mark === 'check'}
              disabled={busy}
              onClick={csfloat.check}
            >
              Check now
            </Button>
          }
        >
          Blocked until CSFloat confirms it
        </Notice>
      );
    case 'ended':
      if (dismissed === until) return null;
      return (
        <Notice
          tone="warn"
          title={`Suspension ended ${formatRelative(until)}`}
          action={
            <div className="button-row">
              {status.stall.away && (
                <Button
                  size="sm"
                  icon="eye"
                  loading={mark === 'away'}
                  disabled={busy || status.status !== 'CONNECTED'}
                  onClick={csfloat.bringStallBack}
                >
                  Bring stall back
                </Button>
              )}
              <IconButton size="sm" icon="x" label="Dismiss" onClick={dismiss} />
            </div>
          }
        >
          {status.stall.away && 'Stall still away · listings hidden'}
        </Notice>
      );
  }
}
