import { type ReactNode, useState } from 'react';
import { Button } from '../../kit/button.tsx';
import { ConfirmDialog } from '../../kit/confirm-dialog.tsx';
import { Caption } from '../../kit/marks.tsx';
import { Panel, PanelHeader } from '../../kit/panels.tsx';
import { engine } from '../../lib/engine.ts';
import { useNewest } from '../../lib/use-newest.ts';
import { StagedOfAccount } from '../../markets/workspace/staged-loss.tsx';
import { useWaiting } from '../../work/waiting/use-waiting.ts';
import type { AccountCard } from '../account-card.ts';
import type { AccountPageProps } from '../account-state.ts';

/** The only place where what was recorded of an account is deleted. */
export function DataPanel({ account: { card }, actions, busy }: AccountPageProps) {
  const [asking, setAsking] = useState<'reset' | 'remove' | null>(null);
  const dialog = { card, onClose: () => setAsking(null) };
  const name = <strong>{card.accountName}</strong>;
  return (
    <Panel>
      <PanelHeader title="Data on this computer" icon="database" />
      <div className="panel-body">
        <div className="setting">
          Reset account data
          <Button icon="undo" disabled={busy} onClick={() => setAsking('reset')}>
            Reset data…
          </Button>
        </div>
        <div className="setting">
          Remove account
          <Button variant="danger" icon="trash" disabled={busy} onClick={() => setAsking('remove')}>
            Remove account…
          </Button>
        </div>
      </div>
      <ClearDialog
        {...dialog}
        open={asking === 'reset'}
        title={`Reset ${card.accountName}?`}
        confirmLabel="Reset account data"
        busyLabel="Resetting…"
        onConfirm={() => actions.clear('reset')}
      >
        <p>
          This deletes everything Kestrova has recorded about {name} on this computer, then reads it
          again from Steam:
        </p>
        <ul>
          <li>items, storage units and the moves between them</li>
          <li>listings, buy orders, trades, market history and the ledger</li>
          <li>work still in progress, which Steam may still finish</li>
        </ul>
        <p>
          The Steam sign-in, the CSFloat key and this account's settings stay. Nothing on Steam or
          CSFloat is cancelled. History Steam no longer shows, such as old trades, cannot be read
          back.
        </p>
      </ClearDialog>
      <ClearDialog
        {...dialog}
        open={asking === 'remove'}
        title={`Remove ${card.accountName}?`}
        confirmLabel="Remove account"
        busyLabel="Removing…"
        onConfirm={() => actions.clear('remove')}
      >
        <p>This deletes {name} and all of its data from this computer:</p>
        <ul>
          <li>its saved Steam sign-in and CSFloat key</li>
          <li>
            everything Kestrova recorded about it: items, listings, buy orders, trades, market
            history and the ledger
          </li>
          <li>its settings here, and work still in progress, which Steam may still finish</li>
        </ul>
        <p>
          Nothing on Steam or CSFloat is cancelled. Adding the account again means signing in with
          Steam Guard or a QR code, and history Steam no longer shows cannot be read back.
        </p>
      </ClearDialog>
    </Panel>
  );
}

/** Steam knows of these, and they go through once confirmed, whatever the desk forgets. */
function StandingOffers({ accountId }: { accountId: string }) {
  const { rows } = useWaiting([accountId]);
  const count = rows.filter(({ kind }) => kind === 'TRADE_OFFER').length;
  if (count === 0) return null;
  const [offers, stand, their, them] =
    count === 1
      ? ['A trade offer from this account waits', 'It still stands', 'its', 'it']
      : [`${count} trade offers from this account wait`, 'They still stand', 'their', 'them'];
  return (
    <Caption tone="warn" icon="alert-triangle">
      {`${offers} for you to confirm. ${stand} at Steam afterwards: to keep ${their} items, cancel ${them} there.`}
    </Caption>
  );
}

interface ClearDialogProps {
  card: AccountCard;
  open: boolean;
  title: string;
  confirmLabel: string;
  busyLabel: string;
  onConfirm: () => Promise<void>;
  onClose: () => void;
  children: ReactNode;
}

function ClearDialog({ card: { accountId, accountName }, children, ...dialog }: ClearDialogProps) {
  const [refusal, setRefusal] = useState<string | null>(null);
  useNewest([dialog.open, accountId], (whileNewest) => {
    if (!dialog.open) return;
    engine.accountClearRefusal(accountId).then(
      whileNewest(setRefusal),
      // The shell asks again before it clears anything.
      () => {},
    );
    return () => setRefusal(null);
  });

  return (
    <ConfirmDialog {...dialog} phrase={accountName} blocked={refusal}>
      <div className="prose">
        {children}
        <StagedOfAccount accountId={accountId} />
        <StandingOffers accountId={accountId} />
        <p className="hint">
          Kestrova restarts its engine to do this. Until it is done, your other accounts stand
          still, too: mostly a moment, and up to a minute after years of trading.
        </p>
      </div>
    </ConfirmDialog>
  );
}
