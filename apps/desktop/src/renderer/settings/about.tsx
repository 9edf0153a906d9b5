import type { PolicyStatus, ReleaseStatus, UpdatePhase } from '#shared/answers/release.ts';
import { Button } from '../kit/button.tsx';
import { KeyValue, Notice, Panel, PanelHeader } from '../kit/panels.tsx';
import { failure, OutcomeNotice, useTask } from '../kit/task.tsx';
import { engine } from '../lib/engine.ts';
import { formatDateTime } from '../lib/time/format.ts';
import { useFollowed } from '../lib/use-followed.ts';
import { useStagedLoss } from '../markets/workspace/staged-loss.tsx';
import { useOutbox } from '../work/provider.tsx';

function describeUpdate(update: UpdatePhase): string {
  switch (update.phase) {
    case 'disabled':
      return update.reason;
    case 'idle':
      return 'Not checked yet';
    case 'checking':
      return 'Checking…';
    case 'current':
      return `Up to date · checked ${formatDateTime(update.checkedAt)}`;
    case 'downloading':
      return `Downloading ${update.version} · ${update.percent}%`;
    case 'ready':
      return `${update.version} is ready to install`;
    case 'error':
      return `Could not check for updates: ${update.message}`;
  }
}

export function AboutPanel() {
  const task = useTask();
  const outbox = useOutbox();
  const staged = useStagedLoss();
  const fail = (error: unknown) => task.say(failure(error));
  const [status, show] = useFollowed('release', engine.releaseStatus, fail);
  const ask = (command: () => Promise<ReleaseStatus>) => () => task.run(() => command().then(show));
  // The restart would take with it what the window has not sent yet.
  async function install(): Promise<ReleaseStatus> {
    await outbox.drained();
    return (await staged.isAgreed()) ? engine.installUpdate() : engine.releaseStatus();
  }

  function openNotes() {
    task.say(null);
    engine.openReleaseNotes().then(show, fail);
  }

  return (
    <Panel>
      <PanelHeader title="About" icon="info" />
      <div className="panel-body">
        <KeyValue
          rows={[
            { label: 'Version', value: status ? `Kestrova ${status.version}` : '…' },
            { label: 'Updates', value: status ? describeUpdate(status.update) : '…' },
          ]}
        />
        {status && (
          <div className="button-row">
            {status.update.phase === 'ready' ? (
              // With a key it is another button, which a press that was meant for "Check" does not reach.
              <Button
                key="restart"
                variant="primary"
                icon="download"
                loading={task.busy}
                onClick={ask(install)}
              >
                Restart to update
              </Button>
            ) : (
              status.packaged &&
              status.update.phase !== 'disabled' && (
                <Button
                  icon="refresh"
                  loading={task.busy || status.update.phase === 'checking'}
                  onClick={ask(engine.checkForUpdate)}
                >
                  Check for updates
                </Button>
              )
            )}
            {status.hasNotes && (
              <Button icon="sparkles" onClick={openNotes}>
                {'version' in status.update
                  ? `What's new in ${status.update.version}`
                  : "What's new"}
              </Button>
            )}
          </div>
        )}
        {status && <PolicyNotices {...status.policy} />}
        <OutcomeNotice outcome={task.outcome} />
        {staged.dialog}
      </div>
    </Panel>
  );
}

function PolicyNotices({ retired, paused }: PolicyStatus) {
  if (retired) {
    return (
      <Notice role="alert" tone="error" title="This version can no longer trade">
        {retired.reason} Update to {retired.below} or later to list, delist, transfer or move items
        again.
      </Notice>
    );
  }
  return paused.map(({ reason, below, commands }) => (
    <Notice key={`${below} ${commands} ${reason}`} tone="warn" title="Paused in this version">
      {reason} Update to {below} or later. Paused:{' '}
      <code className="mono">{commands.join(', ')}</code>
    </Notice>
  ));
}
