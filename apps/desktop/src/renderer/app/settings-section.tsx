import { SettingsView } from '../settings/settings-view.tsx';
import type { Desk } from './desk.ts';
import { type DeskState, isRemote } from './desk-state.ts';
import type { SidebarForm } from './use-sidebar.ts';

interface SettingsSectionProps {
  desk: Desk;
  state: DeskState;
  sidebar: SidebarForm;
}

export function SettingsSection({ state, sidebar }: SettingsSectionProps) {
  return (
    <SettingsView
      accounts={state.accounts}
      remote={isRemote(state)}
      sidebarPinned={sidebar.pinned}
      onSidebarPinned={sidebar.pin}
    />
  );
}
