/** One page of a list that the engine keeps in order. */
export interface Page<Row> {
  kind: 'page';
  requestId: string;
  /** Stands for the state of the accounts that the page was read at. */
  revision: string;
  rows: Row[];
  /** Brings the next page; to be handed back as it is. */
  nextCursor: string | null;
  hasNext: boolean;
  /** Counts over the whole result. */
  total: PageTotals;
}

export interface PageTotals {
  handles: number;
  quantity: number;
  groups: number;
  rows: number;
}

/** The data moved under the cursor: begin again without one. */
export interface StalePage {
  kind: 'stale-page';
  reason: string;
}

/** Too many groups to answer at once: the view has to be narrowed. */
export interface NeedsFilter {
  kind: 'needs-filter';
  groups: number;
  cap: number;
}
