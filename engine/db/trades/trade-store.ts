import { on, RecordStore } from '#engine/db/store.ts';
import { committedTradeAssets } from './committed.ts';
import { historyCoverage } from './coverage.ts';
import { executedTrade, upsertExecutedTrade } from './executed.ts';
import { tradeLines, upsertTradeLine } from './lines.ts';
import { tradeOffer, upsertTradeOffer } from './offers.ts';

export class TradeStore extends RecordStore {
  readonly upsertTradeOffer = on(this.record, upsertTradeOffer);
  readonly upsertExecutedTrade = on(this.record, upsertExecutedTrade);
  readonly upsertTradeLine = on(this.record, upsertTradeLine);
  readonly tradeOffer = on(this.record, tradeOffer);
  readonly executedTrade = on(this.record, executedTrade);
  readonly tradeLines = on(this.record, tradeLines);
  readonly historyCoverage = on(this.record, historyCoverage);
  readonly committedTradeAssets = on(this.record, committedTradeAssets);
}
