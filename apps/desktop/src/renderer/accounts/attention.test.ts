import { expect, test } from 'vitest';
import type { ConnectionPhase } from '#shared/answers/accounts.ts';
import type { MarketplaceStatus } from '#shared/answers/csfloat.ts';
import { CS2_MISSING } from '#shared/answers/told-apart.ts';
import { marketplaceStatus, steamConnection } from '../testing/fixtures.ts';
import { accountAttention } from './attention.ts';

type Inputs = Parameters<typeof accountAttention>[0];

const needs = (inputs: Partial<Inputs>) =>
  accountAttention({
    connecting: false,
    remote: false,
    silent: false,
    queued: false,
    ...inputs,
  }).map(({ id }) => id);

const steamOnly = { launch: { signIn: true, cs2: false } };
const leftAlone = { launch: { signIn: false, cs2: false } };

test.each<[ConnectionPhase | null, Partial<Inputs>, string[]]>([
  [null, {}, ['steam-sign-in']],
  [null, { silent: true }, []],
  ['EXPIRED', leftAlone, ['steam-sign-in']],
  ['EXPIRED', { connecting: true }, []],
  ['BLOCKED_ELSEWHERE', steamOnly, ['steam-connect', 'gc-blocked']],
  ['BLOCKED_ELSEWHERE', { remote: true }, ['gc-blocked']],
  ['STEAM_ONLY', steamOnly, []],
  ['STEAM_ONLY', leftAlone, ['steam-connect']],
  ['STEAM_ONLY', {}, ['steam-connect']],
  ['SIGNED_OUT', leftAlone, []],
  ['SIGNED_OUT', steamOnly, ['steam-connect']],
  ['DISCONNECTED', leftAlone, ['steam-connect']],
])('an account that is %s with %j needs %j', (phase, inputs, ids) => {
  const connection = phase ? steamConnection('ada', { phase }) : undefined;
  expect(needs({ connection, ...inputs })).toEqual(ids);
});

test('an account without CS2 needs nothing but that', () => {
  const gc = { state: 'DISCONNECTED', detail: CS2_MISSING } as const;
  const connection = steamConnection('ada', { phase: 'STEAM_ONLY' });
  expect(needs({ connection: { ...connection, gc: { ...connection.gc, ...gc } } })).toEqual([
    'gc-missing',
  ]);
});

const suspension = (state: 'suspended' | 'stale' | 'ended') => ({
  restriction: { kind: 'suspended' as const, until: '2026-03-01T00:00:00Z', state },
});
const atRisk = {
  standing: { standing: 'at_risk', penaltyProgress: null, recentRestrictions: [], observedAt: '' },
};

test.each<[Partial<MarketplaceStatus>, string[]]>([
  [{ status: 'NOT_CONNECTED', ...suspension('suspended'), ...atRisk }, []],
  [
    { status: 'INVALID_KEY', ...suspension('suspended'), ...atRisk },
    ['csfloat-suspended', 'csfloat-standing', 'csfloat-key'],
  ],
  [
    { status: 'DISCONNECTED', ...suspension('stale'), flags: { know_your_customer: 'expired' } },
    ['csfloat-suspension-stale', 'csfloat-kyc'],
  ],
  [{ status: 'CONNECTED', ...suspension('ended') }, []],
  [
    { status: 'RESTRICTED', ...suspension('ended'), stall: { away: true, public: true } },
    ['csfloat-stall-away', 'csfloat-restricted'],
  ],
])('on CSFloat, %j needs %j', (changes, ids) => {
  expect(needs({ connection: steamConnection('ada'), venue: marketplaceStatus(changes) })).toEqual(
    ids,
  );
});
