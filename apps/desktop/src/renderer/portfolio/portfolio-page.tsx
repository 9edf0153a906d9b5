import { useMemo } from 'react';
import type { AccountHoldings } from '#shared/answers/portfolio.ts';
import { AccountsTable } from './accounts-table.tsx';
import { HoldingsPanel } from './holdings-panel.tsx';
import { PortfolioView } from './portfolio-view.tsx';
import { aggregate } from './totals.ts';
import { useValuation } from './use-valuation.ts';
import { ValuePanel } from './value-panel.tsx';

interface PortfolioPageProps {
  accountIds: readonly string[];
  /** The rows of those accounts. */
  holdings: readonly AccountHoldings[];
  scope: string | null;
  avatars: ReadonlyMap<string, string | null>;
  onSelectAccount: (accountId: string) => void;
  onConnectCsfloat: (accountId: string) => void;
}

export function PortfolioPage(props: PortfolioPageProps) {
  const { accountIds, holdings, scope, avatars, onSelectAccount } = props;
  const state = useValuation(accountIds);
  const totals = useMemo(() => aggregate(holdings), [holdings]);
  const now = Date.now();
  const facts = { holdings, valuation: state.valuation, now };
  return (
    <div className="portfolio scroll">
      <HoldingsPanel holdings={holdings} totals={totals} scope={scope} state={state} now={now} />
      <PortfolioView {...facts} totals={totals} onConnectCsfloat={props.onConnectCsfloat} />
      <ValuePanel state={state} totals={totals} />
      {scope === null && holdings.length > 0 && (
        <AccountsTable {...facts} avatars={avatars} onSelectAccount={onSelectAccount} />
      )}
    </div>
  );
}
