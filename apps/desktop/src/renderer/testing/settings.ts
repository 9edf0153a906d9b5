/*
 * Answers the marketplace commands from one status kept in a closure, so what a connect,
 * disconnect or stall command changes shows in later status answers. Each call of the function
 * starts a state of its own.
 */
import type { MarketplaceStatus } from '#shared/answers/csfloat.ts';
import { marketplaceStatus } from './fixtures.ts';
import type { StandInAnswers } from './stand-in.ts';

/**
 * Takes fractions: 0.2 days is 4.8 hours ago, and 0.01 is 14.4 minutes.
 */
const daysAgo = (days: number) => new Date(Date.now() - days * 86_400_000).toISOString();

/** A CSFloat account whose suspension has just ended and has left its stall away. */
export function afterSuspension(accountId: string): StandInAnswers {
  const remoteSteamId = '76561198040112233';
  const connected = marketplaceStatus({
    status: 'CONNECTED',
    remoteSteamId,
    checkedAt: daysAgo(0.01),
    observedAt: daysAgo(0.01),
    availableCents: 128_450,
    pendingCents: 21_199,
    restriction: { kind: 'suspended', until: daysAgo(0.2), state: 'ended' },
    stall: { away: true, public: true },
    standing: {
      standing: 'at_risk',
      penaltyProgress: 0.4,
      recentRestrictions: [
        { category: 'pardon', createdAt: daysAgo(20) },
        { category: 'suspension', createdAt: daysAgo(4.2) },
      ],
      observedAt: daysAgo(0.01),
    },
    flags: {
      know_your_customer: 'approved',
      has_2fa: true,
      has_api_key: true,
      stripe_connect: { payouts_enabled: false },
      fee: 0.02,
      withdraw_fee: 0.025,
      actionable_trades: 3,
      statistics: { total_sales: 1412, total_purchases: 233, total_trades: 1645 },
    },
  });
  let status = connected;
  // Makes a new object and leaves `connected` as it was. The merge is shallow, so a nested part
  // such as `stall` has to be given whole.
  const change = (changes: Partial<MarketplaceStatus>) => (status = { ...status, ...changes });
  return {
    'marketplace.status': (asked) => (asked.accountId === accountId ? status : marketplaceStatus()),
    'marketplace.refresh': () => change({ checkedAt: daysAgo(0) }),
    'marketplace.connect': () => {
      // Goes back to the first state, stall away included, but counts on from the current
      // generation: a disconnect and a connect after generation 1 give 3.
      status = { ...connected, generation: status.generation + 1 };
      return { kind: 'connected', remoteSteamId, generation: status.generation };
    },
    'marketplace.disconnect': ({ mode }) =>
      (status = marketplaceStatus({
        status: 'DISCONNECTED',
        reason: mode === 'forget' ? 'forgotten' : 'disconnected',
        remoteSteamId,
        generation: status.generation + 1,
      })),
    'marketplace.stall': ({ away, stallPublic }) =>
      change({
        stall: { away: away ?? status.stall.away, public: stallPublic ?? status.stall.public },
      }),
  };
}
