import { csfloatActs } from './csfloat/acts.ts';
import { priceActs } from './prices/acts.ts';
import { secretsOf } from './secrets.ts';
import type { SteamItem } from './steam/items.ts';
import { marketActs } from './steam/market/acts.ts';
import { tradeActs } from './steam/trades/acts.ts';
import type { WebFault } from './web/simulated-web.ts';
import type { SandboxWorld } from './world.ts';

/** What a test in another process can do in the world, or ask of it. All of it travels as JSON. */
export function actsOf(world: SandboxWorld) {
  const { steam, web } = world;
  return {
    state: () => world.state,
    secrets: secretsOf(world),
    arrange: (route: string, fault: WebFault, times?: number) => web.arrange(route, fault, times),
    give: (accountName: string, item: SteamItem) => steam.give(accountName, item),
    /** A listing goes with its item, and the market history says nothing of it. */
    loseListing(accountName: string, listingId: string) {
      const listing = world.market.listings(accountName).find(({ id }) => id === listingId);
      if (!listing) throw new Error(`${accountName} has no listing ${listingId} on the market.`);
      listing.state = 'cancelled';
      steam.take(accountName, listing.assetId);
    },
    /** Steam asks the account by e-mail from now on. */
    takePhone(accountName: string) {
      steam.account(accountName).guard = ['email-code'];
    },
    endMemberSessions: () => world.website.endSessions(),
    ...marketActs(world.market),
    ...priceActs(world.prices, steam),
    ...tradeActs(world.trades),
    ...csfloatActs(world.csfloat),
  };
}
