import type { Clock } from '#engine/kernel/clock.ts';
import { SimulatedCsfloat } from './csfloat/csfloat.ts';
import { csfloatRoutes } from './csfloat/routes.ts';
import { schemaRoute } from './csfloat/schema.ts';
import { type CsfloatState, emptyCsfloat } from './csfloat/state.ts';
import { newWebsite, SimulatedWebsite, type WebsiteState } from './maker/website.ts';
import { type PricesState, SimulatedPrices, usualPrices } from './prices/prices.ts';
import { priceRoutes } from './prices/routes.ts';
import type { SteamAccount } from './steam/accounts.ts';
import { avatarRoute } from './steam/avatars.ts';
import { SimulatedMarket } from './steam/market/market.ts';
import { marketRoutes } from './steam/market/routes.ts';
import { emptyMarket, type MarketState } from './steam/market/state.ts';
import { SteamSites } from './steam/sites.ts';
import { checkoutRoutes } from './steam/store/routes.ts';
import { type StoreState, usualStore } from './steam/store/state.ts';
import { SimulatedStore } from './steam/store/store.ts';
import { tradeRoutes } from './steam/trades/routes.ts';
import { emptyTrades, type TradesState } from './steam/trades/state.ts';
import { SimulatedTrades } from './steam/trades/trades.ts';
import { connectLibraries } from './steam/wire/network.ts';
import { SteamWorld } from './steam/world.ts';
import { SimulatedWeb } from './web/simulated-web.ts';

/** Count it up when a world that was put away before could no longer go on. */
export const WORLD_EDITION = 3;

/** All that the venues know. Plain data, so that the world can be put away and taken up again. */
export interface WorldState {
  edition: number;
  accounts: SteamAccount[];
  market: MarketState;
  prices: PricesState;
  website: WebsiteState;
  trades: TradesState;
  csfloat: CsfloatState;
  store: StoreState;
}

/** A world in which these accounts have done nothing yet. */
export function newWorldState(accounts: SteamAccount[]): WorldState {
  return {
    edition: WORLD_EDITION,
    accounts,
    market: emptyMarket(),
    prices: usualPrices(),
    website: newWebsite(),
    trades: emptyTrades(),
    csfloat: emptyCsfloat(),
    store: usualStore(),
  };
}

/** Every simulated venue, over one state, one clock and one web. */
export class SandboxWorld {
  readonly steam: SteamWorld;
  readonly web: SimulatedWeb;
  readonly steamSites: SteamSites;
  readonly market: SimulatedMarket;
  readonly prices: SimulatedPrices;
  readonly website: SimulatedWebsite;
  readonly trades: SimulatedTrades;
  readonly csfloat: SimulatedCsfloat;
  readonly store: SimulatedStore;

  constructor(
    readonly clock: Clock,
    readonly state: WorldState,
  ) {
    this.steam = new SteamWorld(clock, state.accounts);
    connectLibraries(this.steam);
    this.web = new SimulatedWeb(clock, () => this.steam.online);
    this.steamSites = new SteamSites(this.steam);
    this.web.guard(this.steamSites);
    this.web.mount(...this.steamSites.routes(), avatarRoute);
    this.market = new SimulatedMarket(this.steam, state.market);
    this.web.mount(...marketRoutes(this.market));
    this.website = new SimulatedWebsite(clock, state.website);
    this.web.mount(...this.website.routes());
    this.prices = new SimulatedPrices(clock, state.prices);
    this.web.mount(...priceRoutes(this.prices, this.market, this.website));
    this.trades = new SimulatedTrades(this.steam, state.trades);
    this.web.mount(...tradeRoutes(this.trades));
    this.csfloat = new SimulatedCsfloat(this.steam, state.csfloat, this.trades);
    this.web.mount(...csfloatRoutes(this.csfloat), schemaRoute);
    this.store = new SimulatedStore(this.steam, this.market, state.store);
    this.web.mount(...checkoutRoutes(this.store));
  }
}
