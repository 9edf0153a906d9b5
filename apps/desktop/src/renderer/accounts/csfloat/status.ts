import type {
  MarketplaceConnectionStatus,
  MarketplaceConnectResult,
  MarketplaceStatus,
} from '#shared/answers/csfloat.ts';
import type { GlyphName } from '../../kit/icon.tsx';
import type { Tone } from '../../kit/marks.tsx';
import type { Outcome } from '../../kit/task.tsx';
import { plural } from '../../lib/words/text.ts';

interface StatusLabel {
  text: string;
  /** Where CSFloat's name stands beside it. */
  short?: string;
  tone: Tone;
  icon: GlyphName;
  hint: string;
}

const LABELS: Record<MarketplaceConnectionStatus, StatusLabel> = {
  CONNECTED: {
    text: 'Connected',
    tone: 'positive',
    icon: 'check-circle',
    hint: 'Listings, sales and balances are read with the saved key.',
  },
  CHECKING: {
    text: 'Checking…',
    short: 'Checking',
    tone: 'accent',
    icon: 'loader',
    hint: 'Asking CSFloat whether the saved key still works.',
  },
  INVALID_KEY: {
    text: 'Key rejected',
    tone: 'negative',
    icon: 'x-circle',
    hint: 'CSFloat refused the saved key. Replace it below, or forget it.',
  },
  RESTRICTED: {
    text: 'Restricted by CSFloat',
    short: 'Restricted',
    tone: 'warn',
    icon: 'ban',
    hint: 'The key works but CSFloat has restricted this account.',
  },
  THROTTLED: {
    text: 'Rate limited',
    tone: 'warn',
    icon: 'hourglass',
    hint: 'CSFloat asked us to slow down. The saved key is still in use.',
  },
  UNAVAILABLE: {
    text: 'CSFloat unreachable',
    short: 'Unreachable',
    tone: 'warn',
    icon: 'wifi-off',
    hint: 'CSFloat did not answer. The saved key is still in use.',
  },
  DISCONNECTED: {
    text: 'Disconnected',
    tone: 'quiet',
    icon: 'unlink',
    hint: 'The key is saved but not in use. Connect again to resume.',
  },
  NOT_CONNECTED: {
    text: 'Not connected',
    tone: 'quiet',
    icon: 'circle-dot',
    hint: 'Paste a developer key from your CSFloat profile to connect.',
  },
};

export function labelOf(venue: MarketplaceStatus | undefined): StatusLabel {
  const label = LABELS[venue?.status ?? 'NOT_CONNECTED'];
  // A key that was forgotten is not saved any more.
  return venue?.reason === 'forgotten' ? { ...label, hint: LABELS.NOT_CONNECTED.hint } : label;
}

export function hasKey(venue: MarketplaceStatus | undefined): venue is MarketplaceStatus {
  return venue !== undefined && venue.status !== 'NOT_CONNECTED';
}

/** The key is saved and not in use. */
export function isKeyAtRest({ status, reason }: MarketplaceStatus): boolean {
  return status === 'DISCONNECTED' && reason !== 'forgotten';
}

/** What is lost with the key, unless its owner sees to it on CSFloat. */
export function lapsingSales(venue: MarketplaceStatus | undefined): string | null {
  const sales = venue?.openSales ?? [];
  if (sales.length === 0) return null;
  const [first, second, ...more] = sales;
  const names = [first, second, more.length > 0 && `${more.length} more`].filter(Boolean);
  const count = plural(sales.length, 'open sale');
  return `Without the key, ${count} will lapse unless you deliver on CSFloat: ${names.join(', ')}.`;
}

/** What came of a key, in words. */
export function explain(result: MarketplaceConnectResult): Outcome {
  switch (result.kind) {
    case 'connected':
      return { tone: 'success', text: `Connected to CSFloat account ${result.remoteSteamId}.` };
    case 'identity-mismatch':
      return {
        tone: 'error',
        text: `That key belongs to CSFloat account ${result.remoteSteamId}, not ${result.expectedSteamId}. Nothing was saved or replaced.`,
      };
    case 'rejected':
      return {
        tone: 'error',
        text: `CSFloat refused the key (${result.reason}). The saved connection is unchanged.`,
      };
    case 'unavailable':
      return {
        tone: 'warn',
        text: `CSFloat could not be reached (${result.reason}). The saved connection is unchanged.`,
      };
  }
}
