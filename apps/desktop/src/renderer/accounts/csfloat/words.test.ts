import { expect, test } from 'vitest';
import { formatDate } from '../../lib/time/format.ts';
import { feeRate, readinessRows, statisticRows } from './flags.ts';
import { standingView } from './standing.ts';

const march = (day: number, category = 'suspension') => ({
  category,
  createdAt: new Date(Date.UTC(2026, 2, day)).toISOString(),
});
const rate = (standing: string, recentRestrictions = [march(10), march(1)], penaltyProgress = 0) =>
  standingView(
    { standing, recentRestrictions, penaltyProgress, observedAt: '' },
    Date.parse('2026-04-20T12:00:00Z'),
  );

test.each([
  [
    'improves 60 days after its earliest suspension',
    rate('poor'),
    {
      index: 2,
      nextPenalty: '4 day suspension',
      improvesAt: '2026-04-30T00:00:00.000Z',
      daysToImprove: 10,
    },
  ],
  [
    'that is a ban never improves',
    rate('banned'),
    { label: 'Banned', tone: 'negative', nextPenalty: null, daysToImprove: null },
  ],
  [
    'outside the scale keeps its word',
    rate('under_review'),
    { label: 'Under review', tone: 'quiet', index: null, nextPenalty: null, daysToImprove: 10 },
  ],
  [
    'overdue to improve counts no days',
    rate('good', [march(-30)], -1),
    { daysToImprove: 0, penaltyProgress: 0 },
  ],
  [
    'has no day without a dated suspension',
    rate('good', [march(1, 'pardon'), { category: 'suspension', createdAt: 'soon' }], 1.7),
    { improvesAt: null, penaltyProgress: 1 },
  ],
  [
    'lists its four newest restrictions',
    rate(
      'poor',
      [3, 6, 1, 5, 2, 4].map((day) => march(day)),
    ),
    { restrictions: [6, 5, 4, 3].map((day) => march(day)), daysToImprove: 10 },
  ],
])('a standing %s', (_case, rating, expected) => {
  expect(rating).toMatchObject(expected);
});

test.each([
  [{}, 'kyc', '—', 'unknown'],
  [{ know_your_customer: 'approved' }, 'kyc', 'Verified', 'ok'],
  [{ know_your_customer: 'Approved' }, 'kyc', 'Approved', 'unknown'],
  [{ know_your_customer: 'expired' }, 'kyc', 'Expired', 'attention'],
  [{ know_your_customer: 'not_started' }, 'kyc', 'Not started', 'off'],
  [{ has_2fa: false }, '2fa', 'Off', 'off'],
  [{ stripe_connect: { payouts_enabled: true } }, 'payouts', 'Enabled', 'ok'],
  [{ stripe_connect: null }, 'payouts', '—', 'unknown'],
  [{}, 'extension', '—', 'unknown'],
  [{ extension_setup_at: null }, 'extension', 'Not set up', 'off'],
  [{ extension_setup_at: '2026-03-01' }, 'extension', formatDate('2026-03-01'), 'ok'],
  [{ has_api_key: 'true' }, 'api-key', '—', 'unknown'],
])('of %j the readiness "%s" reads "%s"', (flags, key, value, tone) => {
  expect(readinessRows(flags).find((row) => row.key === key)).toMatchObject({ value, tone });
});

test('fees and counts are told only where CSFloat gave numbers', () => {
  expect([0.02, 0.025, 0.07, 0, -0.01, '0.02'].map(feeRate)).toEqual([
    '2%',
    '2.5%',
    '7%',
    '0%',
    null,
    null,
  ]);
  expect(statisticRows({ statistics: { total_sales: 12, total_trades: '3' } })).toEqual([
    { key: 'total_sales', label: 'Sales', value: 12 },
  ]);
});
