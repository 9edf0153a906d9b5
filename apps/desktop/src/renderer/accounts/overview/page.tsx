import { Avatar } from '../../kit/avatar.tsx';
import { Button } from '../../kit/button.tsx';
import { Icon } from '../../kit/icon.tsx';
import { Panel, PanelHeader } from '../../kit/panels.tsx';
import { OutcomeNotice } from '../../kit/task.tsx';
import type { VenueId } from '../../lib/marketplaces.ts';
import type { AccountPageProps, AccountState } from '../account-state.ts';
import { type AttentionAction, accountAttention } from '../attention.ts';
import { useCsfloat } from '../csfloat/use-csfloat.ts';
import { ConnectionBadge, presenceOf, SignOutButton, SteamId } from '../steam/parts.tsx';
import { DataPanel } from './clearing.tsx';
import { VenueCards } from './venue-cards.tsx';

export function AccountOverview({
  onOpen,
  ...props
}: AccountPageProps & { onOpen: (venue: VenueId) => void }) {
  const { account, actions } = props;
  const csfloat = useCsfloat(account.card.accountId, actions.venueChanged);
  const busy = props.busy || csfloat.task.busy;
  const rows = accountAttention(account);
  const act: Record<AttentionAction, () => void> = {
    'sign-in': actions.signIn,
    connect: actions.connect,
    'replace-key': () => onOpen('csfloat'),
    'stall-back': csfloat.bringStallBack,
    'check-csfloat': csfloat.check,
  };
  return (
    <>
      <OutcomeNotice outcome={csfloat.task.outcome} />
      <AccountHead account={account} />
      {rows.length > 0 && (
        <section className="panel needs-you" aria-label="Needs you">
          {rows.map(({ id, tone, icon, text, action }) => (
            <div key={id} data-tone={tone}>
              <Icon name={icon} />
              {text}
              {action && (
                <Button
                  size="sm"
                  variant={tone === 'error' ? 'primary' : 'default'}
                  disabled={busy}
                  onClick={act[action.kind]}
                >
                  {action.label}
                </Button>
              )}
            </div>
          ))}
        </section>
      )}
      <VenueCards account={account} onOpen={onOpen} />
      {account.remote ? (
        <Panel>
          <PanelHeader title="On the engine host" icon="globe" />
          <p className="panel-body">
            This account is held by the engine host, which manages its sign-in, sessions, data and
            removal.
          </p>
        </Panel>
      ) : (
        <DataPanel {...props} busy={busy} />
      )}
      <div className="button-row">
        <SignOutButton {...props} busy={busy} />
      </div>
    </>
  );
}

function AccountHead({ account }: { account: AccountState }) {
  const { accountName, personaName, avatarRef, steamId64 } = account.card;
  return (
    <header className="account-head">
      <Avatar name={accountName} photo={avatarRef} size={52} presence={presenceOf(account)} />
      <div>
        <h2 className="cut">{personaName || accountName}</h2>
        <div className="hint">
          {personaName && <span className="cut">{accountName}</span>}
          <SteamId steamId64={steamId64} />
        </div>
      </div>
      <ConnectionBadge account={account} />
    </header>
  );
}
