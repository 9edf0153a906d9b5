import type { AccountEntry, SteamConnection } from '#shared/answers/accounts.ts';
import type { MarketplaceStatus } from '#shared/answers/csfloat.ts';
import type { KestrovaStatus } from '#shared/answers/member.ts';
import type { AccountHoldings, HoldingsCounts } from '#shared/answers/portfolio.ts';
import { DEFAULT_SETTINGS, type DesktopSettings } from '#shared/answers/settings.ts';
import { ZERO_COUNTS } from '../portfolio/totals.ts';
import { signingIn } from './sign-in-fixtures.ts';
import type { StandInAnswers } from './stand-in.ts';
import { valuationOf } from './valuation.ts';
import { engineWorking } from './work.ts';

const READ_AT = new Date(Date.now() - 4 * 60_000).toISOString();

export function accountEntry(id: string, changes: Partial<AccountEntry> = {}): AccountEntry {
  return {
    id,
    accountName: id,
    steamId64: '76561198000000001',
    hasSession: true,
    avatarRef: null,
    personaName: null,
    ...changes,
  };
}

export function steamConnection(
  accountId: string,
  changes: Partial<SteamConnection> = {},
): SteamConnection {
  return {
    accountId,
    phase: 'CONNECTED',
    steam: { kind: 'authenticated', steamId64: '76561198000000001', accountName: accountId },
    gc: { state: 'CONNECTED', generation: 1, detail: null, observedAt: READ_AT },
    hasSavedCredential: true,
    lastError: null,
    observedAt: READ_AT,
    ...changes,
  };
}

interface HoldingsChanges extends Partial<Omit<AccountHoldings, 'counts'>> {
  counts?: Partial<HoldingsCounts>;
}

export function holdings(accountId: string, changes: HoldingsChanges = {}): AccountHoldings {
  return {
    accountId,
    accountName: accountId,
    steamId64: '76561198000000001',
    currency: 1,
    walletMinimumCents: 1,
    walletIncrementCents: 1,
    wallet: { balanceCents: 0, delayedBalanceCents: 0, observedAt: READ_AT },
    csfloatWallet: null,
    reservedCents: 0,
    externalCommitmentCents: 0,
    availableToCommitCents: 0,
    commitmentMultiple: 1,
    reserveCents: 0,
    commitmentCapCents: 0,
    commitmentHeadroomCents: 0,
    openOrderCount: 0,
    openOrderCap: null,
    listedReceiveCents: 0,
    onHoldReceiveCents: 0,
    awaitingConfirmationReceiveCents: 0,
    buyOrderOpenCents: 0,
    itemsRevision: '',
    inventory: { observedAt: READ_AT, settled: true },
    market: { observedAt: READ_AT, settled: true },
    ...changes,
    counts: { ...ZERO_COUNTS, ...changes.counts },
  };
}

export function marketplaceStatus(changes: Partial<MarketplaceStatus> = {}): MarketplaceStatus {
  return {
    venue: 'csfloat',
    status: 'NOT_CONNECTED',
    remoteSteamId: null,
    generation: 0,
    checkedAt: null,
    reason: null,
    availableCents: null,
    pendingCents: null,
    flags: {},
    observedAt: null,
    restriction: null,
    stall: { away: null, public: null },
    standing: null,
    ...changes,
  };
}

export function memberStatus(changes: Partial<KestrovaStatus> = {}): KestrovaStatus {
  return {
    state: 'signedOut',
    account: null,
    verifiedAt: null,
    ended: null,
    problem: null,
    ...changes,
  };
}

const wallet = (balanceCents: number) => ({
  balanceCents,
  delayedBalanceCents: 0,
  observedAt: READ_AT,
});

/** What a shell with these accounts answers; settings, sign-ins and connections are kept. */
export function deskOf(
  accounts: AccountEntry[],
  rows: AccountHoldings[] = accounts.map((account) => holdings(account.id)),
  connections: SteamConnection[] = accounts.map((account) => steamConnection(account.id)),
): StandInAnswers {
  // The member's prompt would cover the window.
  let settings: DesktopSettings = { ...DEFAULT_SETTINGS, prompts: { kestrovaSignIn: 'hidden' } };
  let member = memberStatus();
  const connected = new Map(connections.map((row) => [row.accountId, row]));
  const connectionOf = (id: string) =>
    connected.get(id) ??
    steamConnection(id, { phase: 'SIGNED_OUT', steam: { kind: 'signed-out' } });
  const connect = (row: SteamConnection) => {
    connected.set(row.accountId, row);
    return row;
  };
  const listed = new Map(accounts.map((account) => [account.id, account]));
  return {
    ...signingIn((id) => listed.set(id, listed.get(id) ?? accountEntry(id))),
    ...engineWorking(),
    'settings.read': () => settings,
    'settings.write': ({ appearance }) => (settings = { ...settings, appearance }),
    'settings.launch': ({ accountId, launch }) =>
      (settings = { ...settings, accounts: { ...settings.accounts, [accountId]: launch } }),
    'settings.currency': ({ currency }) => (settings = { ...settings, currency }),
    'settings.time': ({ time }) => (settings = { ...settings, time }),
    'settings.appliedValue': ({ appliedValue }) => (settings = { ...settings, appliedValue }),
    'csfloat.protection': ({ enabled }) => {
      settings = { ...settings, csfloat: { protection: enabled } };
      return undefined;
    },
    'csfloat.overview': ({ accountId }) => ({
      accountId,
      policy: { preventDuplicates: settings.csfloat.protection, version: 1 },
      observations: [],
      conflicts: [],
    }),
    'accounts.clearable': () => ({ refusal: null }),
    'history.coverage': () => [],
    'settings.prompts': ({ prompts }) => (settings = { ...settings, prompts }),
    'kestrova.status': () => member,
    'kestrova.signIn': () => (member = memberStatus({ state: 'signingIn' })),
    'kestrova.cancelSignIn': () => (member = memberStatus()),
    'market.fx': () => null,
    'engine.status': () => ({ kind: 'local', desktopVersion: '0.2.4' }),
    'accounts.list': () => [...listed.values()],
    'portfolio.read': ({ accountIds }) => rows.filter((row) => accountIds.includes(row.accountId)),
    'portfolio.valuation': ({ accountIds }) =>
      valuationOf(rows.filter((row) => accountIds.includes(row.accountId))),
    'session.status': ({ accountIds }) => accountIds.map(connectionOf),
    'session.connect': ({ accountId, cs2 = true }) =>
      connect(steamConnection(accountId, { phase: cs2 ? 'CONNECTED' : 'STEAM_ONLY' })),
    'session.signOut': ({ accountId }) =>
      connect({ ...connectionOf(accountId), phase: 'SIGNED_OUT', steam: { kind: 'signed-out' } }),
    'marketplace.status': () => marketplaceStatus(),
    'refresh.status': ({ accountIds }) =>
      accountIds.map((accountId) => ({ accountId, tier: 'ACTIVE', running: true, scopes: [] })),
    'refresh.now': () => ({}),
    'refresh.scope': ({ accountIds }) => ({ kind: 'scoped', accountIds }),
  };
}

/** Three accounts as a trader might keep them. */
export function tradersDesk(): StandInAnswers {
  return deskOf(
    [
      accountEntry('north_desk', { steamId64: '76561198040112233' }),
      accountEntry('pier_nine', { steamId64: '76561198055667788' }),
      accountEntry('reserve_01', { steamId64: '76561198099887766' }),
    ],
    [
      holdings('north_desk', {
        wallet: wallet(431807),
        counts: {
          itemsMain: 612,
          itemsCrated: 240,
          commodityMain: 31,
          itemsListed: 18,
          storageUnits: 2,
          buyOrdersActive: 21,
        },
      }),
      holdings('pier_nine', {
        wallet: wallet(61240),
        counts: {
          itemsMain: 214,
          itemsCrated: 96,
          itemsListed: 7,
          storageUnits: 1,
          csfloatBuyOrdersActive: 6,
        },
      }),
      holdings('reserve_01', { currency: 3, wallet: wallet(120455), counts: { itemsMain: 91 } }),
    ],
    [
      steamConnection('north_desk'),
      steamConnection('pier_nine'),
      steamConnection('reserve_01', {
        phase: 'STEAM_ONLY',
        gc: { state: 'DISCONNECTED', generation: null, detail: null, observedAt: READ_AT },
      }),
    ],
  );
}
