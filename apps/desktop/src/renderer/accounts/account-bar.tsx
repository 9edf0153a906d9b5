import type { SteamConnection } from '#shared/answers/accounts.ts';
import type { MarketplaceStatus } from '#shared/answers/csfloat.ts';
import type { AccountHoldings } from '#shared/answers/portfolio.ts';
import { Icon } from '../kit/icon.tsx';
import { moveAlongTabs } from '../kit/toggles.tsx';
import type { AccountCard } from './account-card.ts';

interface AccountBarProps {
  accounts: readonly AccountCard[];
  holdings: readonly AccountHoldings[];
  connections: readonly SteamConnection[];
  connecting: ReadonlySet<string>;
  venues: ReadonlyMap<string, MarketplaceStatus>;
  /** The account on screen; null means all of them. */
  scope: string | null;
  busy: boolean;
  canAdd: boolean;
  onAddAccount: () => void;
  onSelect: (accountId: string | null) => void;
}

export function AccountBar({
  accounts,
  scope,
  busy,
  canAdd,
  onAddAccount,
  onSelect,
}: AccountBarProps) {
  const tabs = [{ accountId: null, accountName: 'All accounts' }, ...accounts];
  return (
    <div className="account-bar">
      <div className="account-tabs" role="tablist" aria-label="Accounts" onKeyDown={moveAlongTabs}>
        {tabs.map(({ accountId, accountName }) => (
          <button
            key={accountId}
            type="button"
            role="tab"
            className="account-tab"
            aria-selected={accountId === scope}
            onClick={() => onSelect(accountId)}
          >
            {accountName}
          </button>
        ))}
      </div>
      {canAdd && (
        <button
          type="button"
          className="account-add"
          title="Sign in to another Steam account"
          disabled={busy}
          onClick={onAddAccount}
        >
          <Icon name="user-plus" size={14} />
          Add account
        </button>
      )}
    </div>
  );
}
