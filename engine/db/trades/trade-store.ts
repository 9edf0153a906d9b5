import { on, RecordStore } from '#engine/db/store.ts';
import { expectsOffers } from './committed.ts';
import { historyCoverage, oldestUnsettledTradeAt } from './coverage.ts';
import { postTradeEffects } from './effects.ts';
import { executedTrade, upsertExecutedTrade } from './executed.ts';
import { endForgottenOffers } from './forgotten.ts';
import { tradeLines, upsertTradeLine } from './lines.ts';
import { forgetHold, setHold, setTradeToken } from './links.ts';
import { tradeOffer, upsertTradeOffer } from './offers.ts';
import { storeExecutedTrade, storeOffer } from './storing.ts';

export class TradeStore extends RecordStore {
  readonly upsertTradeOffer = on(this.record, upsertTradeOffer);
  readonly upsertExecutedTrade = on(this.record, upsertExecutedTrade);
  readonly upsertTradeLine = on(this.record, upsertTradeLine);
  readonly tradeOffer = on(this.record, tradeOffer);
  readonly executedTrade = on(this.record, executedTrade);
  readonly tradeLines = on(this.record, tradeLines);
  readonly historyCoverage = on(this.record, historyCoverage);
  readonly expectsOffers = on(this.record, expectsOffers);
  readonly oldestUnsettledTradeAt = on(this.record, oldestUnsettledTradeAt);
  readonly endForgottenOffers = on(this.record, endForgottenOffers);
  readonly storeOffer = on(this.record, storeOffer);
  readonly storeExecutedTrade = on(this.record, storeExecutedTrade);
  readonly postTradeEffects = on(this.record, postTradeEffects);
  readonly setTradeToken = on(this.record, setTradeToken);
  readonly setHold = on(this.record, setHold);
  readonly forgetHold = on(this.record, forgetHold);
}
