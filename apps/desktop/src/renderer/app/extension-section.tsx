import type { Desk } from './desk.ts';
import type { DeskState, ViewScope } from './desk-state.ts';
import { chosenExtension } from './extension-pages.ts';

interface ExtensionViewProps {
  desk: Desk;
  state: DeskState;
  view: ViewScope;
}

/** Gives the view of an extension's section what it may know and do. */
export function ExtensionView({ desk, state, view }: ExtensionViewProps) {
  const section = chosenExtension(state);
  if (section === undefined) return null;
  return (
    <section.component
      key={section.id}
      {...view}
      scope={state.scope}
      activeAccount={view.accounts.find(({ accountId }) => accountId === state.scope) ?? null}
      navigate={({ section: id, accountId }) => {
        desk.navigate({ section: id });
        if (accountId !== undefined) desk.choose(accountId);
      }}
      openItem={(name) => desk.openItem(name, 'extension')}
    />
  );
}
