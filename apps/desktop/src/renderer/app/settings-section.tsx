import { launchFor } from '#shared/answers/settings.ts';
import type { AccountCard } from '../accounts/account-card.ts';
import type { AccountActions, AccountState } from '../accounts/account-state.ts';
import { SettingsView } from '../settings/settings-view.tsx';
import type { Outbox } from '../work/outbox.ts';
import { useOutbox } from '../work/provider.tsx';
import type { Desk } from './desk.ts';
import { type DeskState, isRemote, standingOf } from './desk-state.ts';
import type { SidebarForm } from './use-sidebar.ts';

interface SettingsSectionProps {
  desk: Desk;
  state: DeskState;
  sidebar: SidebarForm;
}

export function SettingsSection({ desk, state, sidebar }: SettingsSectionProps) {
  const outbox = useOutbox();
  const card = state.accounts.find(({ accountId }) => accountId === state.scope);
  return (
    <SettingsView
      accounts={state.accounts}
      loaded={state.engine.kind === 'answering'}
      remote={isRemote(state)}
      chosen={
        card
          ? {
              account: stateOf(card, state),
              actions: actionsOf(card, desk, outbox),
              busy: state.busy || state.engine.kind === 'gone',
            }
          : null
      }
      onSelectAccount={(accountId) => desk.choose(accountId)}
      sidebarPinned={sidebar.pinned}
      onSidebarPinned={sidebar.pin}
    />
  );
}

function stateOf(card: AccountCard, state: DeskState): AccountState {
  const { accountId } = card;
  const isOwn = (row: { accountId: string }) => row.accountId === accountId;
  return {
    card,
    remote: isRemote(state),
    ...standingOf(state, accountId),
    lastError: state.connectErrors.get(accountId),
    holding: state.holdings.find(isOwn),
    venue: state.venues.get(accountId),
    launch: state.settings ? launchFor(state.settings, accountId) : undefined,
  };
}

function actionsOf(card: AccountCard, desk: Desk, outbox: Outbox): AccountActions {
  const { accountId, accountName } = card;
  return {
    connect: () => desk.run(`Connecting ${accountName}`, () => desk.connections.attempt(accountId)),
    signIn: () => desk.change({ signingIn: { kind: 'account', account: card } }),
    signOut: () =>
      desk.run(`Signing out of ${accountName}`, () => desk.connections.signOut(accountId)),
    writeLaunch: (launch) => desk.writeLaunch(accountId, launch),
    clear: (mode) => desk.clearAccount({ accountId, mode }, outbox),
    venueChanged: (status) => desk.venueChanged(accountId, status),
  };
}
