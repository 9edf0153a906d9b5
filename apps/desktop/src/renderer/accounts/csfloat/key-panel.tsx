import { type FormEvent, type ReactNode, useState } from 'react';
import type { MarketplaceStatus } from '#shared/answers/csfloat.ts';
import { Button } from '../../kit/button.tsx';
import { Field } from '../../kit/fields.tsx';
import { bringIntoSight } from '../../kit/into-sight.ts';
import { VenueMark } from '../../kit/logos.tsx';
import { StatusBadge } from '../../kit/marks.tsx';
import { Panel, PanelHeader } from '../../kit/panels.tsx';
import { OutcomeNotice, useTask } from '../../kit/task.tsx';
import { engine } from '../../lib/engine.ts';
import { systemName } from '../../lib/system.ts';
import { formatRelative } from '../../lib/time/format.ts';
import { explain, hasKey, isKeyAtRest, labelOf, lapsingSales } from './status.ts';

const KEY_INFO = {
  label: 'What a CSFloat key allows',
  content: (
    <div className="prose">
      <h3>A connected key lets this app</h3>
      <ul>
        <li>Read your CSFloat balance, fees, standing and sales</li>
        <li>List items from your Steam inventory, change their prices and delist them</li>
        <li>Edit and cancel your CSFloat buy orders</li>
        <li>Set your stall away or public</li>
      </ul>
      <p>
        A CSFloat sale is delivered by a Steam trade offer, so delivering one also needs Steam
        signed in, and you confirm the offer in the Steam Mobile app.
      </p>
      <p>
        Forget key deletes the key from this computer only. To stop it working anywhere, revoke it
        on your CSFloat profile.
      </p>
    </div>
  ),
};

export interface CsfloatProps {
  accountId: string;
  status: MarketplaceStatus | undefined;
  /** Takes every status that was answered, so that the whole window shows the same. */
  onChanged: (status: MarketplaceStatus) => void;
}

/** The key travels one way: it is typed here, sent once and cleared. */
export function MarketplacePanel({
  accountId,
  status,
  onChanged,
  footer,
}: CsfloatProps & { footer?: ReactNode }) {
  const [key, setKey] = useState('');
  const { busy, mark, outcome, say, run } = useTask();
  const { text, tone, icon, hint } = labelOf(status);
  const check = () =>
    run(() => engine.refreshMarketplace(accountId).then(onChanged), { keep: true });
  // "Connected to …" must not go on standing under a key that is no longer in use.
  const disconnect = (mode: 'disconnect' | 'forget') =>
    run(() => engine.disconnectMarketplace(accountId, mode).then(onChanged), {
      keep: outcome?.tone !== 'success',
    });

  async function connect(typed?: string) {
    await run(async () => say(explain(await engine.connectMarketplace(accountId, typed))), {
      mark: typed ? 'connect' : 'reconnect',
    });
    setKey('');
    engine.marketplaceStatus(accountId).then(onChanged, () => {});
  }

  async function submit(event: FormEvent) {
    event.preventDefault();
    if (!busy && key.trim() !== '') await connect(key);
  }

  const lapsing = status?.status === 'DISCONNECTED' ? null : lapsingSales(status);
  const costs = lapsing ? ` ${lapsing}` : '';

  return (
    <Panel>
      <PanelHeader
        title="CSFloat"
        mark={<VenueMark venue="csfloat" size={16} decorative />}
        info={KEY_INFO}
        actions={<StatusBadge label={text} tone={tone} icon={icon} title={hint} />}
      />
      <div className="panel-body">
        {status?.remoteSteamId && (
          <p className="hint">
            Key belongs to CSFloat account {status.remoteSteamId}
            {status.checkedAt && ` · last checked ${formatRelative(status.checkedAt)}`}
          </p>
        )}
        {status?.reason && <p className="hint">{status.reason}</p>}
        {hasKey(status) && (
          <div className="button-row">
            {isKeyAtRest(status) ? (
              <Button
                size="sm"
                variant="primary"
                icon="link"
                title="Takes the saved key into use again."
                loading={mark === 'reconnect'}
                disabled={busy}
                onClick={() => connect()}
              >
                Connect
              </Button>
            ) : (
              <Button size="sm" icon="refresh" disabled={busy} onClick={check}>
                Check now
              </Button>
            )}
            {status.status !== 'DISCONNECTED' && (
              <Button
                size="sm"
                icon="unlink"
                title={`Stops using the key. It stays saved.${costs}`}
                disabled={busy}
                onClick={() => disconnect('disconnect')}
              >
                Disconnect
              </Button>
            )}
            <Button
              size="sm"
              variant="danger"
              icon="trash"
              title={`Deletes the saved key from ${systemName()}. It is not revoked at CSFloat.${costs}`}
              disabled={busy}
              onClick={() => disconnect('forget')}
            >
              Forget key
            </Button>
          </div>
        )}
        {lapsing && <p className="hint">{lapsing}</p>}
        <form className="key-form" onSubmit={submit}>
          <Field label={hasKey(status) ? 'Replace the saved key' : 'CSFloat API key'} icon="key">
            <input
              type="password"
              value={key}
              placeholder="Paste your developer key"
              autoComplete="off"
              spellCheck={false}
              disabled={busy}
              // Who presses "Connect CSFloat" has come for this field.
              data-focus-home={!hasKey(status) || undefined}
              onChange={({ target }) => setKey(target.value)}
            />
          </Field>
          <Button
            type="submit"
            variant="primary"
            icon="link"
            loading={mark === 'connect'}
            disabled={busy || key.trim() === ''}
          >
            {hasKey(status) ? 'Replace key' : 'Connect'}
          </Button>
        </form>
        {/* With a key, this panel ends its page, and the answer would lie beyond the window's edge. */}
        {outcome && (
          <div ref={bringIntoSight}>
            <OutcomeNotice outcome={outcome} />
          </div>
        )}
        {footer}
      </div>
    </Panel>
  );
}
