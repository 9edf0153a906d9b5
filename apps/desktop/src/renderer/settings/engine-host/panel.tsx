import { type FormEvent, useContext, useEffect, useState } from 'react';
import {
  ENGINE_HOST_SURFACE,
  type EngineHostStatus,
  type RemoteHostStatus,
} from '#shared/answers/engine-host.ts';
import { Button } from '../../kit/button.tsx';
import { Field } from '../../kit/fields.tsx';
import { bringIntoSight } from '../../kit/into-sight.ts';
import { StatusBadge } from '../../kit/marks.tsx';
import { KeyValue, Notice, Panel, PanelHeader } from '../../kit/panels.tsx';
import { failure, OutcomeNotice, useTask } from '../../kit/task.tsx';
import { engine } from '../../lib/engine.ts';
import { EngineStateContext } from '../../lib/engine-state.ts';
import { useFollowed } from '../../lib/use-followed.ts';
import { useStagedLoss } from '../../markets/workspace/staged-loss.tsx';
import { forgetHanded } from '../../markets/workspace/unsent.ts';
import { useOutbox } from '../../work/provider.tsx';
import { describeState, SILENT, statusRows } from './status.ts';

export function EngineHostPanel() {
  const task = useTask();
  const outbox = useOutbox();
  const staged = useStagedLoss();
  const fail = (error: unknown) => task.say(failure(error));
  const [status] = useFollowed<EngineHostStatus>(ENGINE_HOST_SURFACE, engine.engineStatus, fail);
  const remote = status?.kind === 'remote' ? status : null;
  const isSilent = useContext(EngineStateContext).kind === 'gone' && remote?.state === 'connected';
  const [url, setUrl] = useState('');
  const [label, setLabel] = useState('');
  const [token, setToken] = useState('');

  useEffect(() => {
    if (!remote) return;
    setUrl((typed) => typed || remote.url);
    setLabel((typed) => typed || remote.label);
  }, [remote]);

  /** What the outbox still holds was meant for the engine in use, and would be lost or go astray. */
  const swap = (mark: string, change: () => Promise<unknown>) =>
    task.run(
      async () => {
        if (!(await staged.isAnswered(outbox)) || !(await staged.isAgreed())) return;
        await change();
        await forgetHanded();
        setToken('');
        location.reload();
        // Busy until the window has gone.
        await new Promise(() => {});
      },
      { mark },
    );

  function connect(event: FormEvent) {
    event.preventDefault();
    void swap('connect', () => engine.connectHost({ url: url.trim(), label: label.trim(), token }));
  }

  return (
    <Panel>
      <PanelHeader
        title="Engine host"
        icon="globe"
        badge={
          remote && (
            <StatusBadge
              {...(isSilent ? SILENT : describeState(remote))}
              title={remote.detail ?? undefined}
            />
          )
        }
      />
      <form className="panel-body engine-host" noValidate onSubmit={connect}>
        <p className="hint">
          Drive an engine host running elsewhere instead of the engine on this computer. Your
          accounts and the trading record then stay on that machine.
        </p>
        <KeyValue rows={statusRows(status, isSilent)} />
        {remote && <HostNotice status={remote} />}
        <Field label="Host address" hint="With its http:// or https:// scheme.">
          <input
            className="input"
            type="url"
            name="url"
            placeholder="address and port"
            autoComplete="off"
            spellCheck={false}
            disabled={task.busy}
            value={url}
            onChange={(event) => setUrl(event.target.value)}
          />
        </Field>
        <Field label="Label">
          <input
            className="input"
            type="text"
            name="label"
            placeholder="Optional"
            maxLength={64}
            autoComplete="off"
            disabled={task.busy}
            value={label}
            onChange={(event) => setLabel(event.target.value)}
          />
        </Field>
        <Field
          label="Token"
          hint={
            remote
              ? 'Leave blank to keep the one already stored.'
              : 'Kept encrypted on this computer.'
          }
        >
          <input
            className="input"
            type="password"
            name="token"
            autoComplete="off"
            disabled={task.busy}
            value={token}
            onChange={(event) => setToken(event.target.value)}
          />
        </Field>
        <div className="button-row">
          <Button
            type="submit"
            variant="primary"
            icon="link"
            loading={task.mark === 'connect'}
            disabled={task.busy || url.trim() === ''}
          >
            {remote ? 'Reconnect' : 'Connect to host'}
          </Button>
          {remote && (
            <Button
              // Whoever cannot reach the host is on the way to this button.
              ref={remote.state === 'connected' && !isSilent ? undefined : bringIntoSight}
              icon="unlink"
              title="Back to the engine on this computer. The host keeps running; the token stays stored."
              loading={task.mark === 'disconnect'}
              disabled={task.busy}
              onClick={() => swap('disconnect', engine.disconnectHost)}
            >
              Use this computer
            </Button>
          )}
        </div>
        <OutcomeNotice outcome={task.outcome} />
        {staged.dialog}
      </form>
    </Panel>
  );
}

function HostNotice({ status }: { status: RemoteHostStatus }) {
  const { state, detail, build } = status;
  if (state !== 'connected') {
    const tone = state === 'refused' ? 'error' : 'warn';
    return (
      detail && (
        <Notice role="status" tone={tone} title={describeState(status).label}>
          {detail}
        </Notice>
      )
    );
  }
  return (
    build === null && (
      <Notice
        role="status"
        tone="unknown"
        title="This host does not say which engine build it runs, so whether it was built with this desktop cannot be checked. A command it does not know answers with its own sentence."
      />
    )
  );
}
