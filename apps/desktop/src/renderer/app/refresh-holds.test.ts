import { expect, test } from 'vitest';
import type { RefreshStatus, ScopeStatus } from '#shared/answers/refresh.ts';
import { FAMILY_VIEW_ON } from '#shared/answers/told-apart.ts';
import { STEAM_RESTS } from '#shared/answers/work.ts';
import { formatClock } from '../lib/time/format.ts';
import { describeHold, steamRestOf } from './refresh-holds.ts';

const heldUntil = '2026-03-01T14:30:00.000Z';

test.each([
  [{ reason: 'blocked-elsewhere', heldSurface: 'gc-inventory' }, 'CS2 is open on another computer'],
  [{ reason: FAMILY_VIEW_ON, heldUntil, heldSurface: 'steam-wallet' }, FAMILY_VIEW_ON],
  [{ reason: 'gc-disconnected' }, 'reconnecting to the Game Coordinator'],
  [
    { reason: 'daily read limit spent', heldUntil, heldSurface: 'csfloat-inventory' },
    `the CSFloat inventory paused until ${formatClock(heldUntil)} (daily read limit spent)`,
  ],
  [
    { reason: 'daily read limit spent', heldUntil },
    `reads paused until ${formatClock(heldUntil)} (daily read limit spent)`,
  ],
  [
    { reason: 'steam-rests', heldUntil },
    `Steam asked this computer to wait until ${formatClock(heldUntil)}`,
  ],
  [
    { reason: 'rate-limited', heldUntil, heldSurface: 'steam-new' },
    'steam-new is retrying after a request to slow down',
  ],
  [
    { reason: 'suspicious-successful-empty-session', heldSurface: 'steam-market' },
    'listings is retrying after an empty answer that may be false',
  ],
  [{ reason: 'page-start-mismatch:0:500' }, 'retrying after an incomplete answer'],
  [{ reason: 'mylistings failed: HTTP 502' }, 'retrying after mylistings failed: HTTP 502'],
])('%o reads "%s"', (hold, words) => {
  expect(describeHold(hold)).toBe(words);
});

test('Steam rests for as long as it turns away all, or shows one account no listings', () => {
  const scope = (surface: string, until: string): ScopeStatus => ({
    ref: { surface, scope: { kind: 'account' } },
    since: heldUntil,
    needs: 1,
    state: 'held',
    reason: STEAM_RESTS,
    until,
  });
  const status = (rest: Partial<RefreshStatus>): RefreshStatus => {
    return { accountId: 'ada', tier: 'ACTIVE', running: true, scopes: [], ...rest };
  };
  const later = '2026-03-01T14:35:00.000Z';
  const history = status({ scopes: [scope('steam-market-history', later)] });
  const listings = status({ scopes: [scope('steam-market', later)] });
  const all = status({ reason: 'steam-rests', heldUntil });
  expect(steamRestOf([history])).toBeUndefined();
  expect(steamRestOf([all, history])).toBe(heldUntil);
  expect(steamRestOf([listings, all])).toBe(later);
});
