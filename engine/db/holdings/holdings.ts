import { on, RecordStore } from '../store.ts';
import { releaseSettledListingReservations, releaseUnit } from './allocations.ts';
import { linkTradeLine } from './lineage.ts';
import { casketQuantity, commodityStacks, units } from './stacks.ts';
import { replaceUnits, upsertUnit } from './units.ts';

/** What services ask of the units an account holds. */
export class HoldingsStore extends RecordStore {
  readonly upsertUnit = on(this.record, upsertUnit);
  readonly replaceUnits = on(this.record, replaceUnits);
  readonly linkTradeLine = on(this.record, linkTradeLine);
  readonly commodityStacks = on(this.record, commodityStacks);
  readonly casketQuantity = on(this.record, casketQuantity);
  readonly units = on(this.record, units);
  readonly releaseUnit = on(this.record, releaseUnit);
  readonly releaseSettledListingReservations = on(this.record, releaseSettledListingReservations);
}
