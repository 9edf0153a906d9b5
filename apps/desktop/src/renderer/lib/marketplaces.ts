import type { MarketplaceStatus } from '#shared/answers/csfloat.ts';

export type VenueId = 'steam' | 'csfloat';

export interface Marketplace {
  code: 'STEAM' | 'CSFLOAT';
  id: VenueId;
  label: string;
  /** Every account has it, or it is set up for each account with a key. */
  connection: 'account' | 'key';
}

/** Where items are sold, in the order in which venues are always named. */
export const MARKETPLACES: readonly Marketplace[] = [
  { code: 'STEAM', id: 'steam', label: 'Steam', connection: 'account' },
  { code: 'CSFLOAT', id: 'csfloat', label: 'CSFloat', connection: 'key' },
];

export const VENUE_NAME: Readonly<Record<VenueId, string>> = { steam: 'Steam', csfloat: 'CSFloat' };

/** The window's id for the code by which rows and commands name a venue. */
export const VENUE_ID = { STEAM: 'steam', CSFLOAT: 'csfloat' } as const;

/** "Listed on Steam and CSFloat". */
export function listedOnTitle(venues: readonly VenueId[]): string {
  return `Listed on ${venues.map((venue) => VENUE_NAME[venue]).join(' and ')}`;
}

/** The venues set up on each account; an account whose standing is not known yet is left out. */
export function setUpByAccount(
  accountIds: readonly string[],
  csfloat: ReadonlyMap<string, Pick<MarketplaceStatus, 'status'>>,
): Map<string, ReadonlySet<VenueId>> {
  const setUp = new Map<string, ReadonlySet<VenueId>>();
  for (const accountId of accountIds) {
    const standing = csfloat.get(accountId);
    if (standing === undefined) continue;
    const connected = standing.status !== 'NOT_CONNECTED';
    setUp.set(accountId, new Set<VenueId>(connected ? ['steam', 'csfloat'] : ['steam']));
  }
  return setUp;
}

export interface VenueOffer {
  /** What a venue filter lists. */
  shown: Marketplace[];
  /** What the trader may be invited to set up, and on which account. */
  addable: { market: Marketplace; accountId: string }[];
}

export function venueOffer({
  accountIds,
  setUp,
  counts,
}: {
  accountIds: readonly string[];
  setUp: ReadonlyMap<string, ReadonlySet<VenueId>>;
  /** How many rows the page holds on each venue. */
  counts: Readonly<Partial<Record<Marketplace['code'], number>>>;
}): VenueOffer {
  const [accountId] = accountIds;
  const known = accountIds.every((id) => setUp.has(id));
  const isShown = ({ connection, code, id }: Marketplace) =>
    connection === 'account' ||
    (counts[code] ?? 0) > 0 ||
    accountIds.some((account) => setUp.get(account)?.has(id));
  return {
    shown: MARKETPLACES.filter(isShown),
    addable:
      known && accountId
        ? MARKETPLACES.filter((market) => !isShown(market)).map((market) => ({ market, accountId }))
        : [],
  };
}
