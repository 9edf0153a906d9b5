import { on, RecordStore } from '#engine/db/store.ts';
import {
  externalOrderCommitmentCents,
  recordBuyOrderFill,
  reservedWalletCents,
  settleBuyOrderReservation,
} from './buy-orders.ts';
import {
  economicEvent,
  economicEvents,
  evidenceEconomicAmount,
  lastUnexplainedMovement,
  postEconomicEvent,
} from './postings.ts';

export class Ledger extends RecordStore {
  readonly postEconomicEvent = on(this.record, postEconomicEvent);
  readonly evidenceEconomicAmount = on(this.record, evidenceEconomicAmount);
  readonly economicEvent = on(this.record, economicEvent);
  readonly economicEvents = on(this.record, economicEvents);
  readonly lastUnexplainedMovement = on(this.record, lastUnexplainedMovement);
  readonly recordBuyOrderFill = on(this.record, recordBuyOrderFill);
  readonly settleBuyOrderReservation = on(this.record, settleBuyOrderReservation);
  readonly externalOrderCommitmentCents = on(this.record, externalOrderCommitmentCents);
  readonly reservedWalletCents = on(this.record, reservedWalletCents);
}
