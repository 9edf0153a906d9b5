import type { KestrovaStatus } from '#shared/answers/member.ts';
import { Button } from '../../kit/button.tsx';
import { StatusBadge } from '../../kit/marks.tsx';
import { KeyValue, Notice, Panel, PanelHeader } from '../../kit/panels.tsx';
import { failure, OutcomeNotice, useTask } from '../../kit/task.tsx';
import { engine } from '../../lib/engine.ts';
import { relativeTime } from '../../lib/time/format.ts';
import { holdsSession, problemText, useKestrova } from './status.ts';

interface StateProps {
  status: KestrovaStatus;
  busy: boolean;
  /** Gives the press that sends a command and shows its answer. */
  ask: (command: () => Promise<KestrovaStatus>) => () => void;
}

export function KestrovaAccountPage() {
  const { busy, outcome, say, run } = useTask();
  const [status, show] = useKestrova((error) => say(failure(error)));
  const ask: StateProps['ask'] = (command) => () => run(() => command().then(show));
  return (
    <Panel>
      <PanelHeader
        title="Kestrova account"
        icon="user"
        actions={
          (status?.state === 'signedIn' && <StatusBadge label="Signed in" tone="positive" />) ||
          (status?.state === 'unconfirmed' && <StatusBadge label="Not confirmed" tone="warn" />)
        }
      />
      <div className="panel-body">
        {!status && !outcome && <p className="quiet">…</p>}
        {status?.state === 'signedOut' && <SignedOut status={status} busy={busy} ask={ask} />}
        {status?.state === 'signingIn' && <SigningIn busy={busy} ask={ask} />}
        {status && holdsSession(status) && <SignedIn status={status} busy={busy} ask={ask} />}
        <OutcomeNotice outcome={outcome} />
      </div>
    </Panel>
  );
}

function SignedOut({ status: { ended, problem }, busy, ask }: StateProps) {
  return (
    <>
      <p>
        Sign in to get Kestrova's price snapshot and float curves. Your Steam accounts are never
        shared with Kestrova.
      </p>
      {ended && (
        <Notice tone="warn" title="Your sign-in ended">
          {ended.persona
            ? `${ended.persona} was signed out by Kestrova`
            : 'Kestrova signed this desktop out'}{' '}
          {relativeTime(ended.at)}. Sign in again to reconnect.
        </Notice>
      )}
      {problem && <Notice role="status" tone="error" title={problemText(problem)} />}
      <div className="button-row">
        <Button variant="primary" icon="log-in" loading={busy} onClick={ask(engine.kestrovaSignIn)}>
          Sign in with Kestrova
        </Button>
      </div>
    </>
  );
}

function SigningIn({ busy, ask }: Omit<StateProps, 'status'>) {
  return (
    <>
      <Notice role="status" title="Finish signing in in your browser">
        Kestrova opened in your browser. This page updates when you are done there.
      </Notice>
      <div className="button-row">
        <Button icon="external-link" loading={busy} onClick={ask(engine.kestrovaSignIn)}>
          Open the browser again
        </Button>
        <Button disabled={busy} onClick={ask(engine.kestrovaCancelSignIn)}>
          Cancel
        </Button>
      </div>
    </>
  );
}

function SignedIn({ status: { state, account, verifiedAt }, busy, ask }: StateProps) {
  return (
    <>
      <KeyValue
        rows={[
          {
            label: 'Signed in as',
            value: account ? (account.persona ?? 'Your Kestrova account') : 'Checking…',
          },
          { label: 'Last confirmed', value: verifiedAt ? relativeTime(verifiedAt) : 'Not yet' },
        ]}
      />
      {state === 'unconfirmed' && verifiedAt && (
        <Notice
          role="status"
          tone="warn"
          title="Kestrova has not answered since this app started. Your sign-in is kept."
        />
      )}
      <div className="button-row">
        <Button icon="refresh" loading={busy} onClick={ask(engine.kestrovaVerify)}>
          Check now
        </Button>
        <Button icon="log-out" disabled={busy} onClick={ask(engine.kestrovaSignOut)}>
          Sign out
        </Button>
      </div>
    </>
  );
}
