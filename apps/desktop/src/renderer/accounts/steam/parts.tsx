import type { AccountHoldings } from '#shared/answers/portfolio.ts';
import { Button, CopyButton } from '../../kit/button.tsx';
import { StatusBadge, type Tone } from '../../kit/marks.tsx';
import type { AccountPageProps, AccountState } from '../account-state.ts';
import { describeStanding } from '../connection.ts';
import { seenCount } from '../seen-count.ts';

// What the Steam page and the overview both show.

const LOOKS = {
  live: { tone: 'positive', icon: 'check-circle' },
  partial: { tone: 'quiet', icon: 'circle-dot' },
  blocked: { tone: 'accent', icon: 'monitor' },
  offline: { tone: 'negative', icon: 'wifi-off' },
  connecting: { tone: 'accent', icon: 'loader' },
} as const;

export function presenceOf(account: AccountState) {
  return account.connecting ? 'connecting' : describeStanding(account).tone;
}

export function connectionTone(account: AccountState): Tone {
  return LOOKS[presenceOf(account)].tone;
}

export function ConnectionBadge({ account }: { account: AccountState }) {
  const { label, detail } = describeStanding(account);
  return (
    <StatusBadge
      {...LOOKS[presenceOf(account)]}
      label={account.connecting ? 'connecting…' : label}
      title={detail}
    />
  );
}

export function isSignedIn({ connection }: AccountState): boolean {
  return connection?.steam.kind === 'authenticated';
}

export function SignOutButton({ account, actions, busy }: AccountPageProps) {
  if (account.remote || !isSignedIn(account)) return null;
  return (
    <Button
      className="far"
      variant="ghost"
      icon="log-out"
      title="Ends the session in this window. The saved sign-in is kept."
      disabled={busy || account.connecting}
      onClick={actions.signOut}
    >
      Sign out
    </Button>
  );
}

export function SteamId({ steamId64 }: { steamId64: string }) {
  return (
    <span className="steam-id">
      <span className="mono">{steamId64}</span>
      <CopyButton value={steamId64} label="Copy Steam ID" />
    </span>
  );
}

export function listedCount(holding: AccountHoldings | undefined): string {
  if (!holding) return '—';
  const { counts, market } = holding;
  return seenCount(counts.listingsActive + counts.listingsOnHold, market);
}
