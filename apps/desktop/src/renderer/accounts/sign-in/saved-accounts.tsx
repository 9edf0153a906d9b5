import { useEffect, useState } from 'react';
import { Avatar } from '../../kit/avatar.tsx';
import { Icon } from '../../kit/icon.tsx';
import { listAccountsWhenReady } from '../../lib/engine.ts';
import { type AccountCard, cardOf } from '../account-card.ts';

/** The accounts that can sign in without a person, read once for each opening of the card. */
export function useSavedAccounts(wanted: boolean): readonly AccountCard[] {
  const [accounts, setAccounts] = useState<readonly AccountCard[]>([]);
  useEffect(() => {
    if (!wanted) return;
    let open = true;
    listAccountsWhenReady(undefined, undefined, () => open).then(
      (entries) => open && setAccounts(entries.filter(({ hasSession }) => hasSession).map(cardOf)),
      // The other ways to sign in are there without the list.
      () => {},
    );
    return () => {
      open = false;
    };
  }, [wanted]);
  return accounts;
}

interface SavedAccountsProps {
  accounts: readonly AccountCard[];
  connected: ReadonlySet<string>;
  disabled: boolean;
  onReconnect: (accountId: string) => void;
}

export function SavedAccounts({ accounts, connected, disabled, onReconnect }: SavedAccountsProps) {
  const rank = ({ accountId }: AccountCard) => Number(connected.has(accountId));
  return (
    <section className="saved-accounts" aria-label="Saved accounts">
      <div className="hint">Saved accounts</div>
      <div className="scroll">
        {/* Those that can be picked come first, since not all may be in sight. */}
        {accounts
          .toSorted((one, other) => rank(one) - rank(other))
          .map(({ accountId, accountName, avatarRef }) => {
            const isConnected = connected.has(accountId);
            return (
              <button
                key={accountId}
                type="button"
                className="pick-row"
                disabled={disabled}
                // The keyboard still reaches it, or it could not scroll the list.
                aria-disabled={isConnected || undefined}
                onClick={isConnected ? undefined : () => onReconnect(accountId)}
              >
                <Avatar
                  name={accountName}
                  photo={avatarRef}
                  size={32}
                  presence={isConnected ? 'live' : undefined}
                />
                <span className="cut">
                  {!isConnected && <span className="unseen">Reconnect as </span>}
                  {accountName}
                  {isConnected && <span className="unseen"> is already connected</span>}
                </span>
                <Icon name={isConnected ? 'check' : 'chevron-right'} size={14} />
              </button>
            );
          })}
      </div>
      <div className="hint or">or sign in</div>
    </section>
  );
}
