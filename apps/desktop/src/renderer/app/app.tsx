import { useEffect, useState } from 'react';
import { AccountBar } from '../accounts/account-bar.tsx';
import { SignInPrompt } from '../accounts/member/prompt.tsx';
import { SignInCard } from '../accounts/sign-in/card.tsx';
import { FocusedTitle } from '../kit/focused-title.tsx';
import { keepFocus } from '../kit/keep-focus.ts';
import { keepPressesMeant } from '../kit/meant-presses.ts';
import { PageHeaderSlotsProvider } from '../kit/paged/page-header.tsx';
import { ViewBoundary } from '../kit/view-boundary.tsx';
import { EngineStateContext } from '../lib/engine-state.ts';
import { useStore } from '../lib/store.ts';
import { useTimeZone } from '../lib/time/zone.ts';
import { ListingWorkspace } from '../markets/workspace/workspace.tsx';
import { WorkIndicator } from '../work/indicator.tsx';
import { NotificationBell } from '../work/notifications/bell.tsx';
import { NotificationProvider } from '../work/notifications/provider.tsx';
import { NotificationStack } from '../work/notifications/stack.tsx';
import { WorkProvider } from '../work/provider.tsx';
import { Content } from './content.tsx';
import type { Desk } from './desk.ts';
import { type DeskState, isRemote, standingOf, type ViewScope } from './desk-state.ts';
import { Header } from './header.tsx';
import { shownSection } from './host-pages.ts';
import { steamRestOf } from './refresh-holds.ts';
import { Sidebar } from './sidebar.tsx';
import { useSidebar } from './use-sidebar.ts';
import { useViewScope } from './use-view-scope.ts';
import { useWorkspaces } from './use-workspaces.ts';

/** The frame that every screen sits in. */
export function App({ desk }: { desk: Desk }) {
  useEffect(keepFocus, []);
  useEffect(keepPressesMeant, []);
  const state = useStore(desk.store);
  const view = useViewScope(state);
  return (
    <EngineStateContext value={state.engine}>
      <WorkProvider accountIds={view.accountIds}>
        <NotificationProvider
          accounts={view.accounts}
          venues={state.venues}
          onNavigate={(route) => desk.navigate(route)}
        >
          <ViewBoundary inBar>
            <NotificationStack />
          </ViewBoundary>
          <FocusedTitle />
          <Frame desk={desk} state={state} view={view} />
        </NotificationProvider>
      </WorkProvider>
    </EngineStateContext>
  );
}

/** Stands inside the providers, so that what it keeps for its views can use the outbox. */
function Frame({ desk, state, view }: { desk: Desk; state: DeskState; view: ViewScope }) {
  const sidebar = useSidebar();
  const workspaces = useWorkspaces(desk, view.accounts);
  const [badge, setBadge] = useState<HTMLElement | null>(null);
  const [actions, setActions] = useState<HTMLElement | null>(null);
  // Every time on screen follows the chosen zone.
  useTimeZone();

  const section = shownSection(state).id;
  const dock = {
    accounts: view.accounts,
    onOpenItem: (name: string) => desk.openItemFromWorkspace(name),
  };
  return (
    <PageHeaderSlotsProvider value={{ badge, actions }}>
      <div
        className="app"
        data-collapsed={sidebar.collapsed || undefined}
        data-pinned={sidebar.pinned || undefined}
      >
        <Sidebar desk={desk} state={state} form={sidebar} />
        {/* Not before the press ends, or what it was meant for would slide away under it. */}
        <main className="main" onPointerDown={sidebar.holdStill} onPointerUp={sidebar.makeRoom}>
          <ViewBoundary inBar>
            <AccountBar
              accounts={state.accounts}
              holdings={state.holdings}
              standingOf={(accountId) => standingOf(state, accountId)}
              scope={state.scope}
              busy={state.busy}
              venues={state.venues}
              canAdd={!isRemote(state)}
              onAddAccount={() => desk.change({ signingIn: { kind: 'new' } })}
              onSelect={(scope) => desk.choose(scope)}
              aside={
                <>
                  <div data-slot="listing-workspace" />
                  <ViewBoundary inBar>
                    <ListingWorkspace workspace={workspaces.listing} {...dock} />
                    <ListingWorkspace workspace={workspaces.reprice} {...dock} />
                  </ViewBoundary>
                  <ViewBoundary inBar>
                    <WorkIndicator
                      {...view}
                      connections={state.connections}
                      isRemote={isRemote(state)}
                      steamRestsUntil={steamRestOf(state.refreshHolds)}
                      onOpenListings={(route) => desk.navigate({ section: 'listings', ...route })}
                    />
                  </ViewBoundary>
                  <ViewBoundary inBar>
                    <NotificationBell />
                  </ViewBoundary>
                </>
              }
            />
          </ViewBoundary>
          <ViewBoundary inBar>
            <Header state={state} badgeRef={setBadge} actionsRef={setActions} />
          </ViewBoundary>
          {/* A view keeps nothing when the section or the account changes. */}
          <div key={`${section} ${state.scope}`} className="content" data-focus-home>
            <Content
              desk={desk}
              state={state}
              section={section}
              sidebar={sidebar}
              view={view}
              workspaces={workspaces}
            />
          </div>
        </main>
        {state.signingIn && (
          <SignInCard
            account={state.signingIn.kind === 'account' ? state.signingIn.account : undefined}
            title={titleOf(state)}
            connected={connectedAccounts(state)}
            onSignedIn={(account) => void desk.signedIn(account)}
            onClose={() => desk.change({ signingIn: null })}
          />
        )}
        <SignInPrompt
          settings={state.settings}
          paused={state.signingIn !== null}
          onSettings={(settings) => desk.change({ settings })}
        />
      </div>
    </PageHeaderSlotsProvider>
  );
}

function titleOf({ signingIn, accounts }: DeskState): string | undefined {
  if (signingIn?.kind === 'account') return undefined;
  return accounts.length === 0 ? 'Connect a Steam account' : 'Add another Steam account';
}

function connectedAccounts({ connections }: DeskState): ReadonlySet<string> {
  return new Set(
    connections
      .filter(({ steam }) => steam.kind === 'authenticated')
      .map(({ accountId }) => accountId),
  );
}
