import { randomUUID } from 'node:crypto';
import { EngineRig } from '#sandbox/engine-rig.ts';
import { steamAccount } from '#sandbox/steam/accounts.ts';
import { rifle, STORAGE_UNIT, steamItem } from '#sandbox/steam/items.ts';
import type { RuntimeCommand } from '#shared/commands/types.ts';

/** An item that a press is about, or for a buy order only a name. */
export interface Piece {
  accountId: string;
  assetId: string;
}

export type Pieces = [Piece, ...Piece[]];

interface Wares {
  /** What each account has for sale at first, and what else it has. */
  forSale: number;
  others: number;
  areOthersStored?: boolean;
  venue?: 'steam' | 'csfloat';
}

/** The asset id of an account's item: first come those for sale, then the others. */
export const idOf = (account: number, nth: number) => String((account + 1) * 1_000_000 + nth);

export const unitOf = (account: number) => idOf(account, -1);

/** Accounts that sell, and whose phones are asked for nothing. They are not connected yet. */
export function sellers(accounts: number, wares: Wares): EngineRig {
  const { forSale, others, areOthersStored = false, venue = 'steam' } = wares;
  const rig = new EngineRig(
    Array.from({ length: accounts }, (_, index) => {
      const items = Array.from({ length: forSale + others }, (_, nth) =>
        rifle(idOf(index, nth), areOthersStored && nth >= forSale ? unitOf(index) : null),
      );
      items.push(steamItem(unitOf(index), STORAGE_UNIT, { customName: 'Unit' }));
      return steamAccount(`trader${index + 1}`, index + 1, { items });
    }),
  );
  const { csfloat, market } = rig.world;
  for (const [index, accountId] of rig.accountIds.entries()) {
    const account = market.account(accountId);
    account.confirms.listings = false;
    account.wallet.maxBalanceCents = 10_000_000;
    for (let nth = 0; nth < forSale; nth += 1) {
      const assetId = idOf(index, nth);
      if (venue === 'csfloat') csfloat.list(accountId, assetId, 500);
      else market.list(accountId, { assetId, priceCents: 500 });
    }
    // Nobody knows which of the two Steam does.
    account.keepsItems = index % 2 === 1;
  }
  return rig;
}

export function membersOf<Price>(rig: EngineRig, pieces: Piece[], price: Price) {
  return pieces.map(({ accountId, assetId }) => {
    return { accountId, localId: rig.localIdOf(assetId) ?? '', ...price };
  });
}

function submit(rig: EngineRig, kind: 'LIST' | 'REPRICE', pieces: Piece[]): RuntimeCommand {
  const members = membersOf(rig, pieces, { priceReceiveCents: 700 });
  return { type: 'command.submit', commandId: randomUUID(), kind, members };
}

/** What a trader presses for on Steam's market. */
export const steamPresses = {
  list: (rig: EngineRig, pieces: Pieces) => submit(rig, 'LIST', pieces),
  'take off'(rig: EngineRig, [{ accountId, assetId }]: Pieces): RuntimeCommand {
    const listings = rig.world.market.listings(accountId);
    const listingId = listings.find((listing) => listing.assetId === assetId)?.id ?? '';
    return { type: 'listing.remove', accountId, listingId };
  },
  'new price': (rig: EngineRig, pieces: Pieces) => submit(rig, 'REPRICE', pieces),
  'buy order'(_rig: EngineRig, [{ accountId, assetId }]: Pieces): RuntimeCommand {
    const terms = { priceTotalCents: 30, quantity: 1, currency: 1, billingState: 'WA' };
    return { type: 'buyOrder.create', accountId, marketHashName: `Item ${assetId}`, ...terms };
  },
};

/** From now on Steam shuts the address out above so many requests a minute. Answers how often it has. */
export function limitAddress({ world: { steamSites } }: EngineRig, aMinute: number): () => number {
  let times = 0;
  const shutOut = steamSites.shutOut.bind(steamSites);
  steamSites.shutOut = (route, ...terms) => {
    if (route === '*') times += 1;
    shutOut(route, ...terms);
  };
  steamSites.limit('*', aMinute);
  return () => times;
}
