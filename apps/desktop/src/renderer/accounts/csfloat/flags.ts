import type { MarketplaceStatus } from '#shared/answers/csfloat.ts';
import { isObject } from '#shared/json.ts';
import type { GlyphName } from '../../kit/icon.tsx';
import { formatDate } from '../../lib/time/format.ts';
import { humanize } from '../../lib/words/text.ts';

/** CSFloat's account fields under its own names; any of them may be missing or of another form. */
type Flags = MarketplaceStatus['flags'];

interface Reading {
  value: string;
  tone: 'ok' | 'attention' | 'off' | 'unknown';
}

interface ReadinessRow extends Reading {
  key: string;
  icon: GlyphName;
  label: string;
}

const UNKNOWN: Reading = { value: '—', tone: 'unknown' };
const KYC_OK = ['approved', 'verified', 'completed', 'complete'];
const KYC_ATTENTION = ['expired', 'rejected', 'failed', 'denied'];
const KYC_OFF = ['unsubmitted', 'none', 'not_started', 'unverified'];

export function readinessRows(flags: Flags): ReadinessRow[] {
  const payouts = isObject(flags.stripe_connect) ? flags.stripe_connect.payouts_enabled : null;
  return [
    {
      key: 'kyc',
      icon: 'shield-check',
      label: 'Verification',
      ...verification(flags.know_your_customer),
    },
    { key: '2fa', icon: 'smartphone', label: 'Two-factor', ...onOff(flags.has_2fa, 'On') },
    { key: 'payouts', icon: 'coins', label: 'Payouts', ...onOff(payouts, 'Enabled') },
    { key: 'extension', icon: 'globe', label: 'Extension', ...extension(flags.extension_setup_at) },
    { key: 'api-key', icon: 'key', label: 'API key', ...onOff(flags.has_api_key, 'On') },
  ];
}

function verification(word: unknown): Reading {
  if (typeof word !== 'string' || word === '') return UNKNOWN;
  if (KYC_OK.includes(word)) return { value: 'Verified', tone: 'ok' };
  if (KYC_OFF.includes(word)) return { value: 'Not started', tone: 'off' };
  return { value: humanize(word), tone: KYC_ATTENTION.includes(word) ? 'attention' : 'unknown' };
}

function onOff(flag: unknown, on: string): Reading {
  if (typeof flag !== 'boolean') return UNKNOWN;
  return flag ? { value: on, tone: 'ok' } : { value: 'Off', tone: 'off' };
}

function extension(setUpAt: unknown): Reading {
  if (setUpAt === null || setUpAt === '') return { value: 'Not set up', tone: 'off' };
  const isDate = typeof setUpAt === 'string' && !Number.isNaN(Date.parse(setUpAt));
  return isDate ? { value: formatDate(setUpAt), tone: 'ok' } : UNKNOWN;
}

const STATISTICS = {
  total_sales: 'Sales',
  total_purchases: 'Purchases',
  total_trades: 'Trades',
  total_verified_trades: 'Verified',
  total_failed_trades: 'Failed',
  total_avoided_trades: 'Avoided',
};

export function statisticRows({
  statistics,
}: Flags): { key: string; label: string; value: number }[] {
  if (!isObject(statistics)) return [];
  return Object.entries(STATISTICS).flatMap(([key, label]) => {
    const value = statistics[key];
    return typeof value === 'number' && Number.isFinite(value) ? [{ key, label, value }] : [];
  });
}

/** 0.025 reads "2.5%". */
export function feeRate(fraction: unknown): string | null {
  if (typeof fraction !== 'number' || !Number.isFinite(fraction) || fraction < 0) return null;
  // Rounded first, since 0.07 × 100 is not quite 7.
  return `${Number((fraction * 100).toFixed(1))}%`;
}

/** How many trades wait for the trader. */
export function pendingCounts({ actionable_trades: count }: Flags): number | null {
  return typeof count === 'number' && Number.isSafeInteger(count) && count >= 0 ? count : null;
}
