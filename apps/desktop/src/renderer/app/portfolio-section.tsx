import { useMemo } from 'react';
import { PortfolioPage } from '../portfolio/portfolio-page.tsx';
import type { Desk } from './desk.ts';
import type { DeskState, ViewScope } from './desk-state.ts';

interface PortfolioSectionProps {
  desk: Desk;
  state: DeskState;
  view: ViewScope;
}

export function PortfolioSection({ desk, state, view }: PortfolioSectionProps) {
  const { accountIds, accounts } = view;
  const holdings = useMemo(
    () => accountIds.flatMap((id) => state.holdings.find((row) => row.accountId === id) ?? []),
    [accountIds, state.holdings],
  );
  return (
    <PortfolioPage
      accountIds={accountIds}
      holdings={holdings}
      scope={state.scope}
      avatars={new Map(accounts.map(({ accountId, avatarRef }) => [accountId, avatarRef]))}
      onSelectAccount={(accountId) => desk.navigate({ section: 'inventory', accountId })}
      onConnectCsfloat={(accountId) => desk.addVenue(accountId, 'csfloat')}
    />
  );
}
