import type { ConnectionPhase } from '#shared/answers/accounts.ts';
import type { MarketplaceStatus } from '#shared/answers/csfloat.ts';
import type { AccountLaunch } from '#shared/answers/settings.ts';
import { CS2_MISSING } from '#shared/answers/told-apart.ts';
import type { GlyphName } from '../kit/icon.tsx';
import { formatDate } from '../lib/time/format.ts';
import type { AccountState } from './account-state.ts';
import { accountAction, describeConnection } from './connection.ts';
import { hasKey } from './csfloat/status.ts';

export type AttentionAction =
  'sign-in' | 'connect' | 'check-csfloat' | 'stall-back' | 'replace-key';

/** One condition of an account that needs the trader's hand. */
interface AttentionRow {
  id: string;
  tone: 'warn' | 'error';
  icon: GlyphName;
  text: string;
  action?: { label: string; kind: AttentionAction };
}

type Inputs = Pick<
  AccountState,
  'connection' | 'connecting' | 'queued' | 'venue' | 'launch' | 'remote' | 'silent'
>;

export function accountAttention(inputs: Inputs): AttentionRow[] {
  return [...steamRows(inputs), ...(hasKey(inputs.venue) ? csfloatRows(inputs.venue) : [])];
}

/** The account stands as the trader asked it to open, so nothing is amiss. */
function asOpened(phase: ConnectionPhase | undefined, launch: AccountLaunch | undefined): boolean {
  if (!launch) return false;
  return launch.signIn ? !launch.cs2 && phase === 'STEAM_ONLY' : phase === 'SIGNED_OUT';
}

function* steamRows({
  connection,
  connecting,
  queued,
  launch,
  remote,
  silent,
}: Inputs): Generator<AttentionRow> {
  if (connection?.gc.detail === CS2_MISSING && connection.phase === 'STEAM_ONLY') {
    yield { id: 'gc-missing', tone: 'warn', icon: 'gamepad', text: CS2_MISSING };
    return;
  }
  const phase = connection?.phase;
  const offered =
    remote || silent
      ? 'none'
      : accountAction(phase, connection?.hasSavedCredential ?? false, connecting);
  if (offered === 'sign-in') {
    yield {
      id: 'steam-sign-in',
      tone: 'warn',
      icon: 'log-in',
      text: 'Steam needs a new sign-in',
      action: { label: 'Sign in', kind: 'sign-in' },
    };
  }
  if (offered === 'connect' && !queued && !asOpened(phase, launch)) {
    yield {
      id: 'steam-connect',
      tone: 'warn',
      icon: 'link',
      text: 'Not connected to Steam',
      action: { label: 'Connect', kind: 'connect' },
    };
  }
  if (describeConnection(connection).tone === 'blocked') {
    yield {
      id: 'gc-blocked',
      tone: 'warn',
      icon: 'monitor',
      text: 'CS2 is open on another computer',
    };
  }
}

function* csfloatRows(venue: MarketplaceStatus): Generator<AttentionRow> {
  const { restriction, stall, standing, status, flags } = venue;
  if (restriction?.state === 'suspended') {
    yield {
      id: 'csfloat-suspended',
      tone: 'error',
      icon: 'ban',
      text: `Suspended on CSFloat until ${formatDate(restriction.until)}`,
    };
  }
  if (restriction?.state === 'stale') {
    yield {
      id: 'csfloat-suspension-stale',
      tone: 'warn',
      icon: 'hourglass',
      text: 'CSFloat suspension due to have ended',
      action: { label: 'Check now', kind: 'check-csfloat' },
    };
  }
  if (restriction?.state === 'ended' && stall.away) {
    yield {
      id: 'csfloat-stall-away',
      tone: 'warn',
      icon: 'eye-off',
      text: 'Stall still away since the suspension · listings hidden',
      action: { label: 'Bring it back', kind: 'stall-back' },
    };
  }
  if (standing?.standing === 'banned') {
    yield { id: 'csfloat-standing', tone: 'error', icon: 'ban', text: 'Banned on CSFloat' };
  }
  if (standing?.standing === 'at_risk') {
    yield {
      id: 'csfloat-standing',
      tone: 'warn',
      icon: 'alert-triangle',
      text: 'CSFloat standing at risk · next restriction is a permanent ban',
    };
  }
  if (status === 'INVALID_KEY') {
    yield {
      id: 'csfloat-key',
      tone: 'error',
      icon: 'key',
      text: 'CSFloat rejected the saved key',
      action: { label: 'Replace key', kind: 'replace-key' },
    };
  }
  if (status === 'RESTRICTED') {
    yield { id: 'csfloat-restricted', tone: 'warn', icon: 'ban', text: 'Restricted by CSFloat' };
  }
  if (flags.know_your_customer === 'expired') {
    yield {
      id: 'csfloat-kyc',
      tone: 'warn',
      icon: 'shield-check',
      text: 'CSFloat verification expired',
    };
  }
}
