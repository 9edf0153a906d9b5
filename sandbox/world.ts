import type { Clock } from '#engine/kernel/clock.ts';
import type { SteamAccount } from './steam/accounts.ts';
import { SimulatedMarket } from './steam/market/market.ts';
import { marketRoutes } from './steam/market/routes.ts';
import { emptyMarket, type MarketState } from './steam/market/state.ts';
import { tradeRoutes } from './steam/trades/routes.ts';
import { emptyTrades, type TradesState } from './steam/trades/state.ts';
import { SimulatedTrades } from './steam/trades/trades.ts';
import { SteamWorld } from './steam/world.ts';
import { SimulatedWeb } from './web/simulated-web.ts';

/** All that the venues know. Plain data, so that the world can be put away and taken up again. */
export interface WorldState {
  accounts: SteamAccount[];
  market: MarketState;
  trades: TradesState;
}

/** A world in which these accounts have done nothing yet. */
export function newWorldState(accounts: SteamAccount[]): WorldState {
  return {
    accounts,
    market: emptyMarket(),
    trades: emptyTrades(),
  };
}

/** Every simulated venue, over one state, one clock and one web. */
export class SandboxWorld {
  readonly steam: SteamWorld;
  readonly web: SimulatedWeb;
  readonly market: SimulatedMarket;
  readonly trades: SimulatedTrades;

  constructor(
    readonly clock: Clock,
    readonly state: WorldState,
  ) {
    this.steam = new SteamWorld(clock, state.accounts);
    this.web = new SimulatedWeb(clock, () => this.steam.online);
    this.market = new SimulatedMarket(this.steam, state.market);
    this.web.mount(...marketRoutes(this.market));
    this.trades = new SimulatedTrades(this.steam, state.trades);
    this.web.mount(...tradeRoutes(this.trades));
  }
}
