import type { CatalogueFields, Named } from '#shared/answers/catalogue.ts';
import type { ReleaseStatus } from '#shared/answers/release.ts';
import type { OpenWorkRow, WaitingRow } from '#shared/answers/work.ts';
import { picture } from './item-fixtures.ts';
import type { StandInAnswers } from './stand-in.ts';

export const minutesAgo = (minutes: number) =>
  new Date(Date.now() - minutes * 60_000).toISOString();

/** What the catalogue says of an item that it knows. */
export function named(name: string): CatalogueFields {
  return {
    matchKey: name,
    name,
    skinPhase: null,
    marketHashName: name,
    category: 'Rifle',
    rarity: { id: 'rarity_legendary_weapon', name: 'Classified', colour: '#d32ce6' },
    collection: null,
    imageUrl: picture('#d32ce6'),
    unresolved: null,
    minFloat: 0,
    maxFloat: 1,
    csfloatSupport: 'supported',
    catalogueMarketable: true,
  };
}

/** One item of a Steam listing command that is queued. */
export function workRow(name: string, changes: Partial<OpenWorkRow> = {}): Named<OpenWorkRow> {
  return {
    accountId: 'north_desk',
    commandId: 'command-1',
    commandKind: 'LIST',
    commandState: 'RUNNING',
    authority: 'HUMAN',
    submittedAt: minutesAgo(2),
    memberId: name,
    memberState: 'QUEUED',
    waitDeadline: null,
    quantity: 1,
    localId: name,
    stackKey: null,
    defIndex: 7,
    quality: 4,
    paintIndex: 282,
    paintWear: 0.2,
    destinationCasketId: null,
    priceReceiveCents: 3367,
    currency: null,
    actionKind: null,
    actionState: null,
    updatedAt: minutesAgo(1),
    reason: null,
    hashName: name,
    retryAt: null,
    attempt: null,
    attemptLimit: null,
    readsPausedUntil: null,
    retryCause: null,
    canStop: 1,
    ...named(name),
    ...changes,
  };
}

/** A sell listing that has waited a few minutes for the phone. */
export function owedRow(name: string, changes: Partial<Named<WaitingRow>> = {}): Named<WaitingRow> {
  return {
    kind: 'SELL_LISTING',
    wants: 'confirm',
    accountId: 'north_desk',
    id: name,
    hashName: name,
    localId: name,
    defIndex: 7,
    paintIndex: 282,
    quality: 4,
    paintWear: 0.2,
    paintSeed: 661,
    buyerPriceCents: 141,
    receiveCents: 123,
    currency: 1,
    currentBuyerPriceCents: null,
    currentReceiveCents: null,
    confirmBy: null,
    counterparty: null,
    saleFailsAt: null,
    items: 1,
    distinctItems: 1,
    waitingSince: minutesAgo(5),
    expiresAt: null,
    observedAt: minutesAgo(1),
    observationComplete: 1,
    commandId: null,
    authority: null,
    actionId: null,
    confirmation: null,
    ...named(name),
    ...changes,
  };
}

export function releaseStatus(changes: Partial<ReleaseStatus> = {}): ReleaseStatus {
  const policy = { retired: null, paused: [], fetchedAt: null };
  return {
    version: '0.2.4',
    packaged: false,
    hasNotes: true,
    update: { phase: 'idle' },
    policy,
    ...changes,
  };
}

/** What a shell answers about this open work and these confirmations, with no other news. */
export function engineWorking(
  work: Named<OpenWorkRow>[] = [],
  owed: Named<WaitingRow>[] = [],
): StandInAnswers {
  const state = { version: 1 as const, accounts: {} };
  return {
    'work.open': ({ accountIds }) => ({
      rows: work.filter(({ accountId }) => accountIds.includes(accountId)),
    }),
    'waiting.open': ({ accountIds }) => ({
      kind: 'page',
      rows: owed.filter(({ accountId }) => accountIds.includes(accountId)),
      coverage: accountIds.flatMap((accountId) =>
        (['steam-market', 'steam-trade-offers'] as const).map((surface) => ({
          accountId,
          surface,
          observedAt: minutesAgo(1),
          complete: 1 as const,
        })),
      ),
    }),
    'release.status': () => releaseStatus(),
    'facts.since': ({ accountId, after }) => ({ accountId, rows: [], cursor: after, more: false }),
    'notifications.state': () => state,
    'notifications.seen': () => state,
  };
}

/** A little of everything that the work panel can show. */
export function busyDay(): StandInAnswers {
  const listing = { actionKind: 'CREATE_SELL_LISTING' };
  const reprice = {
    commandId: 'command-2',
    commandKind: 'REPRICE',
    accountId: 'pier_nine',
    actionKind: 'UPDATE_SELL_LISTING_PRICE',
    updatedAt: minutesAgo(3),
  };
  return engineWorking(
    [
      workRow('AWP | Asiimov (Field-Tested)', { ...listing, memberState: 'RUNNING' }),
      workRow('AK-47 | Redline (Field-Tested)', {
        ...listing,
        memberState: 'AWAITING_CONFIRMATION',
      }),
      workRow('★ Karambit | Doppler (Factory New)', {
        memberState: 'RETRIEVING',
        actionKind: 'RETRIEVE_FROM_CASKET',
      }),
      workRow("M4A1-S | Chantico's Fire (Minimal Wear)", { ...listing, memberState: 'COMPLETE' }),
      workRow('Glock-18 | Fade (Factory New)', {
        ...listing,
        memberState: 'FAILED',
        reason: 'Steam refused the listing: the item is no longer in your inventory.',
      }),
      workRow('Desert Eagle | Blaze (Factory New)', {
        ...reprice,
        memberState: 'AWAITING_VENUE',
        retryCause: 'cooldown',
        retryAt: minutesAgo(-4),
      }),
      workRow('USP-S | Kill Confirmed (Well-Worn)', {
        ...reprice,
        memberState: 'AWAITING_CONFIRMATION',
        waitDeadline: minutesAgo(-50),
      }),
    ],
    [
      owedRow('AK-47 | Redline (Field-Tested)'),
      owedRow('Kilowatt Case', {
        kind: 'TRADE_OFFER',
        items: 3,
        distinctItems: 2,
        expiresAt: minutesAgo(-600),
      }),
      owedRow('USP-S | Kill Confirmed (Well-Worn)', {
        kind: 'LISTING_PRICE_CHANGE',
        accountId: 'pier_nine',
        confirmBy: 'email',
        currentBuyerPriceCents: 160,
        expiresAt: minutesAgo(-50),
      }),
    ],
  );
}
