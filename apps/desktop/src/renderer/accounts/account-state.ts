import type { MarketplaceStatus } from '#shared/answers/csfloat.ts';
import type { AccountHoldings } from '#shared/answers/portfolio.ts';
import type { AccountLaunch } from '#shared/answers/settings.ts';
import type { PurgeRequest } from '#shared/engine-process.ts';
import type { AccountCard } from './account-card.ts';
import type { Standing } from './connection.ts';

/** How one account stands, as far as the window has read it. */
export interface AccountState extends Standing {
  card: AccountCard;
  /** An engine host holds the account, and signs it in itself. */
  remote: boolean;
  lastError?: string;
  holding?: AccountHoldings;
  venue?: MarketplaceStatus;
  launch?: AccountLaunch;
}

/** What the frame does for that account. */
export interface AccountActions {
  connect(): void;
  signIn(): void;
  signOut(): void;
  writeLaunch(launch: AccountLaunch): Promise<void>;
  clear(mode: PurgeRequest['mode']): Promise<void>;
  venueChanged(status: MarketplaceStatus): void;
}

export interface AccountPageProps {
  account: AccountState;
  actions: AccountActions;
  /** A task that a person started is under way. */
  busy: boolean;
}
